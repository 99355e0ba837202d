#pragma once
// What the infrared camera's detectors write into the host's block, as far as others read it.

#include "camera/records/host_metadata.h"

struct sCIspMetaDataSharedFD {
    static constexpr std::size_t section = 35;

    struct Face {
        static constexpr std::uint32_t chosenForKVZ = 1;

        std::uint32_t flags;
        float pose[3], distance;
        float x, y, width, height; ///< pixels
        float score;
        std::uint32_t unused;
    };
    std::uint32_t header;
    std::uint16_t numResults;
    Face fdInfo[16];
};
static_assert(offsetof(sCIspMetaDataSharedFD, fdInfo) == 8 && sizeof(sCIspMetaDataSharedFD) == 712);

struct sCIspMetaDataSharedAttention {
    static constexpr std::size_t section = 40;
    static constexpr std::uint32_t isUserEngaged = 1 << 17;

    std::uint32_t header;
};
