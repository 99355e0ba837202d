#pragma once
// Records that the noise-processing driver takes. Switches are 0 or 1.

#include <cstddef>
#include <cstdint>

/// The block's stages in the pixels' order; those of the colour block follow them.
enum eCNoiClrProcComponent : std::uint32_t {
    NOI_PROC_CSC1 = 0,
    NOI_PROC_GAMMA1 = 1,
    NOI_PROC_CSC2 = 2,
    NOI_PROC_CTF = 3,
    NOI_PROC_NF = 4,
    NOI_PROC_CSC3 = 5,
    NOI_PROC_GAMMA2 = 6,
    NOI_PROC_CSC4 = 7,
};
enum eNoiProcMLUTMode : std::uint32_t { NOI_PROC_MLUT_MODE_DEFAULT = 0 };

struct sNOIProcIOConfig {
    std::uint16_t width, height;
};

struct sNFConfiguration {
    std::uint8_t unused0, chromaEnable, unused2[2], chromaMixEnable;
    std::uint32_t mode0;
    std::uint8_t mode1, mode2;
    std::uint32_t clipMin[3];
    std::uint16_t clipMax[3];
    std::uint16_t centreWeight;
};
static_assert(offsetof(sNFConfiguration, clipMin) == 16 && sizeof(sNFConfiguration) == 36);

struct sCNFConfiguration {
    std::uint8_t enable[3];
    std::uint32_t mode[2];
    std::uint32_t option4, option3; ///< by their bits
    std::uint8_t option1;
    std::uint32_t option0;
    std::uint8_t window[4];
    std::uint8_t minCount, minCount2;
    std::uint32_t clipMin[2];
    std::uint16_t clipMax[2];
    std::uint32_t horizontalOptions[4];
    std::uint8_t horizontalMode;
    std::uint8_t windowSizes[2][2], windowModes[2][2]; ///< the second horizontal window first
    std::uint8_t horizontalCounts[2];
    std::uint16_t horizontalLimit;
    std::uint8_t verticalWeights[3];
};
static_assert(offsetof(sCNFConfiguration, minCount) == 32);
static_assert(offsetof(sCNFConfiguration, verticalWeights) == 78);
