/*
 * Couples a pair of cameras with the projector's model, so that the second camera gets its light.
 * The lens hook attaches the strobe driver to that camera's filter. with_lasers() then runs a body
 * while the projector follows that camera's frames, and a pulse goes to the meter first and to
 * on_pulse after it.
 */
#pragma once
// The front cameras, and the projector that shines for the infrared one.

#include "camera/filters/IC/test/laser_rig.h"
#include "camera/filters/IC/test/pair_rig.h"

namespace camera::test {

struct FrontPair : Pair, Lasers {
    static constexpr unsigned infrared = 1; ///< of the two

    FrontPair() : Lasers(static_cast<Rig&>(*this)) {
        hasInfrared = true;
        cameras.fit(3, chip::vd56g0, {.has_global_shutter = true});
        lens = [this](unsigned i, CObject& filter) -> CAutoFocusDevice* {
            if (i == infrared) attach(static_cast<CImageCaptureAbrin&>(filter));
            return nullptr;
        };
    }

    void with_lasers(const std::function<void()>& body) {
        const auto meter_takes = model.laser.on_light;
        const auto play = [&] {
            cameras[3].listen([&](const chip::SensorFrame& frame) {
                sent[infrared][frame.start] = frame;
                // Called before the projector follows, so a pulse that follow() brings is judged
                // with this frame already counted.
                if (on_infrared) on_infrared();
                projector.follow(cameras[3]);
            });
            unsigned calibrated[3] = {0, 0, 222'000 / 25};
            driver->SetCalCurrents(calibrated); // else it gives no floods
            model.laser.on_light = [&](const chip::PulsedLaser::Light& light) {
                meter_takes(light);
                if (on_pulse) on_pulse();
            };
            body();
            model.laser.on_light = meter_takes;
        };
        with_pair<CImageCaptureFiskeDualFront>(play, 0);
    }

    std::function<void()> on_pulse;
    std::function<void()> on_infrared; ///< a frame of that camera starts
};

} // namespace camera::test
