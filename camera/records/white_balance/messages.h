#pragma once
// What others tell the white-balance filter.

#include <cstdint>

struct sBTRGB16 {
    std::uint16_t red, green, blue;
};
static_assert(sizeof(sBTRGB16) == 6);

struct sCAWBManualCCT {
    std::uint32_t cct; ///< K
    std::uint32_t tag;
};
static_assert(sizeof(sCAWBManualCCT) == 8);

struct sCAWBManualWBGain {
    std::uint32_t red, green, blue;
    std::uint32_t tag;
};
static_assert(sizeof(sCAWBManualWBGain) == 16);

struct sCAWBManual2ndGain {
    std::uint32_t enable;
    std::uint32_t red, green, blue;
};
static_assert(sizeof(sCAWBManual2ndGain) == 16);

/// Red's and blue's gains towards green.
struct sCAWBManualColorCalGain {
    std::uint32_t rg, bg;
};
static_assert(sizeof(sCAWBManualColorCalGain) == 8);

/// A module's ratios of red and blue to green, under a warm and a cold light; 14 fraction bits.
struct sCIspColorCalRatios {
    std::uint16_t lowCCTrg = 0, lowCCTbg = 0, hiCCTrg = 0, hiCCTbg = 0;
};

struct sAWBBracketingParams {
    std::uint32_t count; ///< of frames
    std::uint32_t values[8];
};
static_assert(sizeof(sAWBBracketingParams) == 36);
