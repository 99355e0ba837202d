/*
 * Computes with attitudes as quaternions and fits a homography into the picture it reads from.
 * Products go through one multiplication that normalises, and the relative turn of two attitudes
 * feeds both the interpolation and the panning test. That test writes a shift into the caller's
 * ring and then judges the ring as a whole. The fit finds for each corner of the output how much
 * of the warp may stay, takes the least and fills up with a plain zoom. State lives only in what
 * the caller passes in.
 */
#include "camera/drivers/VIS/CGVSCore.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double negligible = 1e-8;

_sQuaternion normalised(const _sQuaternion& q) {
    const double norm = std::sqrt(q.w * q.w + q.x * q.x + q.y * q.y + q.z * q.z);
    // A quaternion of almost no length comes back as it is, since dividing by its norm would give
    // infinities or NaN.
    return norm > negligible ? _sQuaternion{q.w / norm, q.x / norm, q.y / norm, q.z / norm} : q;
}

} // namespace

// The order counts: p times q is not q times p. Normalising each product keeps rounding errors
// from growing along a chain of them.
_sQuaternion GVSMultiplyQuaternions(const _sQuaternion* p, const _sQuaternion* q) {
    return normalised({p->w * q->w - p->x * q->x - p->y * q->y - p->z * q->z,
                       p->w * q->x + p->x * q->w + p->y * q->z - p->z * q->y,
                       p->w * q->y - p->x * q->z + p->y * q->w + p->z * q->x,
                       p->w * q->z + p->x * q->y - p->y * q->x + p->z * q->w});
}

_sQuaternion GVSMultiplyByInverseOfQuaternion(const _sQuaternion* a, const _sQuaternion* b) {
    // The conjugate is the inverse of a unit quaternion; another length of b drops out when the
    // product is normalised. It stands on the left, so b times the result gives a.
    const _sQuaternion inverse = {b->w, -b->x, -b->y, -b->z};
    return GVSMultiplyQuaternions(&inverse, a);
}

_sQuaternion GVSInterpolateQuaternionsByAngle(const _sQuaternion* q0, const _sQuaternion* q1,
                                              float t, double cosineLimit) {
    const _sQuaternion d = GVSMultiplyByInverseOfQuaternion(q1, q0);
    const double cosine = std::fabs(d.w);
    if (cosine < cosineLimit)
        t = std::min(t, static_cast<float>(std::acos(cosineLimit) / (2 * std::acos(cosine))));
    // Rounding can lift the cosine just above 1, where acos gives NaN. The two attitudes are then
    // practically the same.
    if (cosine > 1) return *q0;

    const double whole = std::acos(d.w), sine = std::sin(whole), part = whole * t;
    // The vector part of d is as long as the sine, so this quotient makes it sin(part) long. For a
    // vanishing angle the quotient tends to t, which avoids 0 / 0.
    const double scale = sine > negligible ? std::sin(part) / sine : t;
    const _sQuaternion turn = normalised({std::cos(part), d.x * scale, d.y * scale, d.z * scale});
    // The turn goes on the right because d was made with the inverse of q0 on the left; at t = 1
    // this gives q1.
    return GVSMultiplyQuaternions(q0, &turn);
}

sDoubledProducts::sDoubledProducts(const _sQuaternion& q) {
    const auto twice = [](double a, double b) { return static_cast<float>(a * (2 * b)); };
    xx = twice(q.x, q.x), yy = twice(q.y, q.y), zz = twice(q.z, q.z);
    xy = twice(q.x, q.y), xz = twice(q.x, q.z), yz = twice(q.y, q.z);
    wx = twice(q.w, q.x), wy = twice(q.w, q.y), wz = twice(q.w, q.z);
}

void GVSRotationMatrixFromQuaternion(double out[9], const _sQuaternion& q) {
    const sDoubledProducts p(q);
    // This is the transpose of the matrix that turns a vector. For a quarter turn about z, wz and
    // zz are 1, and (1, 0, 0) becomes (0, -1, 0).
    const double matrix[] = {1 - p.yy - p.zz, p.xy + p.wz,     p.xz - p.wy,
                             p.xy - p.wz,     1 - p.xx - p.zz, p.yz + p.wx,
                             p.xz + p.wy,     p.yz - p.wx,     1 - p.xx - p.yy};
    std::ranges::copy(matrix, out);
}

