// From the device's attitude to the place of the lens: it goes where the picture stays, or where it
// follows a turn gently.

#include "camera/common/SysUtil.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlOisDrv.h"
#include "camera/drivers/LensCtrlDrv/places.h"
#include "camera/drivers/VIS/CGVSCore.h"
#include "pellum/objects/CLogger.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double longest_gap = 0.03; ///< seconds

/// For a module that doesn't tell its own, in µm.
double usual_focal_length(int project) {
    constexpr int short_ones[] = {13, 23, 25, 35, 44};
    return std::ranges::find(short_ones, project) != std::end(short_ones) ? 3960 : 6600;
}

} // namespace

/// Where a point on the axis falls after the turn.
sLCOISPosition CLensCtrlOisDrv::OisMotionDataToTarget(const _sQuaternion& turned) const {
    constexpr double edge_on = 1e-8;
    double m[9];
    GVSRotationMatrixFromQuaternion(m, turned);
    if (!(std::abs(m[8]) >= edge_on)) return {};
    const int measured = HasAps() ? pAF->ApsGetEFL() : 0; // mm, 16 fraction bits
    const double length =
        256 * (measured != 0
                   ? measured / 65.536
                   : usual_focal_length(pSensor != nullptr ? pSensor->GetProjectID() : 0));
    return {arch::saturate<int>(-length * m[5] / m[8]), arch::saturate<int>(-length * m[2] / m[8])};
}

void CLensCtrlOisDrv::OisMotionDataProcess(const sMotionDataMeta* motion) {
    constexpr std::uint32_t other_processed = 1;
    if (pOis == nullptr) return;
    _sQuaternion attitude;
    if (motion->kind == MOTION_DATA_PROCESSED)
        attitude = motion->predictedAttitude;
    else if (motion->kind == other_processed)
        attitude = motion->attitude;
    else
        return;
    // The filters would never forget an attitude that isn't one.
    const auto [w, x, y, z] = attitude;
    if (const double length = w * w + x * x + y * y + z * z; !(length > 0.5 && length < 2)) return;

    const std::uint64_t now = IspTimeCodeGet();
    const double gap =
        static_cast<double>(now - lastMotionDataTime) / (1000.0 * ISP_TIME_CODES_PER_MS);
    const bool lost = std::exchange(isMotionLost_, false);
    if (lost || gap > longest_gap) {
        oisReferenceQuat = oisDegradedReferenceQuat = oisAbwcReferenceQuat = attitude;
        oisRateReferenceQuat = {1, 0, 0, 0};
        if (lastMotionDataTime != 0)
            PELLUM_MESSAGE(debugLevel_, "MotionDataProcess: data time-out recovery");
    }
    const bool holds = oisMode == LC_OIS_MODE_STILL || oisMode == LC_OIS_MODE_DEGRADED;
    const bool follows = oisMode == LC_OIS_MODE_VIDEO || oisMode == LC_OIS_MODE_VIDEO_LIMITED;
    if (holds) {
        StillTarget(attitude);
    } else {
        if (follows) VideoTarget(attitude, gap);
        oisMotionCentre = oisGravityOffset;
        oisReferenceQuat = attitude;
    }
    // What the device turns meanwhile isn't the next sample's rate.
    if (follows || oisMode == LC_OIS_MODE_OFF)
        oisRateReferenceQuat =
            GVSMultiplyByInverseOfQuaternion(&attitude, &oisDegradedReferenceQuat);
    if (!follows) {
        oisAbwcReferenceQuat = attitude;
        if (oisMode != LC_OIS_MODE_OFF) DegradedTarget(attitude, motion->zephTime);
    }
    oisHostTarget = oisTarget;
    oisTarget = OisHardStopPosGet(KeepsToTheMiddle()).Limited(oisTarget);
    lastMotionDataTime = now;
    lastMotionSampleTime = motion->zephTime;
}

