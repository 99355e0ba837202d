/*
 * Makes a frame's tone curves: a scale for the whole picture, a curve for each block and, on
 * request, an RGB curve. Process first measures the scene, then turns its light into gradients,
 * which say how much perceived brightness each histogram bin may claim. A global allocation
 * follows, and its gains and floors are the starting point for the blocks. The steps share the
 * budget, the gradients and the scale through members, and each relies on what earlier ones have
 * written, so their order can't be changed freely. Init must come first, and without a grid
 * nothing is made.
 */
#include "camera/drivers/Algorithm/LTM/LTM51/CLTMCoreLTM51.h"

#include "camera/drivers/Algorithm/3A/common/arithmetic.h"
#include "camera/drivers/Algorithm/LTM/LTM51/tone_model.h"
#include "camera/numerics/curves.h"

#include <cmath>
#include <utility>

using namespace ltm;

namespace {

// The display, in the units of the perceptual model.
constexpr float perceptual_range = 300, perceptual_black = 5;
constexpr float least_lux = 7, lux_low_end = 4, lux_high_end = 1023, adaptation_lux = 300;
constexpr float highlight_gain_a = 1.5f, highlight_gain_b = 1.2f;
constexpr float bright_exponent = 0.5f, dark_exponent = 0.25f;
constexpr std::size_t flare_range = 2; ///< knots

/// How much of bin `k` lies below a place.
float share_below(float place, std::size_t k) { return std::clamp(place - float(k), 0.0f, 1.0f); }

/// 0 for a picture of one tone, 1 for one that uses many. The darkest bins count for more.
float variety(const Bins& histogram) {
    // The bins are shares of the whole, and empty ones are skipped because the logarithm of 0 is
    // infinite. Two equal bins above the fifth give an entropy of 1 + 1 = 2, and so (2 - 0.8) / 2
    // = 0.6.
    double entropy = 1;
    for (std::size_t i = 0; i < bins; ++i)
        if (const double p = histogram[i]; p > 0)
            entropy -= p * (std::log2(p) - (i < 5 ? 5.0 - double(i) : 0));
    return std::clamp((float(entropy) - 0.8f) * 0.5f, 0.0f, 1.0f);
}

} // namespace

void CLTMCoreLTM51::Init(std::uint16_t width, std::uint16_t height, eLTMMode mode) {
    // While the core is initialised another call changes nothing, not even the mode; a new size
    // goes through Reset.
    if (std::exchange(initialised_, true)) return;
    mode_ = mode;
    Reset(width, height);

    perceptual_ = perceptualAdp(perceptual_range, perceptual_black);
    budget_.total = perceptual_.back();
    // The perceptual curve read backwards: for equal steps of perceived brightness, the level that
    // causes it, as a share of the range. It depends only on constants, so once is enough.
    for (std::size_t k = 0; k <= bins; ++k)
        inversePerceptual_[k] =
            camera::place_of(perceptual_, straight<Knots>[k] * budget_.total) / bins;
    for (std::size_t i = 0; i < lastScale_.size(); ++i)
        lastScale_[i] = lastRgb_[i] = Smoothed(straight<Lut>[i]);
    lastLocal_.fill(lastGlobal_ = straight<Knots>);
    exposureProduct_ = 0; // they were made for none
}

void CLTMCoreLTM51::Reset(std::uint16_t width, std::uint16_t height) {
    constexpr std::uint32_t height_of_all_rows = 208;
    grid_.reset();
    // A picture below either limit leaves the grid empty, and Process then answers false without
    // touching the output.
    if (width >= MIN_LTM_WIDTH && height >= height_of_all_rows)
        grid_ = GetLTMBlockSize(width, height);
    statisticsValid_ = false;
    flareLevel_ = flareStrength_ = Smoothed();
}

