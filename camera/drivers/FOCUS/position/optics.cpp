/*
 * Applies the thin lens equation, 1 / focal = 1 / image + 1 / object, to a lens whose height is
 * counted from its own zero. Calibrate finds the focal length and the offset of that zero from the
 * sensor; the conversions add or subtract the offset and work with reciprocals. They need a
 * calibration first, since the offset starts at 0, and Recalibrate only shifts or replaces that
 * offset.
 */
#include "camera/drivers/FOCUS/position/optics.h"

#include "arch/saturate.h"
#include "camera/drivers/FOCUS/position/PositionModel.h"

#include <cmath>
#include <cstdlib>

namespace focus {

namespace {

constexpr int mm = 1000 * um;
constexpr std::size_t charts = 4;

} // namespace

double image_of(double focal, double distance) {
    return distance > focal ? 1 / (1 / focal - 1 / distance) : 0;
}

int offset_by_charts(const sApsCalData& data, double focal, std::size_t count) {
    double sum = 0;
    int measured = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const double behind = image_of(focal, data.AFCalDistance[i]);
        // An entry with distance 0 has no image, so it must count neither in the sum nor in the
        // divisor.
        if (behind == 0) continue;
        sum += behind * 1000 - data.AFCalZPos[i];
        ++measured;
    }
    return measured != 0 ? arch::saturate<int>(sum / measured * um) : 0;
}

void Optics::Begin(const sApsCalData& data) {
    module_ = &module_of(chip_, data.CameraProject);
    distortionSlope_ = data.dynamicDistortionFactor_m;
    distortionAtZero_ = data.dynamicDistortionFactor_b;
    distortsByImage_ =
        chip_.distortsByImage && (data.CameraBuild >= 0x40 || data.CameraBuild == 0x30);
    correction_ = 0;
}

void Optics::Calibrate(const sApsCalData& data, int focalLength, float calibratedAt, int offset) {
    Begin(data);
    focalLength_ = focalLength;
    calibratedAt_ = calibratedAt;
    offset_ = offset;
}

void Optics::Calibrate(sApsCalData& data) {
    Begin(data);
    calibratedAt_ = data.EFL_Temp_Delta + (chip_.laterFields ? data.EFL_Temp_Delta_Offset : 0);

    const double chart = data.PFL_chart_distance, image = data.SingleModulePFL;
    const bool single = data.CameraProject == chip_.singleChartProject &&
                        data.ProjectVersion == chip_.singleChartVersion && chart > 0 && image > 0;
    if (single) data.EFL = arch::saturate<int>(q16 / (1 / image + 1 / chart));
    // NominalFocalLength reads this field, so it has to be stored before the offset is worked out
    // from it.
    focalLength_ = data.EFL;
    const double focal = NominalFocalLength() / q16;
    if (single) {
        offset_ = arch::saturate<int>(image_of(focal, chart) * mm - data.pflInfinityPosition);
        return;
    }
    offset_ = data.focusOffsetOverride != 0 ? arch::saturate<int>(data.focusOffsetOverride * mm)
                                            : offset_by_charts(data, focal, charts);
}

void Optics::Recalibrate(int offset) {
    // In double, because the absolute value of the lowest int doesn't fit an int.
    if (std::abs(static_cast<double>(offset)) > mm) {
        offset_ = offset;
    } else {
        offset_ = arch::saturate<int>(static_cast<double>(offset_) + offset);
        correction_ = offset;
    }
}

int Optics::NominalFocalLength() const {
    return focalLength_ != 0 ? focalLength_ : arch::saturate<int>(module_->focalLength * q16);
}

int Optics::FocalLength(float temperature) const {
    // Ten degrees above the calibration add 10.7 µm, which is 701 in 16 fraction bits.
    return arch::saturate<int>((temperature - calibratedAt_) * perDegree * q16 / 1000 +
                               NominalFocalLength());
}

int Optics::ImageDistance(int height) const {
    // From µm with 8 fraction bits to mm with 16: 4000 µm, stored as 1024000, becomes 262144.
    return arch::saturate<int>((static_cast<double>(offset_) + height) * um / 1000);
}

int Optics::HeightOfImage(int imageDistance) const {
    return arch::saturate<int>(imageDistance / 256.0 * 1000 - offset_);
}

int Optics::ObjectDistance(int imageDistance, float temperature) const {
    constexpr double farthest = 1e-8;
    // 1 / (256 mm)
    double reciprocal = 256.0 / FocalLength(temperature) - 256.0 / imageDistance;
    if (chip_.nearestObject != 0) {
        const double nearest = 1 / (256 * chip_.nearestObject);
        reciprocal = std::fmin(std::fmax(reciprocal, -nearest), nearest);
    }
    // Near infinity the reciprocal passes through 0. Holding it at 1e-8 or more bounds the result
    // to 10 million, about 390 m, and keeps its sign.
    if (std::abs(reciprocal) < farthest) reciprocal = std::copysign(farthest, reciprocal);
    return arch::saturate<int>(0.1 / reciprocal);
}

int Optics::HeightForObject(int reciprocal, float temperature) const {
    // For an object at 200 cm the reciprocal is 83886, and 83886 / 65536 / 10 = 0.128 equals 256 /
    // 2000 mm, the same unit as the first term.
    const double image = 65536000 / (256 * q16 / FocalLength(temperature) - reciprocal / q16 / 10);
    return arch::saturate<int>(image - offset_);
}

int Optics::Hyperfocal(int focalLength) const {
    const double focal = focalLength / q16;
    return arch::saturate<int>(std::trunc((focal + focal * focal / module_->blur) / 10) * 256);
}

int Optics::Distortion(int height, int imageDistance) const {
    // Both ways give a thousandfold with 8 fraction bits: an image distance of 4 mm, 262144,
    // becomes 1024000.
    if (distortsByImage_) return arch::saturate<int>(imageDistance * 1000.0 / 256);
    return arch::saturate<int>(
        1000.0 * (static_cast<double>(distortionSlope_) * height + distortionAtZero_ * um));
}

} // namespace focus
