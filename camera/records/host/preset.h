#pragma once

#include "camera/records/faces/detection.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_lens.h"
#include "camera/records/host/sections_stabiliser.h"

#include <cstring>

/// For sections of which only a word is known here.
template <typename Word>
void host_word_set(const HostBlock& block, std::size_t section, std::size_t offset, Word value) {
    if (const auto bytes = block.bytes(section); !bytes.empty())
        std::memcpy(&bytes[offset], &value, sizeof(value));
}

inline void host_section_clear(const HostBlock& block, std::size_t section) {
    std::ranges::fill(block.bytes(section), std::byte{});
}

/// A buffer comes with what an earlier frame has left in it. Whoever takes one from the host's pool
/// calls this as soon as the directory is written.
inline void host_block_preset(const HostBlock& block) {
    for (const std::size_t section : {0, 7, 34, 35, 40, 47, 49, 50, 51})
        host_section_clear(block, section);
    if (auto* const input = block.section<sCIspMetaDataSharedInput>())
        std::ranges::fill(input->requestIndex, -1);
    if (auto* const ae = block.section<sCIspMetaDataSharedAE>()) ae->irValueA = -1, ae->aeValid = 0;
    if (auto* const af = block.section<sCIspMetaDataSharedAF>())
        af->scoresValid = af->metaDataValid = af->late = 0;
    if (auto* const awb = block.section<sCIspMetaDataSharedAWB>()) awb->valid = awb->slaveCount = 0;
    if (auto* const motion = block.section<sCIspMetaDataSharedMotion>())
        motion->kind = 1, motion->count = 0;
    // Not every frame with key points is worked out before its buffer comes round again.
    if (auto* const found = block.section<sCIspMetaDataSharedFoundKeypoints>()) {
        std::ranges::fill(found->tileCount, 0);
        found->clipCount = found->keyCount = 0;
    }
    // Only steadied frames meet the stabiliser.
    constexpr std::uint32_t stabiliser_version = 4, followed_or_warped = 3;
    if (auto* const warp = block.section<sCIspMetaDataSharedVisTransform>())
        warp->version = stabiliser_version, warp->count = 0;
    if (auto* const debug = block.section<sCIspMetaDataSharedVisDebug>())
        debug->version = stabiliser_version, debug->flags &= ~followed_or_warped;
    // Only a lens that has such loops comes with samples of them.
    if (auto* const ois = block.section<sCIspMetaDataSharedOis>())
        ois->count = ois->motionCount = 0;
    if (auto* const aps = block.section<sCIspMetaDataSharedAps>()) aps->count = 0;
    if (auto* const aps = block.section<sCIspMetaDataSharedApsReduced>()) aps->count = 0;
    host_word_set<std::uint32_t>(block, CISP_META_DATA_DMA, 0, 0);
    // Whether there are a histogram, local ones, thumbnails, and patterns of focus pixels.
    host_word_set<std::uint8_t>(block, CISP_META_DATA_OUTPUT, 8, 0);
    host_word_set<std::uint32_t>(block, CISP_META_DATA_LOCAL_HIST, 8, 0);
    host_word_set<std::array<std::uint16_t, 6>>(block, CISP_META_DATA_THUMBNAIL, 4, {});
    host_word_set<std::uint32_t>(block, 55, 0, 0);
    for (const std::size_t section : {36, 39, 41})
        if (const auto bytes = block.bytes(section); !bytes.empty()) bytes[2] &= ~std::byte{1};
    host_word_set<std::uint32_t>(block, 30, 0, 0x1007);
    host_word_set<std::uint32_t>(block, 40, 8, 16);
    host_word_set<std::uint8_t>(block, 44, 448, 0);
    host_word_set<std::uint16_t>(block, CISP_META_DATA_MOTION_STATS, 0, 4);
    host_word_set<std::uint16_t>(block, CISP_META_DATA_APS_STATS, 0, 7);
    host_word_set<std::uint16_t>(block, CISP_META_DATA_OIS_STATS, 0, 6);
}
