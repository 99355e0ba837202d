#pragma once
// The records of the commands for exposure. Gains and frame rates have 8 fraction bits; times are
// in µs.

#include "camera/records/exposure/settings.h"
#include "camera/records/geometry.h"
#include "camera/wire/payloads.h"

#pragma pack(push, 4)

struct sCIspCmdChAEBiasExposureSet {
    static constexpr std::size_t least = 14;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t bias = 256;
    std::uint32_t ramp = 0; ///< comes back in the metadata of the frames that have the bias
};

/// The start of an sAEControlParam.
struct sCIspAEParams {
    std::uint32_t speed, stability, clipCount, maxIntegrationMs, lineLength, frameLength;
};

struct sCIspAEStability {
    std::uint8_t stable, under, over;
};

struct sCIspAEPreflashRuns {
    std::uint8_t least1, most1, least2, most2;
};

struct sCIspCmdChAEIntegrationGainSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t time = 0;
    std::uint16_t analogGain = 256, ispGain = 256, digitalGain = 256;
    std::uint32_t tag = 0;
    std::uint32_t frameRate = 0; ///< 0: as fast as the exposure allows
};
static_assert(offsetof(sCIspCmdChAEIntegrationGainSet, frameRate) == 12 + 0x10);

/// The layout is our choice.
struct sCIspCmdChAEIntegrationGainProjectorSet : sCIspCmdChAEIntegrationGainSet {
    std::uint32_t projectorMode[18] = {}; ///< a ProjectorMode
};

struct sCIspCmdChAEIntegrationTable {
    static constexpr std::size_t least = 16;
    static constexpr std::uint32_t types = 9;
    static constexpr std::uint8_t withEntries = 1; ///< the other formats name a built-in table

    sCIspControllerCmdHdrCh header = {};
    std::uint32_t type = 0;
    std::uint16_t count = 0;
    std::uint8_t format = 0;
    struct Entry {
        std::uint64_t nanoseconds = 0;
        std::uint32_t gain = 0;
    } entries[EXP_GAIN_LUT_MAX_COUNT] = {};
};
static_assert(sizeof(sCIspCmdChAEIntegrationTable) == 212);

struct sCIspCmdChAEStrobeParamSet {
    static constexpr std::size_t least = 44;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t autofocus = 0, delay = 0;
    std::uint32_t manual = 0; ///< not 0: the next three are the main flash's exposure
    std::uint32_t time = 0;
    std::uint16_t analogGain = 256, digitalGain = 256;
    std::uint16_t mainFlashLevel = 0; ///< 0: automatic
    std::uint32_t galdrinMode = 0;
    std::uint32_t maxLoad = 0, skipCount = 0;
    std::uint32_t auxFrameType = 0;
};
static_assert(sizeof(sCIspCmdChAEStrobeParamSet) == 48);

// --- metering ------------------------------------------------------------------------------------

struct sCIspCmdVemraChAEWindowParam {
    static constexpr std::size_t least = 16;
    sCIspControllerCmdHdrCh header = {};
    std::int32_t winID = 0;
    sCIspRectNormalized window = {};
};
static_assert(sizeof(sCIspCmdVemraChAEWindowParam) == 24);
inline constexpr std::int32_t CISP_VEMRA_AE_WIN_0 = 0, CISP_VEMRA_AE_WIN_3 = 3;

struct sCIspCmdVemraChTileWeightsSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t unused = 0, countX = 16, countY = 16;
    std::uint8_t weights[512] = {};
};
static_assert(sizeof(sCIspCmdVemraChTileWeightsSet) == 536);

/// Red's, green's and blue's, in any unit.
struct sCIspAELumaWeights {
    std::uint16_t red, green, blue;
};

#pragma pack(pop)
