#pragma once
// Directions and rotations in space.

#include <cmath>

namespace chip {

struct Vector3 {
    double x = 0, y = 0, z = 0;

    constexpr Vector3 operator+(const Vector3& b) const { return {x + b.x, y + b.y, z + b.z}; }
    constexpr Vector3 operator-(const Vector3& b) const { return {x - b.x, y - b.y, z - b.z}; }
    constexpr Vector3 operator*(double factor) const {
        return {x * factor, y * factor, z * factor};
    }
    constexpr double dot(const Vector3& b) const { return x * b.x + y * b.y + z * b.z; }
    constexpr Vector3 cross(const Vector3& b) const {
        return {y * b.z - z * b.y, z * b.x - x * b.z, x * b.y - y * b.x};
    }
    double length() const { return std::sqrt(dot(*this)); }
};
inline constexpr Vector3 x_axis{1, 0, 0}, y_axis{0, 1, 0}, z_axis{0, 0, 1};

inline constexpr double degree = 3.14159265358979323846 / 180; ///< in radians

/// A quaternion of length 1.
struct Rotation {
    double w = 1;
    Vector3 v{};

    /// Counter-clockwise, seen from where the axis points to.
    static Rotation about(const Vector3& axis, double radians) {
        return {std::cos(radians / 2), axis * (std::sin(radians / 2) / axis.length())};
    }

    /// This one, and then `b` about the axes as they lie after it.
    constexpr Rotation operator*(const Rotation& b) const {
        return {w * b.w - v.dot(b.v), b.v * w + v * b.w + v.cross(b.v)};
    }
    constexpr Rotation inverse() const { return {w, v * -1}; }
    constexpr Vector3 operator()(const Vector3& p) const {
        const Vector3 twice = v.cross(p) * 2;
        return p + twice * w + v.cross(twice);
    }
    /// The axis, as long as the angle in radians. The shorter way round.
    Vector3 as_vector() const {
        const double sine = v.length();
        if (sine == 0) return {};
        return v * (2 * std::atan2(sine, std::abs(w)) / (w < 0 ? -sine : sine));
    }
};

} // namespace chip
