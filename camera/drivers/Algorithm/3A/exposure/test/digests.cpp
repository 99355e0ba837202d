// Runs the loops on either processor, and prints a digest of each.

#include "camera/drivers/Algorithm/3A/exposure/CAEHdrExposureRatio.h"
#include "camera/drivers/Algorithm/3A/exposure/CFlickerDetection.h"
#include "camera/drivers/Algorithm/3A/exposure/test/Rig.h"

#include <cstdio>

using namespace aaa;
using namespace aaa::test;

namespace {

// Ties one simulated loop to one line of output. The destructor prints the digest, so a function
// that ends also reports. The random numbers start from a fixed seed, so that a digest can be
// compared between two processors. Whatever should count has to reach `digest` before the object
// goes out of scope.
template <typename Core = CAEAFE>
struct Run : Rig<Core> {
    explicit Run(const char* name) : name_(name) {}
    ~Run() { std::printf("%-14s %08x\n", name_, digest.value()); }

    /// Through light and patches that change.
    void Wander(int frames) {
        // The base class depends on `Core`, so its members are found only through `this->`.
        SmallScene& scene = this->scene;
        for (int frame = 0; frame < frames; ++frame) {
            // The light jumps on frames 0, 15, 30 and so on, while a patch is painted on each
            // frame. The loop thus has 15 frames to follow each jump.
            if (frame % 15 == 0) scene.lux = exponential2(random.between(2, 15));
            // Separate declarators are evaluated in order, left before top. Two draws as arguments
            // of one call could be swapped by another compiler and change the digest.
            const int left = random.below(12), top = random.below(12);
            scene.Paint(left, top, 4, 4, chip::grey(random.between(0.2f, 2)));
            this->Frame();
            Note();
        }
    }
    void Note() {
        const sAEMetaDataExt& ae = this->result;
        const sCIspMetaDataSharedAE& host = this->host;
        digest.add(ae.updateFlags, ae.exposure, ae.gainAnalog, ae.gainDigi, ae.vFrameSize,
                   ae.sceneBrightness, ae.targetBrightness, ae.luxLevel, ae.ev0Ratio, ae.fdToneGain,
                   ae.sifrShutter, ae.sifrAG, ae.sifrWeight, ae.preFlashLuxF, host.motionA,
                   host.motionB, host.slowSyncGain, host.ssExcessB, host.mainFlashCenterLux);
        // A result without a bracket has a count of zero and adds nothing here.
        for (const EITUpdateParams& set : std::span(ae.pair.masterFrames, ae.bracketFrameCount))
            digest.add(set.exposure, set.analogGain, set.bracketEV, set.bracketRatio);
    }

    Random random{1};
    Digest digest;
    const char* name_;
};

void preview() {
    Run run("limits");
    run.core.PropertyWrite(AE_PROPERTY_EV_MINUS_ENABLE, 1);
    run.core.SetOutlierClipCount(9);
    run.scene.meta.controlROI = {0, 0, 600, 450};
    run.Wander(150);
}

void table() {
    Run run("table, SIFR");
    run.core.ExposureGainTableSet(0, eCAETableType(4), 0, nullptr, 3);
    run.core.StartSceneDynamicMetering();
    run.scene.meta.isSifrOn = 1;
    run.Wander(150);
}

void faces() {
    Run run("faces");
    run.core.SetMeteringMode(METERING_MODE_FACES);
    run.scene.stage = {0.3f, true};
    const sCIspFDProcFaceDescr list[] = {SmallScene::Face(2, 3, 5, 6),
                                         SmallScene::Face(9, 9, 3, 3)};
    // Faces appear, one of the two leaves, then both are gone, so the digest also covers the ways
    // back.
    for (const std::size_t count : {0, 2, 1, 0}) {
        run.SetFaces({list, count});
        run.Wander(40);
    }
}

void captures() {
    Run run("captures");
    run.core.SetSlowSyncFlash(true);
    // The rounds share one core. What a bracket or a flash leaves behind therefore shows in the
    // digests of the next round.
    for (int round = 0; round < 10; ++round) {
        run.Wander(12);
        sAEUnifiedBracketingParams plan = {};
        plan.mode = AE_BRACKET_MODE_UNIFIED;
        for (sAEUnifiedFrame& frame : plan.frames)
            frame = {s16(run.random.below(1024) - 512), 0, u8(round % 2), 0, 0, 0};
        run.core.GetMetaDataUnifiedBracketing(run.Batch(0, 12), plan, {}, {});
        run.Note();

        // The flash sequence depends on its order: the ambient state is stored before the flash
        // begins, the preflash state after ten lit frames, and only then is the main flash worked
        // out from the two.
        run.Intake();
        run.core.StoreAEParamsAmbient();
        run.core.StoreAEParamsWithFlashOff();
        run.core.BeginFlash();
        run.scene.flash_lux = 150;
        run.Frames(10);
        run.core.StoreAEParamsWithPreflash();
        run.core.GetBrightnessDiff(4 * 256, 256, true);
        run.core.AdjustParamsForMainFlash(run.result);
        run.core.GetMetaData(run.scene.meta, run.result, &run.host);
        run.Note();
        run.scene.flash_lux = 0;
        run.core.RestoreFlashOffAEParams(run.scene.meta, run.result, nullptr, nullptr, nullptr);
    }
}

void infrared() {
    Run<CAEAFEIR> run("infrared");
    run.Wander(90);
    sAEBracketingParams params = {};
    params.plan.mode = AE_BRACKET_MODE_IR_PROBE_PAIRS;
    params.infrared.probeMode = 1;
    run.core.GetMetaDataBracketing(run.Batch(0, 12), params, {}, {});
    run.Note();
}

void assistants() {
    Run run("flicker, HDR");
    // The detector is set up for 60 Hz while the scene below flickers at 50 Hz, so the two
    // disagree at the start.
    CFlickerDetection detector("flicker", nullptr, CAE_ANTI_FLICKER_60HZ, 7);
    detector.Config(SmallScene::pixel_clock, SmallScene::line_length);
    CAEHdrExposureRatio estimator("HDR", nullptr);
    ToneCurve curve;
    // A straight line. The cast loses nothing up to i = 257, where 257 * 255 = 65535.
    for (u32 i = 0; i < curve.size(); ++i)
        curve[i] = u16(i * 255);
    sMetaData& meta = run.scene.meta;
    meta.rgbHistWidth = meta.rgbHistHeight = meta.ae.luxLevel = 900;
    run.scene.lux = 3000;
    run.scene.mains_hz = 50;
    for (int frame = 0; frame < 60; ++frame) {
        run.Frame();
        FlickerProfile profile = *FlickerProfile::Of(run.scene.Stats());
        // The rig takes the mains frequency with 16 fractional bits, hence the shift of whole
        // hertz.
        run.mains = detector.Process(profile.rows, profile.lineCount, meta.ae, 0) << 16;
        sRGBHistStats histograms = {};
        for (auto& bins : histograms.bins)
            bins[255] = run.random.below(9000);
        sAEHDRExposureOutputMeta out;
        estimator.BuildEndHist(histograms, curve);
        estimator.Process(meta, out);
        // Written after the estimator has read `meta`, so the new ratio cannot influence the round
        // that made it.
        meta.ae.hdrRatio = out.value;
        run.digest.add(run.mains, out.value, out.smoothedScore);
    }
}

} // namespace

int main() {
    // Each function destroys its run before the next one starts, so the lines come out in the
    // order of this list.
    for (const auto run : {preview, table, faces, captures, infrared, assistants})
        run();
    return 0;
}
