/*
 * Moves a filtered attitude towards the measured one, faster on an axis where the two are far
 * apart. The rotation between them is split into three angles, each is cut to the share its axis
 * may take now, and the joined shares turn the filtered attitude. The bandwidths last from call to
 * call, so the workers need initialising first.
 */
#include "camera/drivers/VIS/adaptive_bandwidth.h"

#include "camera/drivers/VIS/CGVSCore.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

/// What of the angle the filter takes over.
double step_of(ABWC_Worker& it, double angle, double dt) {
    const float beyond = static_cast<float>(std::fabs(angle)) - it.threshold;
    // The change is a factor: with the defaults, 0.1 rad beyond the threshold gives 1 + 1.5 * 0.1
    // = 1.15, so 0.6 Hz becomes 0.69 Hz. Below the threshold the factor is under 1.
    it.bandwidth += it.bandwidth * it.gain * beyond;
    it.bandwidth = std::max(std::min(it.bandwidth, it.maxBandwidth), it.minBandwidth);
    // At 0.6 Hz the time constant is 0.265 s, so a step of 1/30 s takes about 11 % of the angle.
    return angle * dt / (1 / (2 * std::numbers::pi * it.bandwidth) + dt);
}

_sQuaternion from_angles(const sEulerAngles& it) {
    const double ch = std::cos(it.heading / 2), sh = std::sin(it.heading / 2);
    const double ca = std::cos(it.attitude / 2), sa = std::sin(it.attitude / 2);
    const double cb = std::cos(it.bank / 2), sb = std::sin(it.bank / 2);
    return {ch * ca * cb - sh * sa * sb, sh * sa * cb + ch * ca * sb, sh * ca * cb + ch * sa * sb,
            ch * sa * cb - sh * ca * sb};
}

} // namespace

void initAdaptiveBandwidthControllerWorkers(ABWC_WorkerStruct* workers,
                                            const ABWC_Worker_Parameters* params) {
    *workers = {};
    if (params == nullptr) return;
    for (const float* next = *params; ABWC_Worker & axis : workers->axes) {
        axis = {next[0], next[1], next[2], next[3], next[2]};
        next += 4;
    }
}

void perAxisAdaptiveBandwidthController(const _sQuaternion* measured, _sQuaternion* filtered,
                                        double dt, ABWC_WorkerStruct* workers,
                                        _sQuaternion* residual) {
    auto& [attitude, bank, heading] = workers->axes;
    const sEulerAngles left =
        QuaternionToEulerAngle(GVSMultiplyByInverseOfQuaternion(measured, filtered));
    const _sQuaternion step =
        from_angles({step_of(attitude, left.attitude, dt), step_of(bank, left.bank, dt),
                     step_of(heading, left.heading, dt)});
    *filtered = GVSMultiplyQuaternions(filtered, &step);
    *residual = GVSMultiplyByInverseOfQuaternion(measured, filtered);
}
