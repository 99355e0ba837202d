// From the camera's rotation to what each slice of rows shows.

#include "camera/drivers/VIS/CGVSCore.h"
#include "camera/drivers/VIS/focal_length.h"
#include "camera/drivers/VIS/stabiliser.h"
#include "camera/records/channels.h"

#include <algorithm>
#include <cmath>

namespace {

/// The picture's right is the device's -y, and its down is -x.
struct PictureRotation {
    PictureRotation(const _sQuaternion& rotation, bool mirrored) {
        // A mirrored picture has the device's y reversed. Such a reflection turns over the
        // rotation's x and z parts and leaves the one about y.
        const double sign = mirrored ? -1 : 1;
        const sDoubledProducts p({rotation.w, sign * rotation.x, rotation.y, sign * rotation.z});
        // The viewing axis is -z, so all three axes are negated and the signs cancel. What remains
        // is the device's rotation matrix with its first two rows and columns swapped. This needs
        // a quaternion of unit length.
        const double matrix[3][3] = {{1 - p.xx - p.zz, p.xy + p.wz, p.yz - p.wx},
                                     {p.xy - p.wz, 1 - p.yy - p.zz, p.xz + p.wy},
                                     {p.yz + p.wx, p.xz - p.wy, 1 - p.xx - p.yy}};
        std::copy_n(&matrix[0][0], 9, &r[0][0]);
    }
    // The only member, by rows, so that callers can take it with a structured binding.
    double r[3][3];
};

double focal_length(const _sGVSStorageCore& it, const _sGVSPicInData& picIn) {
    // A focal length of 0 means that the frame brought none; the overload with two arguments then
    // works it out from the focus position.
    return picIn.focalLength != 0
               ? picIn.focalLength
               : focal_length(it.camera, static_cast<float>(picIn.focusPosition));
}

// Pixels count from 0 at their centres: 1056 columns have their middle at 527.5.
double middle_of(int size) { return (size - 1) / 2.0; }

sHomography zoom_only(const _sGVSStorageCore& it, float zoom) {
    // A zoom that is zero, negative or NaN counts as 1. The offset keeps the middle in place: at a
    // zoom of 2, column 527.5 shows 0.5 * 527.5 + 263.75 = 527.5.
    const float s = zoom > 0 ? 1 / zoom : 1;
    const auto offset = [s](int size) { return static_cast<float>(middle_of(size) * (1 - s)); };
    return {{s, 0, offset(it.inWidth), 0, s, offset(it.inHeight), 0, 0, 1}};
}

} // namespace

sHomography GVSComputeTransformFromCameraMotion(const _sQuaternion& rotation,
                                                const _sGVSStorageCore& it,
                                                const _sGVSPicInData& picIn,
                                                const _sPosition* lensShift) {
    const auto [r] = PictureRotation(rotation, it.camera.frontCamera != 0);
    const double f = focal_length(it, picIn), cx = it.camera.centerX, cy = it.camera.centerY;
    double h[3][3];
    // First the rotation times the inverse camera matrix, which turns a pixel into a direction;
    // the loop after it multiplies by the camera matrix to get back to pixels. Without a turn the
    // two cancel to the identity.
    for (int row = 0; row < 3; ++row) {
        h[row][0] = r[row][0] / f;
        h[row][1] = r[row][1] / f;
        h[row][2] = r[row][2] - h[row][0] * cx - h[row][1] * cy;
    }
    // Rows 0 and 1 both need row 2, which stays unchanged, so this can be done in place.
    for (int column = 0; column < 3; ++column) {
        h[0][column] = f * h[0][column] + cx * h[2][column];
        h[1][column] = f * h[1][column] + cy * h[2][column];
    }
    if (lensShift != nullptr && it.galdrinControl) {
        const double scale = double{it.camera.lensPositionScalingFactor} * picIn.cropRatio /
                             (picIn.channel == WIDE_CAM_CH ? 1.4 : 1.0);
        // The shift goes into the numerators, before the perspective division. It is a plain move
        // in pixels as long as the divisor is near 1.
        h[0][2] += lensShift->x * scale;
        h[1][2] += lensShift->y * scale;
    }

    // The zoom is applied to the output pixel first, about the picture's middle, and the warp
    // about the optical centre after it. With no turn and no shift the result equals zoom_only.
    const double zoom = picIn.digitalZoomFactor, s = zoom > 0 ? 1 / zoom : 1;
    const double mx = middle_of(it.inWidth), my = middle_of(it.inHeight);
    sHomography result;
    for (int row = 0; row < 3; ++row) {
        const auto [a, b, c] = h[row];
        float* const out = result.h + 3 * row;
        out[0] = static_cast<float>(s * a);
        out[1] = static_cast<float>(s * b);
        out[2] = static_cast<float>(c + (1 - s) * (mx * a + my * b));
    }
    return result;
}

void GVSComputeTranslationFromCameraMotion(const _sQuaternion& rotation, const _sGVSStorageCore& it,
                                           const _sGVSPicInData& picIn, _sPosition& shift) {
    const auto [r] = PictureRotation(rotation, it.camera.frontCamera != 0);
    // Turned by a right angle or more, what was straight ahead is no longer in view. shift then
    // keeps its value, so the caller has to set it beforehand.
    if (r[2][2] < 1e-8) return;
    // The shift grows with the tangent of the turn: one degree at a focal length of 1000 pixels
    // moves the picture by 17.5.
    const double scale = focal_length(it, picIn) / r[2][2];
    shift = {static_cast<float>(scale * r[0][2]), static_cast<float>(scale * r[1][2])};
}