bool CLTMCoreLTM51::Process(const sImageMetaData& frame, std::span<const sCIspFDRect> faces,
                            const Statistics& statistics, sLTMMetaDataBuffer& out) {
    if (!initialised_ || !grid_) return false;
    const bool rgbCurve = frame.genRGBToneCurve;
    if (!frame.gamutBoundary)
        out.meta.gamutRatio = 0;
    else if (!frame.still) // a still's buffer keeps what it has
        out.meta.gamutRatio = gamutBoundaryRatio(statistics.thumbnail, frame.halfScale);
    const Scene scene = Measure(frame, statistics);

    // Shadows that the exposure ratio leaves black are lifted by the global curve.
    const float shadows = std::min(1.0f, 4 * histograms_.lifted[0]) * histograms_.shadowRatio;
    // With a stretch of 1 nothing is lifted. A stretch of 5 with full shadows gives 4 / 8 = 0.5,
    // which is then reduced by the light factor.
    makeScaleGlobLUT(std::min(1.0f, shadows * (scene.stretch - 1) / 8) * scene.luxFactor);
    MakeGradients(scene, rgbCurve);
    AllocateGlobal(scene, rgbCurve);
    AllocateLocal(statistics.local);
    if (rgbCurve) MakeRgbCurve(scene);
    // Last of the steps on the curves, because it changes the scale in place and MakeRgbCurve
    // still needs the scale as it was before encoding.
    if (rgbCurve && frame.hlg) modifyGlobalCurvesForHLGEncoding(scale_, rgb_, scratch_);

    Output(frame, faces, statistics, out);
    // Stills don't count. Once a preview has been through, this holds until Reset.
    statisticsValid_ = statisticsValid_ || !frame.still;
    return true;
}

CLTMCoreLTM51::Scene CLTMCoreLTM51::Measure(const sImageMetaData& frame,
                                            const Statistics& statistics) {
    Scene scene;
    // fmax and fmin also turn not-a-number into a limit.
    const float product =
        frame.exposureRatio * frame.exposureBias * frame.digitalGainLimit * frame.faceExposureRatio;
    budget_.headroom = scene.headroom = std::fmin(std::fmax(product, 1.0f / 256), 4096);
    budget_.side = aaa::exponential2(-0.435f * scene.headroom - 1.3651f);
    // Never below 1, so the knees at bins / stretch stay within the histogram and the root of
    // stretch - 1 exists.
    scene.stretch = std::max(1.0f, scene.headroom);
    scene.lux = std::fmax(least_lux, frame.sceneBrightness);
    // Above 0 even in the dark, as the light is at least 7: (7 - 4) / 1019 is about 0.003. From
    // 1023 on it is 1.
    scene.luxFactor = std::min((scene.lux - lux_low_end) / (lux_high_end - lux_low_end), 1.0f);

    calculateThumbRGB(statistics.thumbnail, frame, perceptual_, highlights_);
    generateGlobalHistFromThumbnail(statistics.thumbnail, frame, budget_.side, histograms_);

    Flare& flare = scene.flare =
        calculateSceneFlare(statistics.global, frame.genRGBToneCurve, scratch_);
    flare.level = flareLevel_.Next(flare.level, frame.filterStrength, frame.still);
    flare.strength =
        flareStrength_.Next(std::fmin(flare.strength, 1), frame.filterStrength, frame.still);
    // The limit of 16 or 2 knots also bounds the places at which the curves are read later.
    scene.flareKnot =
        std::fmin(flare.level / frame.exposureRatio, frame.genRGBToneCurve ? 16 : flare_range);
    // Applied after the smoothing, so that the weakening for a flash isn't carried into later
    // frames. A base brightness of 100 leaves about a tenth of the strength.
    if (frame.genRGBToneCurve && frame.brightnessBlend)
        flare.strength *= std::min(1.0f, frame.baseBrightness / lux_high_end);
    return scene;
}

void CLTMCoreLTM51::makeScaleGlobLUT(float lift) {
    for (std::size_t i = 0; i < scale_.size(); ++i)
        scale_[i] = (1 - lift) * straight<Lut>[i] + lift * default_rgb_curve[i];
    // Follows perceived brightness back through the perceptual curve and then the scale, giving
    // the level before scaling from 0 to 1. It has to be renewed with the scale, since the blocks'
    // curves are converted with it.
    for (std::size_t k = 0; k <= bins; ++k)
        budget_.inverse[k] = camera::place_of(scale_, inversePerceptual_[k]) / 256;
}

