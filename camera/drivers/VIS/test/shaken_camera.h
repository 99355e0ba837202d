#pragma once
// A camera that shakes, and where the scene's points really are in its frames.

#include "camera/drivers/VIS/CGVSCore.h"
#include "camera/drivers/VIS/stabiliser.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <numbers>

namespace camera::test {

inline constexpr double degree = std::numbers::pi / 180;

struct Point {
    double x, y;
};

/// A device that turns about its own x and y. Its cameras' right is its -y, and their down its -x.
struct ShakenDevice {
    using Angles = std::function<Point(double time)>;

    _sQuaternion attitude(double time) const {
        const auto [x, y] = angles(time);
        const double angle = std::hypot(x, y), s = angle > 0 ? std::sin(angle / 2) / angle : 0;
        const _sQuaternion turn = {std::cos(angle / 2), s * x, s * y, 0};
        return GVSMultiplyQuaternions(&start, &turn);
    }
    /// Where a camera sees what has been straight ahead, in focal lengths.
    Point ahead(double time) const {
        const _sQuaternion now = attitude(time);
        double m[9]; // takes the world into the device's frame
        const _sQuaternion seen = GVSMultiplyByInverseOfQuaternion(&now, &start);
        GVSRotationMatrixFromQuaternion(m, seen);
        return {m[5] / m[8], m[2] / m[8]};
    }

    Angles angles;
    _sQuaternion start = {0.5, 0.5, -0.5, 0.5}; ///< however the device is held
};

/// Half a degree about one axis, say, and less and slower about the other.
inline ShakenDevice::Angles hand(double about_x, double about_y) {
    return [=](double t) {
        const auto wave = [t](double angle, double hertz) {
            return angle * degree * std::sin(2 * std::numbers::pi * hertz * t);
        };
        return Point{wave(about_x, 4), wave(about_y, 3)};
    };
}

/// Where a steadied frame shows a point of its input, in pixels of the output.
inline Point shown(const _sGVSStorageCore& core, std::span<const sHomography> slices, double zoom,
                   Point wanted) {
    Point at = {core.inWidth / 2.0, core.inHeight / 2.0};
    for (int i = 0; i < 20; ++i) {
        const int k =
            std::clamp((static_cast<int>(at.y) - core.overscanHeight) / core.derivedTransformStep,
                       0, static_cast<int>(core.derivedTransformCount) - 1);
        const float* const h = slices[static_cast<std::size_t>(k)].h;
        const double d = h[6] * at.x + h[7] * at.y + h[8];
        const Point now = {(h[0] * at.x + h[1] * at.y + h[2]) / d,
                           (h[3] * at.x + h[4] * at.y + h[5]) / d};
        at.x += (wanted.x - now.x) * zoom;
        at.y += (wanted.y - now.y) * zoom;
    }
    return {at.x - core.overscanWidth, at.y - core.overscanHeight};
}

struct ShakenCamera : ShakenDevice {
    /// The sizes have the shape of the picture, and the scaler makes the output from all of its
    /// input.
    explicit ShakenCamera(Angles it, int poses = 6, int width = 1056, int height = 756)
        : ShakenDevice{std::move(it)}, in_width(width), in_height(height) {
        option.limitToValidRect = 1;
        option.lensPositionScalingFactor = 1;
        option.posesPerFrame = poses;
        option.derivedTransformStep = 32;
        option.inWidth = picture(in_width), option.inHeight = picture(in_height);
        option.outWidth = picture(out_width), option.outHeight = picture(out_height);
        GVSProessInitCore(*core, option);
        core->validRect = {0, 0, in_width, in_height};
    }

    static std::uint32_t picture(int pixels) { return static_cast<std::uint32_t>(pixels); }

    /// Where what has been straight ahead lies in the frame, in pixels of the input.
    Point plain(double frame_time) const {
        double row = in_height / 2.0, column = 0;
        for (int i = 0; i < 4; ++i) { // each row has its own time
            const auto [right, down] = ahead(frame_time + readout * row / in_height - exposure / 2);
            row = (in_height - 1) / 2.0 + focal * down;
            column = (in_width - 1) / 2.0 + focal * right;
        }
        return {column, row};
    }

    /// The frame, and the motion since the last one.
    void describe(double frame_time) {
        metaIn->inWidth = picture(in_width), metaIn->inHeight = picture(in_height);
        metaIn->digitalZoomFactor =
            1.1f * static_cast<float>(out_width) / static_cast<float>(in_width);
        metaIn->lens.lensCoefficients[3] = focal;
        metaIn->lens.lensPositionScalingFactor = 1;
        metaIn->exposureTime = exposure;
        metaIn->readoutTime = static_cast<std::uint32_t>(readout * 1e6);
        metaIn->cropHeightScaler = metaIn->rawHeight = metaIn->cropHeight =
            static_cast<std::uint16_t>(in_height);
        metaIn->frameTime = frame_time;
        metaIn->gyroSampleCount = 0;
        for (; sampled < frame_time + readout; sampled += 0.005)
            metaIn->gyroSample[metaIn->gyroSampleCount++] =
                sGyroSample::of(attitude(sampled), sampled);
    }
    void process() {
        GVSGetPicIn(*metaIn, *picIn);
        GVSProcessOneFrame(*core, *picIn, slices);
    }

    /// The same in the steadied frame, in pixels of the output.
    Point steadied(double frame_time) {
        describe(frame_time);
        process();
        return shown(*core, slices, metaIn->digitalZoomFactor, plain(frame_time));
    }

    const int in_width, in_height, out_width = in_width * 2 / 3, out_height = in_height * 2 / 3;
    const float focal = 0.7184f * static_cast<float>(in_width);
    static constexpr double readout = 0.016, exposure = 0.010;
    double sampled = 10;
    _sGVSOptionIn option = {};
    std::unique_ptr<_sGVSStorageCore> core = std::make_unique<_sGVSStorageCore>();
    std::unique_ptr<_sGVSMetaIn> metaIn = std::make_unique<_sGVSMetaIn>();
    std::unique_ptr<_sGVSPicInData> picIn = std::make_unique<_sGVSPicInData>();
    sHomography slices[GVS_MAX_SLICES] = {};
};

} // namespace camera::test
