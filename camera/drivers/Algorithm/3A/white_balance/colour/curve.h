#pragma once

#include "camera/drivers/Algorithm/3A/white_balance/colour/numbers.h"
#include "camera/records/tuning.h"

#include <initializer_list>

namespace awb {

/// Straight lines between two to eight nodes, and level beyond the first and the last.
struct Curve {
    std::size_t count = 0;
    std::array<Point, 8> nodes = {};

    constexpr Curve() = default;
    constexpr Curve(std::initializer_list<Point> list) : count(list.size()) {
        std::ranges::copy(list, nodes.begin());
    }

    constexpr float operator()(float x) const {
        std::size_t next = 1;
        while (next + 1 < count && nodes[next].x <= x)
            ++next;
        const Point a = nodes[next - 1], b = nodes[next];
        return a.x == b.x ? b.y : mix(a.y, b.y, unit((x - a.x) / (b.x - a.x)));
    }
};

/// The table's weights have 8 fraction bits. It has at least two entries.
constexpr float calculateWeightFromTuningTable(const sTuningCurvePoint& table, u32 value) {
    Curve curve;
    for (; curve.count < table.count; ++curve.count)
        curve.nodes[curve.count] = {float(table.x[curve.count]), float(table.y[curve.count]) / 256};
    return curve(float(value));
}

} // namespace awb
