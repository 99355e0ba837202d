#pragma once

#include <cstdint>

#include "encoder/records/hevc_parameter_sets.h"

// The part of the coded picture that shows something, from its top left corner.
struct ValidArea {
    uint32_t widthInMb; // units of 16 pixels, whole ones only
    uint32_t heightInMb;
    uint32_t macroblocks;
    uint32_t widthIn8Pixels; // partly covered ones count when the picture is cropped
    uint32_t heightIn8Pixels;
    uint32_t cropped;
    uint32_t partialMacroblocks; // bit 0: the width ends inside a macroblock, bit 1: the height

    bool operator==(const ValidArea&) const = default;
};

// Only the right and the bottom of the conformance window count. The coded size in macroblocks is
// printed beside the result.
ValidArea GetPicCropInfoFlag(const HEVC_SEQUENCE_HEADER_PARAMS& sps, uint32_t picWidthInMb,
                             uint32_t picHeightInMb);
