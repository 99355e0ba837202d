#pragma once
// The pins of a channel's capture filter, and what its messages carry.

#include <cstddef>

enum eCICInput : std::size_t {
    CIC_INPUT_AE = 0,
    CIC_INPUT_AF = 1,
    CIC_INPUT_AWB = 2,
    CIC_INPUT_REPROCESS = 3,
    CIC_INPUT_LSC = 4,
    CIC_INPUT_LTM = 5,
    CIC_INPUT_HR_LTM = 6,
    CIC_INPUT_MOTION = 7,
    CIC_INPUT_PDE = 9,
    CIC_INPUT_DHP = 11,
    CIC_INPUT_TOT = 12
};

enum eCICOutput : std::size_t {
    CIC_OUTPUT_0 = 0, ///< eCICFrameBuffer
    CIC_OUTPUT_STAT0 = 1,
    CIC_OUTPUT_STAT1 = 2,
    CIC_OUTPUT_ERROR = 3,
    CIC_OUTPUT_LSC = 4,
    CIC_OUTPUT_LTM = 5,
    CIC_OUTPUT_FES = 6,
    CIC_OUTPUT_PDAF_FPCAFE = 7,
    CIC_OUTPUT_VISIONRES = 8,
    CIC_OUTPUT_LC = 9,
    CIC_OUTPUT_DHP = 10,
    CIC_OUTPUT_AFE = 12,
    CIC_OUTPUT_TOT = 13
};

enum eCICPool : std::size_t {
    CIC_POOL_RAW = 0,   ///< lent by the host
    CIC_POOL_RAW_1 = 1, ///< the firmware's own, for when the host's has run dry
    CIC_POOL_RAW_SIFR = 3,
    CIC_POOL_METADATA = 4,
    CIC_POOL_HOST_METADATA = 5,
    CIC_POOL_STAT0 = 6,
    CIC_POOL_STAT1 = 7,
    CIC_POOL_NON_IMAGE = 8,
    CIC_POOL_HOST_METADATA_FULL_RES = 10,
    CIC_POOL_TOT = 12
};

/// The buffers of a frame on CIC_OUTPUT_0; any but the metadata may be null. The messages to the
/// statistics and the lens controller have the first seven places.
enum eCICFrameBuffer : std::size_t {
    CIC_BUFFER_RAW = 0,
    CIC_BUFFER_METADATA = 1,
    CIC_BUFFER_HOST_METADATA = 2,
    CIC_BUFFER_LTM = 3,
    CIC_BUFFER_LSC = 4,
    CIC_BUFFER_RAW_REF = 5, ///< the raw frame once more
    CIC_BUFFER_STAT0 = 6,
    CIC_BUFFER_STAT1 = 7, ///< or the thumbnail for highlight recovery
    /// Or the split phase-detection data. A still has its reference frame's tone tables there.
    CIC_BUFFER_SIFR = 8,
    CIC_BUFFER_STAT_LSC = 9,
    CIC_BUFFER_TOT = 10
};