void CLTMCoreLTM51::MakeGradients(const Scene& scene, bool rgbCurve) {
    const float t = scene.luxFactor;
    const Flare& flare = scene.flare;
    float white, black, gainA, gainB;
    if (rgbCurve) {
        white = scene.lux / 3.14f;
        black = white * 0.002f;
        gainA = (highlight_gain_a - 1) * t + 1;
        gainB = (highlight_gain_b - 1) * ((1 - flare.p99) * 0.3f + 1) * t + 1;
        budget_.exponent = bright_exponent * t + dark_exponent * (1 - t);
    } else {
        // The darker the scene, the more it is seen like the display.
        const float veil =
            std::min(std::min(1.0f, flare.level * flare.strength) * flare.level / bins * scene.lux,
                     flare.p99 * 150);
        white = scene.lux * t + (1 - t) * perceptual_range;
        black = veil * t + (1 - t) * perceptual_black;
        // How much of the range the picture fills once stretched. If that is half, the spare
        // factor is 1.05 and gain A is max(1, 0.75) * 1.05 = 1.05; a full range gives 1.5.
        const float used = std::min(1.0f, flare.p99 * scene.stretch), spare = (1 - used) / 10 + 1;
        gainA = std::max(1.0f, highlight_gain_a * used) * spare;
        gainB = std::max(1.0f, highlight_gain_b * used) * spare;
        budget_.exponent = bright_exponent;
    }
    globalGradient_ = perceptualAdp2(white, scene.headroom, black, histograms_);
    localGradient_ = calculateHighlightSceneModel(globalGradient_, white, scene.headroom, gainB,
                                                  gainA / scene.stretch);
    if (!rgbCurve) StretchGradients(scene, gainB);
}

/// In a dark or plain scene the gradients give way to that of a simple gain.
void CLTMCoreLTM51::StretchGradients(const Scene& scene, float gainB) {
    // Trust needs varied tones and enough light; from 300 on the light no longer lowers it. At 1
    // or more the gradients stay as they are.
    const float trust = variety(histograms_.lifted) * gainB *
                        std::min(1.0f, aaa::power(scene.lux / adaptation_lux, 0.6f));
    if (trust >= 1) return;
    const float knee = bins / scene.stretch;
    const auto whole = std::size_t(knee);
    for (std::size_t k = 0; k < bins; ++k) {
        const auto rise = [&](float gain) {
            return camera::look_up(perceptual_, float(k + 1) * gain) -
                   camera::look_up(perceptual_, float(k) * gain);
        };
        float plain = rise(1);
        if (k < whole) plain = std::max(plain, rise(scene.stretch));
        if (k == whole + 1) plain *= 1 - (knee - float(whole));
        // The two weights add up to 1, so the result lies between the modelled gradient and the
        // plain one.
        localGradient_[k] = trust * localGradient_[k] + (1 - trust) * plain;
        globalGradient_[k] = trust * globalGradient_[k] + (1 - trust) * plain;
    }
}

/// One curve for the whole picture. It is never applied: the blocks start from its gains.
void CLTMCoreLTM51::AllocateGlobal(const Scene& scene, bool rgbCurve) {
    const float knee = bins / scene.stretch;
    // With the flare at knot 1.5 and a strength of 0.8, bin 0 keeps 0.2, bin 1 keeps 0.6 and the
    // bins above keep everything.
    const auto without_flare = [&](std::size_t k) {
        return 1 - share_below(scene.flareKnot, k) * scene.flare.strength;
    };
    Bins unclipped;
    for (std::size_t k = 0; k < bins; ++k) {
        // 1 for bins wholly below the knee and 0 above it; a knee at 10.5 gives bin 10 a half. The
        // floor then reaches only over the lowest fifth or so of that stretch.
        unclipped[k] = share_below(knee, k);
        floor_[k] = unclipped[k] * share_below(knee * (rgbCurve ? 0.18f : 0.2f), k) *
                    (rgbCurve ? 1 : without_flare(k));
    }
    const Knots curve = brightnessAllocTone(budget_, histograms_.plain, highlights_.mean,
                                            globalGradient_, unclipped, floor_);

    for (std::size_t k = 0; k < bins; ++k) {
        // The gain is the rise of the curve for each unit of gradient. A bin without a gradient
        // gets 0 instead of a division by zero.
        globalGains_[k] =
            globalGradient_[k] > 0 ? (curve[k + 1] - curve[k]) / globalGradient_[k] : 0;
        // The blocks multiply by another gradient, so the floor is converted to stand for the same
        // rise there.
        if (rgbCurve && localGradient_[k] > 0) floor_[k] *= globalGradient_[k] / localGradient_[k];
        if (!rgbCurve && (k < flare_range || float(k) == scene.flareKnot))
            floor_[k] = globalGains_[k] * without_flare(k);
    }
    if (!rgbCurve) updateGlobalLUTWithFlareSubtraction(scene, curve);
}