/// What the device has turned since the reference.
void CLensCtrlOisDrv::StillTarget(const _sQuaternion& attitude) {
    oisTarget =
        OisMotionDataToTarget(GVSMultiplyByInverseOfQuaternion(&attitude, &oisReferenceQuat));
    oisMotionCentre = HardStops(false).Within(25600).Inside(stopMargin).Limited(oisMotionCentre);
    if (oisSettlingRequest && !oisSettling.IsRunning()) {
        oisSettling.Start(oisTarget.x, oisTarget.y);
        oisSettlingRequest = false;
    }
    if (oisSettling.IsRunning()) {
        // The lens is to come to the middle, and the picture begins anew from there.
        oisTarget = oisMotionCentre = oisExtendedTarget = {};
        oisReferenceQuat = attitude;
        return;
    }
    const bool wasExtended =
        oisModeSwitchRequested && beforeSwitch_.mode == LC_OIS_MODE_VIDEO_LIMITED;
    oisTarget = lens::sum(oisTarget, wasExtended ? oisExtendedTarget : oisMotionCentre);
}

/// What it has turned more than a camera that follows gently.
void CLensCtrlOisDrv::VideoTarget(const _sQuaternion& attitude, double seconds) {
    _sQuaternion left;
    perAxisAdaptiveBandwidthController(&attitude, &oisAbwcReferenceQuat, seconds, &abwcWorkers,
                                       &left);
    const bool isLimited = oisMode == LC_OIS_MODE_VIDEO_LIMITED;
    OisStops stops = HardStops(!isLimited);
    if (isLimited || oisBoostMode == 1) stops = stops.Within(25600);
    oisMotionCentre = stops.Inside(stopMargin).Limited(oisMotionCentre);
    oisTarget = lens::sum(OisMotionDataToTarget(left), oisMotionCentre);
    if (!isLimited) return;
    oisTarget = OisStops{oisStrokeLimit, -oisStrokeLimit, oisStrokeLimit, -oisStrokeLimit}.Limited(
        oisTarget);
    oisExtendedTarget = oisTarget;
}

/// Learns how the gyroscope drifts, and in its own mode steadies the lens without that.
void CLensCtrlOisDrv::DegradedTarget(const _sQuaternion& attitude, std::uint64_t microseconds) {
    constexpr double shortest = 0.001, usual_rate = 200;
    if (lastMotionSampleTime == 0 || pDegradedOisMode == nullptr) return;
    const _sQuaternion turned =
        GVSMultiplyByInverseOfQuaternion(&attitude, &oisDegradedReferenceQuat);
    const sLCOISPosition moved =
        OisMotionDataToTarget(GVSMultiplyByInverseOfQuaternion(&turned, &oisRateReferenceQuat));
    oisRateReferenceQuat = turned;
    const double passed =
        static_cast<double>(static_cast<std::int64_t>(microseconds - lastMotionSampleTime)) * 1e-6;
    const double rate = std::abs(passed) <= shortest ? usual_rate : 1 / passed;
    const auto um = [](double place) { return static_cast<float>(place / 256); };
    const DegradedOISModeInputs inputs = {oisMode, um(moved.x * rate), um(moved.y * rate),
                                          um(oisMotionCentre.x), um(oisMotionCentre.y)};
    float x = 0, y = 0;
    pDegradedOisMode->update(&inputs, &x, &y);
    if (oisMode == LC_OIS_MODE_DEGRADED)
        oisTarget = {arch::saturate<int>(x * 256), arch::saturate<int>(y * 256)};
}

void CLensCtrlOisDrv::OisBandwidthsFill(std::int32_t (&bandwidths)[3]) const {
    std::ranges::transform(abwcWorkers.axes, bandwidths, [](const ABWC_Worker& it) {
        return arch::saturate<std::int32_t>(it.bandwidth * 256);
    });
}

void CLensCtrlOisDrv::OisMotionSettingsFollow(const sMotionDataMeta& motion) {
    constexpr std::uint8_t feeds_forward = 10, is_fast = 2;
    if (pOisModel == nullptr) return;
    if (std::exchange(feedForwardSelector_, motion.status) != motion.status)
        pOisModel->SetUseFFWOverride(motion.status == feeds_forward);
    const bool fast = (motion.accelerationFlag & is_fast) != 0;
    if (std::exchange(isMotionFast_, fast) != fast) pOisModel->SetMotionDataRate(fast);
}
