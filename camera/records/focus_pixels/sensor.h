#pragma once
// How a sensor with focus pixels describes itself.

#include <algorithm>
#include <cstdint>

namespace PDAF {

struct SensorDescr;
struct SensorUnit;

struct Vector2 {
    std::int32_t x, y;
    constexpr bool operator==(const Vector2&) const = default;
};

struct Rect {
    Vector2 start, size;

    static constexpr Rect WithSize(Vector2 size) { return {{0, 0}, size}; }
    static constexpr Rect between(Vector2 start, Vector2 end) {
        return {start, {end.x - start.x, end.y - start.y}};
    }
    constexpr Vector2 end() const { return {start.x + size.x, start.y + size.y}; }
    constexpr bool isEmpty() const { return size.x <= 0 || size.y <= 0; }
    constexpr bool containsRect(const Rect& it) const {
        return it.start.x >= start.x && it.start.y >= start.y && it.end().x <= end().x &&
               it.end().y <= end().y;
    }
    /// What both cover. If that is nothing, it has a place but no size.
    constexpr Rect intersected(const Rect& it) const {
        const Rect both = between({std::max(start.x, it.start.x), std::max(start.y, it.start.y)},
                                  {std::min(end().x, it.end().x), std::min(end().y, it.end().y)});
        return both.isEmpty() ? Rect{both.start, {0, 0}} : both;
    }
    /// The smallest that contains both.
    constexpr Rect unifyWithRect(const Rect& it) const {
        return between({std::min(start.x, it.start.x), std::min(start.y, it.start.y)},
                       {std::max(end().x, it.end().x), std::max(end().y, it.end().y)});
    }
    constexpr bool operator==(const Rect&) const = default;
};

enum Intent : std::uint32_t { VIDEO = 0, PHOTO = 1 };

/// As it reads out now. All zeros: it has no focus pixels.
struct Sensor {
    const SensorDescr* pDescr; ///< of its kind
    const SensorUnit* pUnit;   ///< of this one, as calibrated
    struct {
        Rect rect; ///< in pixels of the whole sensor
        std::int32_t binningX, binningY;
    } config;
    Intent intent;

    /// A rectangle in units of 1/scale of the read-out window: where it lies on the whole sensor,
    /// as far as that is read out.
    Rect normalizedConfigToAbsoluteSensor(const Rect& normalized, int scale) const;
};
static_assert(sizeof(Sensor) == 48);

} // namespace PDAF