void GVSLimitRowShear(int top, int bottom, int row, int xLeft, int xRight, sHomography& slice,
                      float maxShear, float targetShear) {
    constexpr double negligible = 1e-10;
    float* const h = slice.h;
    const double y = row, xL = xLeft, xR = xRight, xm = static_cast<float>((xL + xR) / 2);
    const double dL = h[6] * xL + h[7] * y + h[8], dR = h[6] * xR + h[7] * y + h[8];
    // Near a zero divisor an end of the row runs off to infinity, and the slice is left alone.
    if (std::fabs(dL) <= negligible || std::fabs(dR) <= negligible) return;
    const auto shown = [&](double x, double d) { return (h[3] * x + h[4] * y + h[5]) / d; };
    const double shear = shown(xR, dR) - shown(xL, dL);
    // With the middle held, the numerator at x is middle + tilt * (x - xm). Setting the difference
    // of the two ends to the target and solving for tilt gives this denominator. With both
    // divisors 1 and columns 0 to 999 it is 999, and a target of 20.999 gives a tilt of 0.021.
    const double den = (xR - xm) * dL - (xL - xm) * dR;
    // The negated comparison also returns for a shear that is NaN. A row within the limit leaves
    // here, so the moves below apply only to rows whose tilt was changed.
    if (!(std::fabs(shear) > maxShear) || std::fabs(den) <= negligible) return;

    // The row's middle keeps its place.
    const double target = shear < 0 ? -targetShear : targetShear;
    const double middle = h[4] * y + h[5] + xm * h[3];
    const auto tilt = static_cast<float>((dL * dR * target + (dR - dL) * middle) / den);
    // This needs the old h[3], so it has to come before the tilt is stored.
    h[5] += static_cast<float>(xm * (h[3] - tilt));
    h[3] = tilt;
    // Solves for the h[5] that makes column x show the row asked for, keeping the tilt.
    const auto move = [&](double x, double d, double to) {
        h[5] = static_cast<float>(to * d - h[3] * x - h[4] * y);
    };
    const double vL = shown(xL, dL), vR = shown(xR, dR);
    // The end that shows the smaller row can pass the top, the other one the bottom. At most one
    // of them is moved, to half a row inside, and the top goes first.
    if (vL < vR) {
        if (vL < top)
            move(xL, dL, top + 0.5);
        else if (vR > bottom)
            move(xR, dR, bottom - 0.5);
    } else {
        if (vR < top)
            move(xR, dR, top + 0.5);
        else if (vL > bottom)
            move(xL, dL, bottom - 0.5);
    }
}

void GVSComputeTransforms(const _sGVSStorageCore& it, const _sGVSPicInData& picIn,
                          std::span<sHomography> slices) {
    const int poses = it.posesPerFrame;
    const float zoom = picIn.digitalZoomFactor, scale = zoom > 0 ? 1 / zoom : 1;
    const float wide_shear = 21, narrow_shear = 9; ///< rows that the scaler can hold
    // The shear limit depends on the width of the input: up to 2048 columns a row may span 21
    // input rows, beyond that 9.
    const float shear = it.inWidth <= 2048 ? wide_shear : narrow_shear;
    const auto middle = [scale](int size) {
        return static_cast<float>(size - 1) * 0.5f * (1 - scale);
    };
    const auto slice_at = [&](std::size_t k, int row) {
        if (it.bypass) return zoom_only(it, zoom);
        // A copy, since limiting the shear changes it and the pose's own transform has to stay.
        sHomography slice = it.poseTransform[0];
        if (poses > 1) {
            // The output may reach beyond the input, where no pose belongs.
            const float place = std::clamp(static_cast<float>((poses - 1) * row) /
                                               static_cast<float>(it.inHeight - 1),
                                           0.0f, static_cast<float>(poses - 1));
            // The last row has a place of poses - 1; this keeps pose + 1 within the poses and
            // makes the share 1. With 6 poses and 756 rows, row 400 has a place of 5 * 400 / 755 =
            // 2.65, 0.65 of the way from pose 2 to pose 3.
            const int pose = std::min(static_cast<int>(place), poses - 2);
            const _sQuaternion rotation =
                GVSInterpolateQuaternionsByAngle(&it.correction[pose], &it.correction[pose + 1],
                                                 place - static_cast<float>(pose), 0);
            slice = GVSComputeTransformFromCameraMotion(
                rotation, it, picIn, k < GVS_MAX_SLICES ? &it.lensShift[k] : nullptr);
            // All slices are pulled towards the plain zoom by the same blend, so that neighbours
            // still fit together.
            if (it.limitToValidRect && it.minBlend < 1)
                GVSBlendWithZoom(slice, it.minBlend, scale, middle(it.inWidth),
                                 middle(it.inHeight));
        }
        // Comes after the blend, which changes the shear. Only the columns that the output shows
        // count, and the bottom row is inclusive. The target lies just under the limit, so
        // rounding to float does not carry the row over it.
        GVSLimitRowShear(it.validRect.y, it.validRect.y + it.validRect.height - 1, row,
                         it.overscanWidth, it.inWidth - 1 - it.overscanWidth, slice, shear,
                         shear - 0.001f);
        return slice;
    };

    // Rows are counted in the input's height, and the output begins after the overscan. Slices
    // past the output's last row are not written.
    int row = it.overscanHeight;
    for (std::size_t k = 0; k < slices.size() && row < it.inHeight - it.overscanHeight;
         ++k, row += it.derivedTransformStep)
        slices[k] = k != 0 && (poses == 1 || it.bypass) ? slices[0] : slice_at(k, row);
}
