#pragma once

#include "encoder/records/hevc_parameter_sets.h"

#include <cstdint>

/// The part of the coded picture that shows something, from its top left corner.
struct ValidArea {
    std::uint32_t widthInMb; ///< units of 16 pixels, whole ones only
    std::uint32_t heightInMb;
    std::uint32_t macroblocks;
    std::uint32_t widthIn8Pixels; ///< partly covered ones count when the picture is cropped
    std::uint32_t heightIn8Pixels;
    std::uint32_t cropped;
    std::uint32_t
        partialMacroblocks; ///< bit 0: the width ends inside a macroblock, bit 1: the height

    bool operator==(const ValidArea&) const = default;
};

/// Only the right and the bottom of the conformance window count. The coded size in macroblocks is
/// printed beside the result.
ValidArea GetPicCropInfoFlag(const HEVC_SEQUENCE_HEADER_PARAMS& sps, std::uint32_t picWidthInMb,
                             std::uint32_t picHeightInMb);
