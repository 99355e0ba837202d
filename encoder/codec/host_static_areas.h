#pragma once

#include "encoder/blockqp/static_areas.h"
#include "encoder/records/picture_management.h"

#include <cstdint>

// What a frame's host says of its still macroblocks, when it is the one to say so.
namespace host_static_areas {

/// staticAreaSubMode.
enum SubMode : std::uint32_t { restart = 1, lower = 2, pause = 3 };

/// Whether the host's own map, if the frame has one, can be read.
bool accepts(const MIREL_PICMGMT_PARAMS& picture, std::uint32_t mapWords);
/// Takes that map, or else the macroblocks that have counted up to the threshold. False, and
/// nothing is changed, when the map can't be read.
bool take(const MIREL_PICMGMT_PARAMS& picture, std::uint32_t mapWords, const StaticAreas& areas,
          std::uint32_t threshold, StaticAreas::Flags& flags);

} // namespace host_static_areas

/// How much further lowered macroblocks may go down: the fewer still had a residual, the more.
std::int32_t furtherLowering(std::uint32_t lowered, std::uint32_t withResidual);
