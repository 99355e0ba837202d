/*
 * Runs the phase detection controller for one simulated camera and writes its output into the
 * result that camera.expect_phase hands out. Hear and Hint only leave a request and a flag behind;
 * See picks both up, measures, copies the output and clears the flag. A camera whose lens another
 * one leads, or whose flash is active, gets a result too, but with the status NONE.
 */
#pragma once
// What phase detection tells the focus filter, by its own decisions.

#include "camera/filters/Algorithm/3A/focus/test/AFStation.h"
#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "camera/filters/Algorithm/PDAF/control/Controller.h"

namespace af::test {

/// Phase detection before one camera. It sees the whole way at once, or nothing.
class PhaseEye {
  public:
    void Hear(const sAFFocusNow& it, u64 ms) {
        using enum PDAF::PDAFCommandFocusNow::Mode;
        request_ = it;
        // A lock has to scan the whole way, 100 percent, before it is done, while a request
        // without one runs on with no coverage asked. The id goes along as the tag.
        controller_.focusNow(ms, {.commandTag = it.id,
                                  .focusingMode = it.lock != 0 ? LOCK_WHEN_DONE : CONTINUOUS,
                                  .timeLimit = it.time,
                                  .minScanCoverage = it.lock != 0 ? 100u : 0});
        if (output_.status == PDAF::Status::LOCKED) output_.status = PDAF::Status::PENDING;
        isNew_ = true;
    }
    void Hint() { isNew_ = true; }
    /// `works`: not while another camera leads this lens.
    void See(AFCamera& camera, bool works, std::optional<float> target, u64 ms) {
        // Measure is skipped then, so the output copied below is that of an earlier run, under the
        // status NONE and with a rate factor of -1.
        if (camera.meta.flash.active) { // it rests
            works = false;
            if (camera.meta.af.lensMode == AF_ACTIVITY_ONE_SHOT) controller_.yielded();
        }
        if (works) Measure(camera.meta, target, ms);
        CPDAFResult& it = camera.expect_phase(works ? output_.status : PDAF::Status::NONE);
        it.rateFactor = works ? output_.rateFactor : -1;
        it.focusPos = u16(output_.focusPos);
        it.focusPosGoal = u16(output_.focusPosGoal);
        it.target = output_.target;
        it.levelFloor = aaa::s16(output_.levelFloor);
        it.level = aaa::s16(output_.level);
        std::ranges::copy(output_.outputCurve, it.outputCurve);
        it.focusNow = request_;
        it.validPercent = u16(output_.validPercent);
        it.focusStable = works && output_.focusStable;
        it.forcedTrigger = works && output_.forcedTrigger;
        // The flag falls even if nothing was measured, so a Hint during a rest reaches no later
        // run.
        isNew_ = false;
    }

  private:
    void Measure(const sMetaData& meta, std::optional<float> target, u64 ms) {
        using enum PDAF::FocusMethod;
        constexpr int tiles = 40;
        const sAFMetaData& af = meta.af;
        PDAF::FrameInfo frame = {};
        frame.focusPosition = af.lensPosition;
        frame.lensGoal = af.lensGoal;
        frame.frameRate = meta.frameRate;
        frame.noiseModel[2] = frame.sensorGain = frame.totalGain = 1;
        const bool moves = af.lensMode == AF_ACTIVITY_TRACKING || af.lensMode == AF_ACTIVITY_FOLLOW;
        frame.method = af.lensMode == AF_ACTIVITY_ONE_SHOT ? CBAF_ONESHOT
                       : moves                             ? CBAF_PEAKTRACKING
                                                           : PDAF::FocusMethod::PDAF;
        PDAF::SceneDefocus scene = {.roiType = PDAF::RoiType::DEFAULT, .total = 128};
        // Without a target no tile of the 128 is valid.
        if (target) {
            scene.totalValid = 120;
            scene.totalConf = 200'000;
            const float way = *target - af.lensPosition;
            // Target 100 seen from 90 gives a defocus of 10, seen from 99 it gives 0.
            scene.defocus = std::abs(way) <= 2 ? 0 : way; // that is exact enough
        }
        output_ = controller_.run(PDAF::SENSORDESCR_ModA_IMX353_2X1HHC.focusTuning, isNew_,
                                  PDAF::PHOTO, frame, scene, scene, tiles, ms);
    }

    PDAF::Controller controller_;
    PDAF::Output output_;
    sAFFocusNow request_;
    bool isNew_ = false;
};

} // namespace af::test
