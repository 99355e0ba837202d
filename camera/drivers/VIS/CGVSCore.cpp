#include "camera/drivers/VIS/CGVSCore.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double negligible = 1e-8;

_sQuaternion normalised(const _sQuaternion& q) {
    const double norm = std::sqrt(q.w * q.w + q.x * q.x + q.y * q.y + q.z * q.z);
    return norm > negligible ? _sQuaternion{q.w / norm, q.x / norm, q.y / norm, q.z / norm} : q;
}

} // namespace

_sQuaternion GVSMultiplyQuaternions(const _sQuaternion* p, const _sQuaternion* q) {
    return normalised({p->w * q->w - p->x * q->x - p->y * q->y - p->z * q->z,
                       p->w * q->x + p->x * q->w + p->y * q->z - p->z * q->y,
                       p->w * q->y - p->x * q->z + p->y * q->w + p->z * q->x,
                       p->w * q->z + p->x * q->y - p->y * q->x + p->z * q->w});
}

_sQuaternion GVSMultiplyByInverseOfQuaternion(const _sQuaternion* a, const _sQuaternion* b) {
    const _sQuaternion inverse = {b->w, -b->x, -b->y, -b->z};
    return GVSMultiplyQuaternions(&inverse, a);
}

_sQuaternion GVSInterpolateQuaternionsByAngle(const _sQuaternion* q0, const _sQuaternion* q1,
                                              float t, double cosineLimit) {
    const _sQuaternion d = GVSMultiplyByInverseOfQuaternion(q1, q0);
    const double cosine = std::fabs(d.w);
    if (cosine < cosineLimit)
        t = std::min(t, static_cast<float>(std::acos(cosineLimit) / (2 * std::acos(cosine))));
    if (cosine > 1) return *q0;

    const double whole = std::acos(d.w), sine = std::sin(whole), part = whole * t;
    const double scale = sine > negligible ? std::sin(part) / sine : t;
    const _sQuaternion turn = normalised({std::cos(part), d.x * scale, d.y * scale, d.z * scale});
    return GVSMultiplyQuaternions(q0, &turn);
}

bool GVSDetectPanningSimple(_sPanningRingBuffer* ring, const _sQuaternion* previous,
                            const _sQuaternion* current, float focalPixels, float threshold) {
    constexpr std::int32_t length = _sPanningRingBuffer::length;
    const auto [w, x, y, z] = GVSMultiplyByInverseOfQuaternion(current, previous);
    const auto twice = [](double a, double b) { return static_cast<float>(2 * a * b); };
    // Where the optical axis has gone.
    const double across = twice(y, z) - twice(w, x), down = twice(x, z) + twice(w, y);
    const double ahead = 1 - twice(x, x) - twice(y, y);
    ring->entries[ring->index] = {static_cast<float>(focalPixels * across / ahead),
                                  static_cast<float>(focalPixels * down / ahead)};
    ring->count = std::min(ring->count + 1, length);
    if (ring->count < length) return false;

    const auto steady = [&](auto shift_of) {
        float sum = 0;
        int negative = 0;
        for (const auto& entry : ring->entries) {
            sum += shift_of(entry);
            negative += shift_of(entry) < 0;
        }
        return negative % length == 0 && std::fabs(sum) / length >= threshold;
    };
    return steady([](const auto& it) { return it.shiftX; }) ||
           steady([](const auto& it) { return it.shiftY; });
}
