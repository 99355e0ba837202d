/*
 * Turns a stage's two corner registers back into a position and a size.
 */
#pragma once
// The part of the image that a stage works on.

#include "camera/drivers/FE/FieldBlock.h"
#include "camera/drivers/FE/stage_registers.h"
#include "camera/records/geometry.h"
#include "pellum/check.h"

namespace fe::stage {

inline void read_region(const FieldBlock& registers, sBTRect* rect) {
    PELLUM_CHECK(ASSERT, rect != 0);
    const std::uint32_t start = registers.read(region_start.offset),
                        end = registers.read(region_end.offset);
    // The end corner lies just past the region, so a plain difference gives the size: x from 4 to
    // 100 is 96 wide.
    const std::uint32_t x = region_start.x(start), y = region_start.y(start);
    *rect = {static_cast<std::int32_t>(x), static_cast<std::int32_t>(y), region_end.x(end) - x,
             region_end.y(end) - y};
}

} // namespace fe::stage
