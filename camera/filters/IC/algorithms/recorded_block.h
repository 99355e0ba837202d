#pragma once
// Blocks of metadata that the host sends back with a raw frame. Older firmware may have made them,
// and the host may have changed them.

#include "camera/records/host_metadata.h"

namespace ic {

/// In the section of raw processing: four words that are added to the black level, by colour.
inline constexpr std::size_t black_offsets_at = 312;

/// Moves the sections to the places and sizes that they have now; what is new in them is 0. Those
/// that `layout` has switched on are added. `scratch` has the block's size.
/// False, and no change: a section that every frame needs is absent, an offset lies outside, or the
/// block has no room.
bool HostMetadataOffsetAdjust(std::span<std::byte> block, HostLayout layout,
                              std::span<std::byte> scratch);

/// Gives the fields that later versions have added their defaults. The sections have their present
/// sizes.
void HostMetadataUpdate(const HostBlock& block);

} // namespace ic
