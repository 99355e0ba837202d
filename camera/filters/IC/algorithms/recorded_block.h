#pragma once
// Blocks of metadata that the host sends back with a raw frame. Older firmware may have made them,
// and the host may have changed them.

#include "camera/records/host/sections.h"
#include "camera/records/metadata.h"
#include "camera/records/pixel_formats.h"

namespace ic {

/// Moves the sections to the places and sizes that they have now; what is new in them is 0. Those
/// that `layout` has switched on are added. `scratch` has the block's size.
/// Answers why it can't, and then changes nothing, or null.
const char* HostMetadataOffsetAdjust(std::span<std::byte> block, HostLayout layout,
                                     std::span<std::byte> scratch);

/// Null if `has` finds all sections that every frame needs.
constexpr const char* lacking_section(auto has) {
    return !has(CISP_META_DATA_INPUT)     ? "pHostMetaData->offsets[CISP_META_DATA_INPUT] != 0"
           : !has(CISP_META_DATA_RAWPROC) ? "pHostMetaData->offsets[CISP_META_DATA_RAWPROC] != 0"
           : !has(CISP_META_DATA_RGBPROC) ? "pHostMetaData->offsets[CISP_META_DATA_RGBPROC] != 0"
                                          : nullptr;
}

/// Crops from older firmware count from the sensor's origin. This makes it that of the read-out.
void old_crops_repair(std::uint16_t version, sCIspMetaDataSharedInput& input);

/// Gives the fields that later versions have added their defaults. The sections have their present
/// sizes.
void HostMetadataUpdate(const HostBlock& block);

constexpr bool is_bayer(std::uint32_t format) {
    return format <= FE_PIXEL_FORMAT_RAW14 || format == FE_PIXEL_FORMAT_RAW16;
}

/// Whether a DMA can read the recorded frame from this memory.
bool holds_frame(const void* data, std::size_t stride, std::size_t size,
                 const sCIspMetaDataSharedInput& input, std::uint32_t format);

/// The host's digital gain has the black level's range gain in it, rounded down.
std::uint16_t without_range_gain(std::uint64_t gain, std::uint32_t rangeGain);

/// What only a replay takes from a block: further black levels, the second exposure, and how the
/// frame was lit.
void replayed_settings_restore(const HostBlock& block, sMetaData& meta);

/// Carries what the algorithms knew when a frame was recorded into the block of its replay.
void checkpoints_copy(const HostBlock& recorded, const HostBlock& frame, int debugLevel);

} // namespace ic