_sQuaternion GVSAlignQuaternion(const _sQuaternion* q, const double matrix[9]) {
    // The max keeps a w that rounding has put above 1 from giving the root of a negative number.
    const double sine = std::sqrt(std::max(0.0, 1 - q->w * q->w));
    // Without a turn there is no axis to move, and the division below would blow up.
    if (sine <= 1e-10) return *q;
    const auto unit = [&](double value) { return static_cast<float>(value / sine); };
    const float x = unit(q->x), y = unit(q->y), z = unit(q->z);
    const auto along = [&](const double* row) {
        return sine * static_cast<float>(row[0] * x + row[1] * y + row[2] * z);
    };
    return {q->w, along(matrix), along(matrix + 3), along(matrix + 6)};
}

sEulerAngles QuaternionToEulerAngle(const _sQuaternion& q) {
    constexpr double pole = 0.499, quarter = std::numbers::pi / 2;
    const auto [w, x, y, z] = q;
    // This is half the sine of the attitude. Beyond 0.499, about 86.4 degrees, bank and heading
    // turn about nearly the same axis, so bank is set to 0 and heading takes both. It also keeps
    // the argument of asin within 1.
    const double t = x * y + z * w;
    if (t > pole) return {quarter, 0, 2 * std::atan2(x, w)};
    if (t < -pole) return {-quarter, 0, -2 * std::atan2(x, w)};
    return {std::asin(2 * t), std::atan2(2 * w * x - 2 * z * y, 1 - 2 * x * x - 2 * z * z),
            std::atan2(2 * w * y - 2 * z * x, 1 - 2 * y * y - 2 * z * z)};
}

void RotationMatrixFromAngles(double out[9], float a, float b, float c) {
    constexpr float radian = 0.017453292f;
    const double ca = std::cos(a * radian), sa = std::sin(a * radian);
    const double cb = std::cos(b * radian), sb = std::sin(b * radian);
    const double cc = std::cos(c * radian), sc = std::sin(c * radian);
    // The signs differ by axis: alone and at 90 degrees, `a` takes +y to -z, `c` takes +x to -y,
    // but `b` takes +z to +x.
    const double matrix[] = {cc * cb,
                             sc * ca - cc * sb * sa,
                             sc * sa + cc * sb * ca,
                             -sc * cb,
                             cc * ca + sc * sb * sa,
                             cc * sa - sc * sb * ca,
                             -sb,
                             -cb * sa,
                             cb * ca};
    std::ranges::copy(matrix, out);
}

// --- panning -------------------------------------------------------------------------------------

std::optional<float> GVSPanLevel(const _sPanningRingBuffer& ring, float threshold) {
    constexpr std::int32_t length = _sPanningRingBuffer::length;
    if (ring.count < length) return {};
    std::optional<float> level;
    const auto look_at = [&](auto shift_of) {
        float sum = 0;
        int negative = 0;
        for (const auto& entry : ring.entries) {
            sum += shift_of(entry);
            negative += shift_of(entry) < 0;
        }
        // The remainder is 0 for no negative shift or for nothing but negative ones; a zero shift
        // counts as positive. Ten shifts of -3 give a mean of 3, while nine of them and one of 0.1
        // are no pan.
        if (const float mean = std::fabs(sum) / length; negative % length == 0 && mean >= threshold)
            level = std::max(mean, level.value_or(0));
    };
    look_at([](const auto& it) { return it.shiftX; });
    look_at([](const auto& it) { return it.shiftY; });
    return level;
}

