/*
 * Reduces a frame's thumbnail and histograms to what the tone curves need: highlights and their
 * targets, luma histograms, an estimate of flare, and how far the colours leave a narrower gamut.
 * The four public functions don't call each other and keep nothing between calls; results go to
 * the caller's structures or are returned. Pixel values are brought to a range of 0 to 1 or sorted
 * into bins, with separate factors for luma and colours.
 */
#include "camera/drivers/Algorithm/LTM/LTM51/measures.h"

#include "arch/saturate.h"
#include "camera/drivers/Algorithm/LTM/LTM51/tone_model.h"
#include "camera/numerics/curves.h"

#include <cmath>
#include <numeric>
#include <utility>

namespace ltm {

namespace {

using Rgb = std::array<float, 3>;

std::uint16_t brightest_colour(const std::uint16_t* pixel) {
    return std::max({pixel[Thumbnail::red], pixel[Thumbnail::green], pixel[Thumbnail::blue]});
}

/// In a block and the two pixels around it.
const std::uint16_t* brightest_pixel(Thumbnail thumbnail, std::size_t block) {
    const auto reach = [](std::size_t index, std::size_t length) {
        // A block is 4 pixels wide, so index 0 reaches from 0 to 6 and index 1 from 2 to 10.
        // Taking the maximum before the subtraction keeps the unsigned result from wrapping.
        return std::pair(std::max<std::size_t>(4 * index, 2) - 2, std::min(4 * index + 6, length));
    };
    const auto [left, right] = reach(block % LTM_BLOCKS_X, Thumbnail::width);
    const auto [top, bottom] = reach(block / LTM_BLOCKS_X, Thumbnail::height);
    const std::uint16_t* brightest = thumbnail[top * Thumbnail::width + left];
    for (std::size_t y = top; y < bottom; ++y)
        for (std::size_t x = left; x < right; ++x) {
            const std::uint16_t* const pixel = thumbnail[y * Thumbnail::width + x];
            if (brightest_colour(pixel) > brightest_colour(brightest)) brightest = pixel;
        }
    return brightest;
}

std::size_t bin_of(float luma) {
    // Scaled luma may exceed 65535; whatever is too bright lands in the last bin.
    return arch::saturate<std::size_t>(std::min(luma / 2048, float(bins - 1)));
}

Rgb times(const Rgb (&matrix)[3], const Rgb& it) {
    const auto row = [&](const Rgb& m) { return m[0] * it[0] + m[1] * it[1] + m[2] * it[2]; };
    return {row(matrix[0]), row(matrix[1]), row(matrix[2])};
}

} // namespace

void calculateThumbRGB(Thumbnail thumbnail, const sImageMetaData& frame, const Knots& perceptual,
                       Highlights& out) {
    constexpr float global_share = 0.3f;
    const float colourScale = frame.hardGain / 65535 * (frame.halfScale ? 2.0f : 1.0f);
    Highlight sum = {};
    float weights = 0;
    for (std::size_t block = 0; block < blocks; ++block) {
        const std::uint16_t* const pixel = brightest_pixel(thumbnail, block);
        const float colour = std::min(1.0f, colourScale * brightest_colour(pixel));
        const float luma = std::min(1.0f, pixel[Thumbnail::luma] * frame.highlightScale / 65535);
        // The luma at which the brightest colour would just reach 1: with luma 0.3 and colour 0.6
        // it is 0.5. A black pixel has no such ratio and keeps its luma.
        const float target = std::max(luma, colour != 0 ? std::min(1.0f, luma / colour) : 0);
        const Highlight& it = out.local[block] = {luma, camera::look_up(perceptual, target * bins)};
        sum = {sum.level + it.level * colour, sum.target + it.target * colour};
        weights += colour;
    }
    // Brighter colours weigh more in the mean. In a black picture the weights add up to 0, and the
    // mean stays zero instead of becoming 0/0.
    out.mean = weights != 0 ? Highlight{sum.level / weights, sum.target / weights} : Highlight{};
    for (Highlight& it : out.local)
        it = {it.level * (1 - global_share) + global_share * out.mean.level,
              it.target * (1 - global_share) + global_share * out.mean.target};
}

void generateGlobalHistFromThumbnail(Thumbnail thumbnail, const sImageMetaData& frame, float side,
                                     LumaHistograms& out) {
    constexpr float pixels = Thumbnail::pixels;
    Bins second = {};
    out.plain = out.lifted = {};
    for (std::size_t i = 0; i < Thumbnail::pixels; ++i) {
        const float luma = thumbnail[i][Thumbnail::luma] * frame.highlightScale;
        ++out.plain[bin_of(luma)];
        second[bin_of(luma)] += thumbnail[i][Thumbnail::second_luma] * frame.highlightScale;
        ++out.lifted[bin_of(luma * frame.exposureRatio)];
    }
    // This needs the raw counts, because the two histograms are scaled by different factors at the
    // end.
    out.shadowRatio = out.plain[0] > 0 ? out.lifted[0] / out.plain[0] : 0;

    Knots x = {}, y = {};
    std::size_t points = 1;
    // Empty bins have no mean and are skipped, to be bridged by the interpolation. With the fixed
    // ends at 0 and 1 there are at most 33 points, just what the arrays hold.
    for (std::size_t i = 1; i < bins; ++i) {
        if (out.plain[i] == 0) continue;
        x[points] = float(i) / bins;
        y[points++] = second[i] / (out.plain[i] * 65535);
    }
    x[points] = y[points] = 1;
    Knots& curve = out.meanCurve = interpLTC(std::span(x).first(points + 1), y, straight<Knots>);
    for (std::size_t k = 0; k <= bins; ++k)
        curve[k] = std::min(curve[k], straight<Knots>[k]);
    for (int pass = 0; pass < 6; ++pass)
        smooth(std::span(curve).subspan(1, bins - 1), side, curve.front(), curve.back());

    // At most one of the clipped pixels stays. The divisor is the mean of the remaining count and
    // the full one: if half of the pixels clip, the rest add up to about 2/3, neither 1/2 nor 1.
    const float clipped = std::exchange(out.lifted.back(), std::min(1.0f, out.lifted.back()));
    const float factor = 2 / (pixels - clipped + out.lifted.back() + pixels);
    for (std::size_t i = 0; i < bins; ++i) {
        out.plain[i] /= pixels;
        out.lifted[i] *= factor;
    }
}

Flare calculateSceneFlare(const GlobalHistograms& histograms, bool forRgbCurve, Lut& scratch) {
    constexpr float flare_fraction = 0.02f;
    constexpr std::size_t widest = 16;
    using camera::look_up, camera::place_of;
    // The running sum starts with a 0, so that entry k counts what lies below bin k.
    scratch[0] = 0;
    std::partial_sum(histograms[3].begin(), histograms[3].end(), scratch.begin() + 1);
    const float top = place_of(scratch, scratch.back() * 99 / 100);

    // The darkest sixteenth of the range that the scene uses.
    const std::size_t range =
        std::clamp<std::size_t>(arch::saturate<std::size_t>(std::round(top / 16)), 1, widest);
    std::array<float, widest + 1> sums[3] = {};
    for (std::size_t colour = 0; colour < 3; ++colour)
        std::partial_sum(&histograms[colour][0], &histograms[colour][range], &sums[colour][1]);
    const auto red = std::span(sums[0]).first(range + 1),
               green = std::span(sums[1]).first(range + 1);

    if (!forRgbCurve) {
        // Flare has no colour: red and green start alike.
        const float xR = place_of(red, flare_fraction), xG = place_of(green, flare_fraction);
        const float yR = look_up(red, xR + 8), yG = look_up(green, xG + 8);
        const float dx = (xR - xG) / 8, dy = yR - yG;
        // Starts at 12 for red and 8 for green are half a unit apart. If both sums are 0.25 eight
        // bins further on, the level is 1 and the strength 0.5 * 0.5 = 0.25.
        return {xG / 8, std::sqrt(yG) * (1 - std::min(1.0f, std::sqrt(dx * dx + dy * dy))),
                top / 256};
    }
    for (std::size_t k = 0; k <= range; ++k)
        red[k] = red[k] + green[k] + sums[2][k];
    // Has to be read before the next line overwrites the sums in place. Summing them once more
    // makes them reach the fraction no later, so level / start tells how abruptly the dark end
    // begins.
    const float start = place_of(red, flare_fraction);
    std::partial_sum(red.begin(), red.end(), red.begin());
    const float level = place_of(red, flare_fraction);
    return {level / 8, start > 0 ? std::min(1.0f, level / start) * 0.85f : 0, top / 256};
}

std::uint16_t gamutBoundaryRatio(Thumbnail thumbnail, bool halfScale) {
    // Between Display P3 and BT.709.
    static constexpr Rgb narrow[3] = {{1.224998f, -0.224993f, -0.000005f},
                                      {-0.042061f, 1.042062f, -0.000001f},
                                      {-0.019641f, -0.078641f, 1.098282f}};
    static constexpr Rgb wide[3] = {{0.822425f, 0.177571f, 0.000004f},
                                    {0.033196f, 0.966803f, 0.000001f},
                                    {0.017085f, 0.072402f, 0.910513f}};
    static constexpr Rgb visibility = {27.216899871826172f, 6.72130012512207f, 50.48189926147461f};
    const float full = halfScale ? 32767.5f : 65535;
    const auto inside = [full](Rgb it) {
        for (float& value : it)
            value = std::clamp(value, 0.0f, full);
        return it;
    };

    std::array<float, 16> errors = {};
    for (std::size_t i = 0; i < Thumbnail::pixels; ++i) {
        // Relies on green and blue following red directly in a pixel.
        const std::uint16_t* const rgb = thumbnail[i] + Thumbnail::red;
        const Rgb it = times(narrow, {float(rgb[0]), float(rgb[1]), float(rgb[2])});
        if (it[0] >= 0 && std::ranges::max(it) <= full) continue;
        const Rgb exact = times(wide, it), clipped = inside(times(wide, inside(it)));
        float excess = 0, error = 0;
        for (std::size_t c = 0; c < 3; ++c) {
            // The overshoot is compared with what the conversion changed. Full red in the wide
            // gamut becomes about 1.225, which is 0.225 too much after a change of 0.225, so its
            // excess is 1. Below zero only red counts.
            const float beyond = c == 0 && it[c] < 0 ? -it[c] : it[c] - full;
            if (beyond > 0)
                excess = std::max(excess, std::min(1.0f, beyond / std::abs(it[c] - exact[c])));
            error += visibility[c] * std::abs(exact[c] - clipped[c]) / full;
        }
        errors[arch::saturate<std::size_t>(std::round(15 * excess))] +=
            error * error / (excess + 1);
    }
    float above = 0;
    // Adds up errors from the farthest class inwards until they pass 1. If 0.5 has come together
    // before class 12 and that holds 1, the place is 11.5, cut to 11, and 11 / 16 * 10 rounds to
    // 7. Smaller errors in total give 0.
    for (std::size_t k = errors.size(); k-- > 0; above += errors[k])
        if (above + errors[k] > 1)
            return arch::saturate<std::uint16_t>(
                std::round(std::trunc(float(k) - (1 - above) / errors[k]) / 16 * 10));
    return 0;
}

} // namespace ltm
