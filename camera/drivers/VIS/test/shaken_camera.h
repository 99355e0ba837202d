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

/// A camera on a device that turns about its own x and y. Its picture's right is the device's -y,
/// and its down is -x.
struct ShakenCamera {
    using Angles = std::function<Point(double time)>;

    /// The sizes have the shape of the picture, and the scaler makes the output from all of its
    /// input.
    explicit ShakenCamera(Angles it, int poses = 6, int width = 1056, int height = 756)
        : in_width(width), in_height(height), angles(std::move(it)) {
        option.limitToValidRect = 1;
        option.lensPositionScalingFactor = 1;
        option.posesPerFrame = poses;
        option.derivedTransformStep = 32;
        option.inWidth = picture(in_width), option.inHeight = picture(in_height);
        option.outWidth = picture(out_width), option.outHeight = picture(out_height);
        GVSProessInitCore(*core, option);
        core->camera.centerX = (in_width - 1) / 2.0;
        core->camera.centerY = (in_height - 1) / 2.0;
        core->validRect = {0, 0, in_width, in_height};
    }

    static std::uint32_t picture(int pixels) { return static_cast<std::uint32_t>(pixels); }

    _sQuaternion attitude(double time) const {
        const auto [x, y] = angles(time);
        const double angle = std::hypot(x, y), s = angle > 0 ? std::sin(angle / 2) / angle : 0;
        const _sQuaternion turn = {std::cos(angle / 2), s * x, s * y, 0};
        return GVSMultiplyQuaternions(&start, &turn);
    }

    /// Where what has been straight ahead lies in the frame, in pixels of the input.
    Point plain(double frame_time) const {
        double row = in_height / 2.0, column = 0;
        for (int i = 0; i < 4; ++i) { // each row has its own time
            const _sQuaternion now =
                attitude(frame_time + readout * row / in_height - exposure / 2);
            double m[9]; // takes the world into the device's frame
            const _sQuaternion seen = GVSMultiplyByInverseOfQuaternion(&now, &start);
            GVSRotationMatrixFromQuaternion(m, seen);
            row = (in_height - 1) / 2.0 + focal * m[2] / m[8];
            column = (in_width - 1) / 2.0 + focal * m[5] / m[8];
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

        const Point wanted = plain(frame_time);
        Point at = {in_width / 2.0, in_height / 2.0};
        for (int i = 0; i < 20; ++i) {
            const int k = std::clamp((static_cast<int>(at.y) - core->overscanHeight) / 32, 0,
                                     static_cast<int>(core->derivedTransformCount) - 1);
            const auto shown = [&](double y, const float* h) {
                const double d = h[6] * at.x + h[7] * y + h[8];
                return Point{(h[0] * at.x + h[1] * y + h[2]) / d,
                             (h[3] * at.x + h[4] * y + h[5]) / d};
            };
            const Point now = shown(at.y, slices[k].h);
            const double zoom = metaIn->digitalZoomFactor;
            at.x += (wanted.x - now.x) * zoom;
            at.y += (wanted.y - now.y) * zoom;
        }
        return {at.x - core->overscanWidth, at.y - core->overscanHeight};
    }

    const int in_width, in_height, out_width = in_width * 2 / 3, out_height = in_height * 2 / 3;
    const float focal = 0.7184f * static_cast<float>(in_width);
    static constexpr double readout = 0.016, exposure = 0.010;
    const _sQuaternion start = {0.5, 0.5, -0.5, 0.5}; ///< however the device is held
    const Angles angles;
    double sampled = 10;
    _sGVSOptionIn option = {};
    std::unique_ptr<_sGVSStorageCore> core = std::make_unique<_sGVSStorageCore>();
    std::unique_ptr<_sGVSMetaIn> metaIn = std::make_unique<_sGVSMetaIn>();
    std::unique_ptr<_sGVSPicInData> picIn = std::make_unique<_sGVSPicInData>();
    sHomography slices[GVS_MAX_SLICES] = {};
};

} // namespace camera::test