bool GVSDetectPanningSimple(_sPanningRingBuffer* ring, const _sQuaternion* previous,
                            const _sQuaternion* current, float focalPixels, float threshold) {
    const sDoubledProducts p(GVSMultiplyByInverseOfQuaternion(current, previous));
    // Where the optical axis has gone.
    const double across = p.yz - p.wx, down = p.xz + p.wy, ahead = 1 - p.xx - p.yy;
    // Dividing by `ahead` projects the axis onto a plane focalPixels away. A turn of one degree
    // about y gives 1000 * tan(1°), some 17.5 pixels, in shiftY for a focal length of 1000.
    ring->entries[ring->index] = {static_cast<float>(focalPixels * across / ahead),
                                  static_cast<float>(focalPixels * down / ahead)};
    ring->count = std::min(ring->count + 1, _sPanningRingBuffer::length);
    return GVSPanLevel(*ring, threshold).has_value();
}

// --- the fit -------------------------------------------------------------------------------------

namespace {

/// How much of the warp may stay for a point of the output to show one of the input from `low` to
/// `high`; -1: not even nothing. `row` makes the coordinate, and the zoom alone shows `zoomed`.
float blend_limit(const float* row, const float* divisor, int x, int y, double low, double high,
                  double zoomed) {
    const double there = double{row[0]} * x + double{row[1]} * y + row[2];
    const double d = double{divisor[0]} * x + double{divisor[1]} * y + divisor[2];
    const double value = there * (std::fabs(d) > negligible ? 1 / d : d);
    if (value >= low && value <= high) return 1;
    const double bound = value < low ? low : high;
    // Solves (b * there + (1 - b) * zoomed) / (b * d + 1 - b) = bound for the share b. With d = 1,
    // there = -30, zoomed = 10 and a bound of 0.5, b is -9.5 / -40 = 0.2375.
    const double change = there - zoomed - bound * (d - 1);
    const double limit = std::fabs(change) < negligible ? -1 : (bound - zoomed) / change;
    return limit >= 0 ? static_cast<float>(limit) : -1;
}

} // namespace

void GVSBlendWithZoom(sHomography& warp, float blend, float scale, float cx, float cy) {
    const float rest = 1 - blend;
    const float zoom[] = {scale, 0, cx, 0, scale, cy, 0, 0, 1};
    // The mix goes element by element, yet a homography means the same at any scale. So the shares
    // hold only while the warp's last element is near 1, like that of the zoom.
    for (std::size_t i = 0; i < 9; ++i)
        warp.h[i] = blend * warp.h[i] + rest * zoom[i];
}

bool GVSFindBestPerspectiveTransform(sHomography& warp, int width, int height, int marginX,
                                     int marginY, const _sGvsRect& valid, bool dropPerspective,
                                     float zoom, float* blend) {
    const float scale = zoom > 0 ? 1 / zoom : 1;
    // Keeps the middle in place: a width of 1921 at zoom 2 gives 480, so column 0 shows 480, 960
    // shows 960 and 1920 shows 1440.
    const float cx = static_cast<float>(width - 1) * (1 - scale) * 0.5f;
    const float cy = static_cast<float>(height - 1) * (1 - scale) * 0.5f;
    float* const h = warp.h;
    // Done before the corners are tested, so the row stays changed even where the result is false.
    if (dropPerspective) h[6] = h[7] = 0, h[8] = 1;

    // The bounds lie half a pixel inside the outermost pixel centres: 0.5 to 1918.5 for a width of
    // 1920 at x = 0.
    const double left = valid.x + 0.5, right = valid.x + valid.width - 1.5;
    const double top = valid.y + 0.5, bottom = valid.y + valid.height - 1.5;
    float least = 1;
    for (const int x : {marginX, width - 1 - marginX})
        for (const int y : {marginY, height - 1 - marginY})
            least =
                std::min({least, blend_limit(h, h + 6, x, y, left, right, double{scale} * x + cx),
                          blend_limit(h + 3, h + 6, x, y, top, bottom, double{scale} * y + cy)});
    if (least < 0) return false;
    // Written on success alone; after a false the caller's value is still the old one.
    if (blend != nullptr) *blend = least;
    if (least < 1) GVSBlendWithZoom(warp, least, scale, cx, cy);
    return true;
}
