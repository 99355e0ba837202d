#pragma once

#include "encoder/records/picture_management.h"

#include <cstdint>

/// In macroblocks; the last ones belong to it.
struct sKESTORect_blk {
    std::int32_t iX0, iY0, iX1, iY1, iWidth, iHeight;

    bool operator==(const sKESTORect_blk&) const = default;
};

/// A frame's regions of interest that matter enough, as the motion sub-processor takes them.
struct ScaledRegions {
    static constexpr std::uint32_t kThreshold =
        600; ///< of the priority, in hundredths of the host's

    PICMGMT_REGION sRect[MIREL_PICMGMT_PARAMS::kMaxRegions]; ///< in samples
    sKESTORect_blk blocks[MIREL_PICMGMT_PARAMS::kMaxRegions];
    std::uint32_t count;
};

/// For a picture with no more regions than it has room for. One without a base is left out.
ScaledRegions scaleRegions(const MIREL_PICMGMT_PARAMS& picture, std::uint32_t width,
                           std::uint32_t height);
