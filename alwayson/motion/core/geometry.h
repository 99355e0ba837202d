#pragma once
// Vectors and rotations in single precision. Arguments go by value, so they may be fields of packed
// records.

#include "alwayson/motion/wire.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace zeph::motion {

inline constexpr float pi = std::numbers::pi_v<float>;
inline constexpr float radians_per_degree = 0.017453292f, degrees_per_radian = 57.29578f;

/// a * b + c in one step.
inline float mad(float a, float b, float c) { return __builtin_fmaf(a, b, c); }
constexpr float square(float value) { return value * value; }

// --- vectors ---

constexpr Vector operator+(Vector a, Vector b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr Vector operator-(Vector a, Vector b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr Vector operator-(Vector a) { return {-a.x, -a.y, -a.z}; }
constexpr Vector operator*(Vector a, float k) { return {a.x * k, a.y * k, a.z * k}; }
/// Axis by axis.
constexpr Vector operator*(Vector a, Vector b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }
inline Vector mad(Vector a, float k, Vector c) {
    return {mad(a.x, k, c.x), mad(a.y, k, c.y), mad(a.z, k, c.z)};
}
inline float dot(Vector a, Vector b) { return mad(a.z, b.z, mad(a.y, b.y, a.x * b.x)); }
inline Vector cross(Vector a, Vector b) {
    return {mad(a.y, b.z, -(a.z * b.y)), mad(a.z, b.x, -(a.x * b.z)), mad(a.x, b.y, -(a.y * b.x))};
}
inline float length(Vector a) { return std::sqrt(dot(a, a)); }
/// The zero vector stays.
inline Vector normalised(Vector a) {
    const float norm = length(a);
    return norm > 0 ? a * (1 / norm) : Vector{};
}
/// What is left without the part along a unit vector.
inline Vector across(Vector a, Vector unit) { return mad(unit, -dot(a, unit), a); }
constexpr float sum_of(Vector a) { return a.x + a.y + a.z; }
inline float largest_magnitude(Vector a) {
    return std::max({std::fabs(a.x), std::fabs(a.y), std::fabs(a.z)});
}
/// Both are unit vectors.
inline float angle_between(Vector a, Vector b) {
    return std::acos(std::clamp(dot(a, b), -1.f, 1.f));
}
/// The device's tilt by its gravity vector: 0 face up, pi face down.
inline float tilt_of(Vector g) { return std::atan2(std::sqrt(g.x * g.x + g.y * g.y), -g.z); }

/// Whether the host's numbers are finite, and small enough for their products to stay so.
inline bool is_usable(float value) { return std::fabs(value) < 1e9f; }
inline bool is_usable(Vector a) { return is_usable(a.x) && is_usable(a.y) && is_usable(a.z); }

// --- rotations ---

inline constexpr Quaternion no_rotation{0, 0, 0, 1};
inline constexpr Vector reference_down{0, 0, -1};

inline Quaternion operator*(Quaternion a, Quaternion b) {
    return {mad(a.w, b.x, mad(a.y, b.z, mad(-a.z, b.y, a.x * b.w))),
            mad(a.w, b.y, mad(a.z, b.x, mad(-a.x, b.z, a.y * b.w))),
            mad(a.w, b.z, mad(a.x, b.y, mad(-a.y, b.x, a.z * b.w))),
            mad(-a.x, b.x, mad(-a.y, b.y, mad(-a.z, b.z, a.w * b.w)))};
}
constexpr Quaternion conjugate(Quaternion q) { return {-q.x, -q.y, -q.z, q.w}; }
inline float dot(Quaternion a, Quaternion b) {
    return mad(a.w, b.w, mad(a.z, b.z, mad(a.y, b.y, a.x * b.x)));
}
/// No rotation for zero and for not-a-number.
inline Quaternion normalised(Quaternion q) {
    const float norm = dot(q, q);
    if (!(norm > 0)) [[unlikely]]
        return no_rotation;
    const float k = 1 / std::sqrt(norm);
    return {q.x * k, q.y * k, q.z * k, q.w * k};
}

[[gnu::noinline]] inline Quaternion large_rotation_by(Vector v) {
    const float angle = length(v);
    if (!std::isfinite(angle)) return no_rotation;
    const Vector axis = v * (std::sin(angle / 2) / angle);
    return {axis.x, axis.y, axis.z, std::cos(angle / 2)};
}
/// About the vector, by its length in radians.
inline Quaternion rotation_by(Vector v) {
    const float s = dot(v, v);
    if (!(s < 0.01f)) [[unlikely]]
        return large_rotation_by(v);
    // From one sample to the next the angle is small, and the series are exact to the last bit or
    // two.
    const Vector axis = v * mad(s, -1.f / 48, 0.5f);
    return {axis.x, axis.y, axis.z, mad(s, mad(s, 1.f / 384, -0.125f), 1)};
}
/// After a further turn about the device's own axes.
inline Quaternion turned(Quaternion q, Vector v) { return normalised(q * rotation_by(v)); }

/// The same for a correction, whose angle may come out smaller by a twelfth of its cube.
inline Quaternion nudged(Quaternion q, Vector v) {
    const Vector half = v * 0.5f;
    return normalised(q * Quaternion{half.x, half.y, half.z, 1});
}

inline Vector rotated(Quaternion q, Vector p) {
    const Vector axis{q.x, q.y, q.z}, twice = cross(axis, p) * 2;
    return mad(twice, q.w, p) + cross(axis, twice);
}
/// The reference's down axis, in the device's axes.
inline Vector down_of(Quaternion q) {
    const float x2 = q.x + q.x, y2 = q.y + q.y;
    return {mad(q.w, y2, -(x2 * q.z)), mad(-q.w, x2, -(y2 * q.z)), mad(x2, q.x, mad(y2, q.y, -1))};
}
/// And its north.
inline Vector north_of(Quaternion q) {
    const float x2 = q.x + q.x, w2 = q.w + q.w;
    return {mad(w2, q.w, mad(x2, q.x, -1)), mad(x2, q.y, -(w2 * q.z)), mad(x2, q.z, w2 * q.y)};
}

/// By rows.
using Matrix = std::array<Vector, 3>;

/// Times a vector p it gives v x p.
constexpr Matrix cross_matrix(Vector v) {
    return {{{0, -v.z, v.y}, {v.z, 0, -v.x}, {-v.y, v.x, 0}}};
}

// --- times, in microseconds ---

inline constexpr std::uint64_t one_second = 1'000'000, no_time = ~std::uint64_t{0};

/// 0 for a time that is yet to come.
constexpr std::uint64_t age(std::uint64_t now, std::uint64_t time) {
    return now > time ? now - time : 0;
}
constexpr float seconds_in(std::uint64_t span) { return static_cast<float>(span) * 1e-6f; }

} // namespace zeph::motion

/// The short name under which the motion code uses the above, and the wire formats.
namespace vq = zeph::motion;
using VQVector = vq::Vector;
using VQQuaternion = vq::Quaternion;
