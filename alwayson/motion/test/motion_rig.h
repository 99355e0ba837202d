#pragma once
// The whole hub with its motion services, and their host.

#include "alwayson/motion/core/geometry.h"
#include "alwayson/test/rig.h"
#include "chip/host/hub/motion_host.h"
#include "chip/surroundings/activities.h"

struct MotionHub : StartedHub {
    MotionHub() {
        boot.without_motion = 0;
        hub.listen([this](const chip::hub::Report& report) {
            motion.take(report);
            hints += report.service.name == "wakehint";
        });
    }

    bool wait(double seconds) { return hub.pass(static_cast<std::uint64_t>(seconds * 1e6)); }
    bool wait_until(double time) { return wait(std::max(time - now(), 0.0)); }

    /// The angle in degrees by which the device has turned between two of its attitudes.
    static double degrees_between(VQQuaternion a, VQQuaternion b) {
        const VQQuaternion turn = conjugate(a) * b;
        return 2 * std::atan2(length(VQVector{turn.x, turn.y, turn.z}), std::fabs(turn.w)) /
               chip::degree;
    }
    static double degrees_apart(double a, double b) {
        return std::fabs(std::remainder(a - b, 360));
    }

    /// Programs are linked low, so the log's 24 bits are the whole address here too.
    chip::hub::MotionHost motion{hub, [](std::uint32_t address) {
                                     return reinterpret_cast<const char*>(std::uintptr_t{address});
                                 }};
    unsigned hints = 0;
};
