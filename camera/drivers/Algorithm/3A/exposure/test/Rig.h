#pragma once
// An exposure core before the small scene, with as much of its filter as a loop needs. It links no
// test framework.

#include "camera/drivers/Algorithm/3A/exposure/CAEAFEIR.h"
#include "camera/drivers/Algorithm/3A/test/SmallScene.h"
#include "camera/drivers/Algorithm/3A/test/bare.h"

namespace aaa::test {

/// 30 to 15 frames a second; gains up to 8 and 16.
constexpr sEITParams sensor_limits() {
    sEITParams limits = {};
    limits.uVirtFrmWidth = limits.uMinEIT = SmallScene::line_length;
    limits.uVirtFrmHeight = SmallScene::frame_lines;
    limits.uMaxVirtFrmHeight = 2 * SmallScene::frame_lines;
    limits.uMaxAGC = 8 * 256;
    limits.uMaxHighAGC = 16 * 256;
    limits.uPixelClock = SmallScene::pixel_clock;
    limits.uGainFactor = 256;
    return limits;
}

constexpr double milliseconds(u64 ticks) { return double(ticks) * 1000 / SmallScene::pixel_clock; }

template <typename Core = CAEAFE>
struct Rig {
    explicit Rig(float lux = 1000) {
        scene.lux = lux;
        Configure();
    }

    /// As the controller sets a camera up.
    void Configure() {
        core.SetEITBoundaries(CONTEXT_SWITCH_CONFIG_NORMAL, sensor_limits());
        core.UpdateEITBoundaries(CONTEXT_SWITCH_CONFIG_NORMAL);
        for (int type = 0; type < CAE_TABLE_TOT; ++type)
            core.ExposureGainTableSet(0, eCAETableType(type), 0, nullptr, 0);
        core.SetConvergenceSpeed(128, 128);
        core.SetOneFrameAEEnable(std::is_same_v<Core, CAEAFE>);
    }

    /// Gives the core the scene's last frame, and an empty record.
    void Intake() {
        result.updateFlags = result.bracketingCapture = result.bracketFrameCount = 0;
        result.aeMode = AE_UPDATE_REGULAR;
        const StatsView stats = scene.Stats();
        core.SetStats(scene.meta, stats, {stats.thumbnails(), scene.thumbnail_stride});
        core.SetCurrentEITUpdateParam(scene.meta.ae);
        core.SetRequestCounter(sent);
    }
    /// All that the core does for a frame.
    void Iterate(bool hold = false) {
        Intake();
        core.Process(mains, scene.meta, hold);
        core.GetMetaData(scene.meta, result, &host);
    }
    void Send() {
        if (result.updateFlags == 0) return;
        result.counter = ++sent;
        if (result.updateFlags & AE_REQUEST_INFRARED) result.strobePattern = result.ir.pattern;
        scene.Request(result);
    }
    /// Answers what the next frame meters.
    u32 Frame(bool hold = false) {
        scene.Shoot();
        Iterate(hold);
        Send();
        return result.sceneBrightness;
    }
    u32 Frames(int frames) {
        while (frames-- > 0)
            Frame();
        return result.sceneBrightness;
    }

    /// What a frame with this exposure meters. The loop's own exposure stays.
    u32 Play(const EITUpdateParams& set) {
        const sAEMetaData kept = scene.meta.ae;
        exposure::write_exposure(scene.meta.ae, set);
        scene.Retake();
        const u32 luma = core.Parts().meter.WeightsFor(scene.meta).luma(scene.Stats().tiles()[136]);
        scene.meta.ae = kept;
        return luma;
    }
    CAEAFE::Batch Batch(u8 start, u8 end) {
        return {core.CurrentEIT(), start, end, scene.meta, result, &host};
    }
    void SetFaces(std::span<const sCIspFDProcFaceDescr> faces, u32 metric = 0) {
        sCIspFDProcDescr list = {};
        list.faceCount = u32(faces.size());
        list.faceMetric = metric;
        core.SetFaceData(list, faces.data());
    }

    SmallScene scene;
    Core core{"AE", nullptr, scene};
    sAEMetaDataExt result = {};
    sCIspMetaDataSharedAE host = {};
    u32 mains = 60 << 16;
    u16 sent = 0;
};

} // namespace aaa::test
