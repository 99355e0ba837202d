#pragma once
// How a sensor with focus pixels describes itself.

#include <cstdint>

namespace PDAF {

struct SensorDescr;
struct SensorUnit;

struct Vector2 {
    std::int32_t x, y;
};
struct Rect {
    Vector2 start, size;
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
};
static_assert(sizeof(Sensor) == 48);

} // namespace PDAF
