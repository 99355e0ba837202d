#pragma once

#include <cstdint>

#include "encoder/records/picture_management.h"

// In macroblocks; the last ones belong to it.
struct sKESTORect_blk {
    int32_t iX0, iY0, iX1, iY1, iWidth, iHeight;

    bool operator==(const sKESTORect_blk&) const = default;
};

// A frame's regions of interest that matter enough, as the motion sub-processor takes them.
struct ScaledRegions {
    static constexpr uint32_t kThreshold = 600; // of the priority, in hundredths of the host's

    PICMGMT_REGION sRect[MIREL_PICMGMT_PARAMS::kMaxRegions]; // in samples
    sKESTORect_blk blocks[MIREL_PICMGMT_PARAMS::kMaxRegions];
    uint32_t count;
};

// For a picture with no more regions than it has room for. One without a base is left out.
ScaledRegions scaleRegions(const MIREL_PICMGMT_PARAMS& picture, uint32_t width, uint32_t height);
