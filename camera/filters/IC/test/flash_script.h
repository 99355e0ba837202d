/*
 * Plays the part of focus, exposure and white balance control towards a camera that takes a flash
 * photograph. A frame fetched by step() or run_until() goes to answer(), which reads the phases in
 * its metadata and posts the results that let the sequence go on; until_still() repeats this up to
 * the photograph. A test calls start() before fire(), and the switches it sets beforehand shape
 * the still's exposure. Frames fetched directly from the camera get no answer, so a test can leave
 * a flash unmeasured.
 */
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

    void start(eStreamingMode mode = STREAMING_MODE_DMA) {
        camera.filter.ManualExposureGainSet(0, 10'000, 0x100, 0x100, 0x100, 0, 0, true);
        ASSERT_EQ(camera.Start(mode), 0);
        Capture::after(camera, 2);
        // Without this, a first phase equal to the last one of the former stream would pass for
        // answered.
        answered = {};
    }
    int fire(sCICFlashParam request = {}) {
        // A request left at zeros stands for the whole load, so that fire() alone gives a full
        // flash.
        if (request.maxLoad == 0) request.maxLoad = 0x10000;
        return camera.filter.DoFlash(0, &request);
    }
    Seen step() {
        const RawCamera::Frame frame = camera.Next(500);
        if (!frame) return ADD_FAILURE() << "no frame", Seen{};
        answer(frame);
        return {middle_of(frame).level, frame->flash, frame->tm.bFlashCapture != 0,
                frame->ae.integrationTimeUs, frame->timestamp};
    }
    std::vector<Seen> until_still() {
        std::vector<Seen> seen = {step()};
        // Gives up after 60 frames, so the last entry need not be a still.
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
        // The exchange comes first so that odd phases are remembered too. Phases 2, 2, 3, 4 give
        // true, false, false, true: only a change to an even phase asks for a result.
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
        if (movesLens) {
            sAFMetaData move = {};
            move.request = 3;
            // Toggles between 116 and 100, so that each move names a position other than the one
            // before.
            move.lensPosition = lens ^= 16;
            results.post(move);
        }
    }
    void expose(bool main) {
        const auto result = std::make_unique<sAEMetaDataExt>();
        result->aeMode = AE_UPDATE_REGULAR;
        result->updateFlags = AE_REQUEST_FLASH | AE_REQUEST_EXPOSURE;
        // In pixel clocks: a 200th of a second, 5 ms, for the still and 10 ms for a pre-flash.
        result->exposure = camera.sensor.pixelClock / (main ? 200 : 100);
        result->gainAnalog = result->gainDigi = result->hdrRatio = 0x100;
        result->flashUpdate = 1;
        result->counter = ++number;
        result->contextSwitchPending = main && leavesLowLight;
        if (main && slowSync != 0) {
            result->updateFlags |=
                AE_REQUEST_ANALOG_GAIN | AE_REQUEST_FRAME_LENGTH | AE_REQUEST_FRAME_FITS;
            // Multiplied in 64 bits, since 1000 ms would overflow 32 bits from a clock of about
            // 4.3 MHz on.
            result->exposure =
                std::uint32_t(std::uint64_t{camera.sensor.pixelClock} * slowSync / 1000);
            result->flashRecord.flashTimed = 1;
            result->flashRecord.flashDelayUs = 5000;
            result->flashRecord.exposureUs = slowSync * 1000;
            result->flashRecord.flashTimingA = 1000;
        }
        // Comes after the slow sync settings, because the bracket copies the flags and the
        // exposure from the result.
        if (main && timed) bracket(*result);
        results.post(*result);
    }
    /// The pre-flash's exposure, the still's, and the way back.
    void bracket(sAEMetaDataExt& result) const {
        result.bracketingCapture = 1;
        result.bracketMode = AE_BRACKET_MODE_FLASH;
        result.bracketFrameCount = 3;
        for (std::uint8_t i = 0; i < 3; ++i) {
            EITUpdateParams& it = result.pair.masterFrames[i] = {};
            it.request = result.updateFlags & ~AE_REQUEST_FLASH;
            // Only the middle frame has the still's exposure; those around it have the 10 ms of a
            // pre-flash.
            it.exposure = i == 1 ? result.exposure : camera.sensor.pixelClock / 100;
            it.analogGain = it.digitalGain = 0x100;
            it.bracketRatio = it.nextBracketRatio = 0x100;
            it.bracketMode = AE_BRACKET_MODE_FLASH;
            it.bracketIndex = i;
            it.firstBracket = i == 0, it.lastBracket = i == 2;
        }
    }

    RawCamera& camera;
    Results& results;
    bool leavesLowLight = false; ///< for the still
    bool timed = false;          ///< the still's exposure lasts for one frame
    std::uint32_t slowSync = 0;  ///< the still's exposure in ms, of which it is lit for 5
    bool movesLens = false;      ///< with every frame
    std::uint16_t lens = 100;
    std::array<std::uint32_t, 2> answered = {};
    std::uint16_t number = 0; ///< of exposure control's latest result
};

} // namespace camera::test