void CLTMCoreLTM51::updateGlobalLUTWithFlareSubtraction(const Scene& scene, const Knots& curve) {
    const float perceived = camera::look_up(curve, scene.flareKnot);
    const float level = camera::look_up(budget_.inverse, perceived / budget_.total * bins);
    // Runs from 1 in the dark to 1 plus the root in full light: a stretch of 5 gives up to 3. The
    // product is capped at half the range below.
    const float reach = std::sqrt(scene.stretch - 1) * scene.luxFactor + 1;
    makeScaleGTC(scale_, std::min(reach * level, 0.5f), scene.flare.strength);
}

void CLTMCoreLTM51::AllocateLocal(const PerBlock<Bins>& histograms) {
    global_ = {};
    for (std::size_t block = 0; block < blocks; ++block) {
        Knots& curve = local_[block] =
            brightnessAllocTone(budget_, histograms[block], highlights_.local[block],
                                localGradient_, globalGains_, floor_);
        // Turns perceived brightness back into levels. Knot 0 is left as allocated, and the last
        // one is set to 1 so that every finite curve ends at full range.
        for (std::size_t k = 1; k <= bins; ++k) {
            // A curve that isn't a number must stay so, to be noticed.
            if (std::isfinite(curve[k]))
                curve[k] = k < bins
                               ? camera::look_up(budget_.inverse, curve[k] / budget_.total * bins)
                               : 1;
            global_[k] += curve[k];
        }
    }
    // The mean is taken before the blocks are smoothed, so it describes the curves as allocated.
    for (float& value : global_)
        value /= blocks;
    levelSmooth(local_, false);
}

void CLTMCoreLTM51::MakeRgbCurve(const Scene& scene) {
    // Where the flare ends up: by the blocks' mean, and a little by the highest of them.
    const auto lower = std::size_t(scene.flareKnot);
    float highest[2] = {}, mean = 0;
    for (const Knots& curve : local_) {
        highest[0] = std::max(highest[0], curve[lower]);
        highest[1] = std::max(highest[1], curve[lower + 1]);
        mean += camera::look_up(curve, scene.flareKnot) / blocks;
    }
    const float most = camera::look_up(highest, scene.flareKnot - float(lower));
    // Close together, the mean counts for 0.45 and the highest block for the rest. A gap of 0.04
    // gives the mean 0.7, and from 0.05 on only the mean counts, so that one outlying block can't
    // set the toe.
    const float weight = std::clamp((most - mean) * 30 - 0.5f, 0.45f, 1.0f);
    const float toe = camera::look_up(scale_, (mean * weight + most * (1 - weight)) * 256);

    float drop = scene.flare.strength;
    // Without flare there is no level to divide by, and the strength stays as it is. Otherwise the
    // exponent lies between 1 and 3, and as the strength is at most 1, a higher toe weakens the
    // subtraction: 0.5 with an exponent of 2 becomes 0.25.
    if (scene.flareKnot > 0)
        drop = aaa::power(
            drop, std::clamp(std::min(toe / scene.flare.level * bins, toe * 30), 1.0f, 3.0f));
    generateRGBToneCurve(rgb_, toe, drop, scene.luxFactor);
}
