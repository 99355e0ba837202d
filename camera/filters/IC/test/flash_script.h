#pragma once
// In the place of the 3A filters during a flash.

#include "camera/filters/IC/demo/picture.h"
#include "camera/filters/IC/test/capture_rig.h"

namespace camera::test {

using Phase = ic::Flash::Phase;

/// Answers each phase of a flash once, as the 3A filters would.
struct FlashScript {
    struct Seen {
        double level;
        sFlashMetaData flash;
        bool still;
        std::uint32_t microseconds;
        std::uint64_t time;
    };

    void start() {
        camera.filter.ManualExposureGainSet(0, 10'000, 0x100, 0x100, 0x100, 0, 0, true);
        ASSERT_EQ(camera.Start(), 0);
        Capture::after(camera, 2);
        answered = {};
    }
    int fire(sCICFlashParam request = {}) {
        if (request.maxLoad == 0) request.maxLoad = 0x10000;
        return camera.filter.DoFlash(0, &request);
    }
    Seen step() {
        const RawCamera::Frame frame = camera.Next();
        if (!frame) return ADD_FAILURE() << "no frame", Seen{};
        answer(frame);
        return {middle_of(frame).level, frame->flash, frame->tm.bFlashCapture != 0,
                frame->ae.integrationTimeUs, frame->timestamp};
    }
    std::vector<Seen> until_still() {
        std::vector<Seen> seen = {step()};
        while (!seen.back().still && seen.size() < 60)
            seen.push_back(step());
        return seen;
    }
    /// Looks every millisecond. False: it hasn't come true.
    bool run_until(const std::function<bool()>& reached) {
        for (int patience = 3000; patience > 0 && !reached(); --patience)
            if (const RawCamera::Frame frame = camera.Next(1)) answer(frame);
        return reached();
    }
    void answer(const RawCamera::Frame& frame) {
        const sFlashMetaData& it = frame->flash;
        const auto is_new = [](std::uint32_t& last, std::uint32_t phase) {
            return std::exchange(last, phase) != phase && phase != Phase::dark && phase % 2 == 0;
        };
        if (is_new(answered[0], it.flashPhase)) expose(it.flashPhase == Phase::mainFlash);
        if (is_new(answered[1], it.measurementPhase)) {
            sAWBMetaData balance = frame->awb;
            balance.flashUpdate = 1;
            results.post(balance);
        }
        if (frame->af.flashFocusCanStart) {
            sAFMetaData focus = {};
            focus.flashFocusDone = 1;
            results.post(focus);
        }
    }
    void expose(bool main) {
        const auto result = std::make_unique<sAEMetaDataExt>();
        result->aeMode = AE_UPDATE_REGULAR;
        result->updateFlags = AE_REQUEST_FLASH | AE_REQUEST_EXPOSURE;
        result->exposure = camera.sensor.pixelClock / (main ? 200 : 100);
        result->gainAnalog = result->gainDigi = result->hdrRatio = 0x100;
        result->flashUpdate = 1;
        result->contextSwitchPending = main && leavesLowLight;
        results.post(*result);
    }

    RawCamera& camera;
    Results& results;
    bool leavesLowLight = false; ///< for the still
    std::array<std::uint32_t, 2> answered = {};
};

} // namespace camera::test
