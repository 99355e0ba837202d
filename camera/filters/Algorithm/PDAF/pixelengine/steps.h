#pragma once
// The steps of a run, in their order. Each reads what the ones before it have left in the context.

#include "camera/filters/Algorithm/PDAF/pixelengine/Rows.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/cells.h"

namespace PDAF::PixelEngine {

/// Collects the cells' measures by tile, size and sign.
void accumulate(const Rows& rows, const Decoder& decoder, Context& context);

/// Shifts the pairs' two pictures against each other, and writes each tile's correlation half.
void correlate(const Rows& rows, const Decoder& decoder, Context& context);

/// Makes a defocus of each tile's measures, and of each window of the second level.
void evaluate_bins(Context& context);

/// Grades the tiles, and mixes their two measurements.
void grade(Context& context);

/// Gives the tiles their weights in the region.
void weigh(Context& context);

/// In place of the steps before: each tile's defocus from a map of shifts.
void evaluate_shift_map(const std::uint8_t* map, Context& context);

} // namespace PDAF::PixelEngine
