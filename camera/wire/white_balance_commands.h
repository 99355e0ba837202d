#pragma once
// The records of the commands for white balance, and for the statistics that it shares with
// exposure and focus.

#include "camera/records/geometry.h"
#include "camera/records/statistics/config.h"
#include "camera/records/white_balance/tables.h"
#include "camera/wire/payloads.h"

#pragma pack(push, 4)

namespace camera::wire {

/// Up to `most` entries. The command may end behind the last.
template <typename Entry, std::size_t most, typename Count = u32>
struct Table {
    static constexpr std::size_t least = payload_start + sizeof(Count);
    sCIspControllerCmdHdrCh header = {};
    Count count = 0;
    alignas(4) Entry entries[most] = {};
};

template <std::size_t count>
using Bytes = Value<std::array<u8, count>>;
template <std::size_t count>
using SignedWords = Value<std::array<s16, count>>;
template <std::size_t count>
using Words = Value<std::array<u16, count>>;
template <std::size_t count>
using Numbers = Answer<std::array<u32, count>>;

} // namespace camera::wire

using sCIspCmdChAWBCCTGet = camera::wire::Answer<std::uint32_t>;
using sCIspCmdChAWBManualCCTRangeGet = camera::wire::Numbers<2>;
using sCIspCmdChAWB2ndGainGet = camera::wire::Numbers<3>;
using sCIspCmdChAWBBracketingParamsSet = camera::wire::Table<std::uint32_t, 8>;
static_assert(sizeof(sCIspCmdChAWBCCTGet) == 16 && sizeof(sCIspCmdChAWBManualCCTRangeGet) == 20 &&
              sizeof(sCIspCmdChAWB2ndGainGet) == 24);

using sCIspCmdVemraChAWBHistogramWeightSet =
    camera::wire::Table<sCIspCmdVemraChAWBHistogramWeightEntry, MAX_WEIGHT_MASK_LUXNODES,
                        std::uint8_t>;
using sCIspCmdVemraChAWBProjectionPointSet =
    camera::wire::Table<sCIspCmdVemraChAWBProjectionPointEntry, MAX_PROJECTION_POINTS>;
using sCIspCmdVemraChAWBHistogramXToCCTLutSet =
    camera::wire::Table<sCIspCmdVemraChAWBHistogramXToCCTLutEntry,
                        MAX_HISTOGRAM_X_TO_CCT_LUT_ENTRIES>;
using sCIspCmdVemraChAWBPostTintParamSet =
    camera::wire::Table<sCIspCmdVemraChAWBPostTintParamEntry, MAX_WEIGHT_MASK_LUXNODES>;
/// All entries are needed, whatever the count says.
using sCIspCmdVemraChAWBSkinToWhiteLUTSet =
    camera::wire::Table<sCIspCmdVemraChAWBSkinToWhiteLUTEntry, CISP_AWB_SKIN_TO_WHITE_ENTRIES>;
static_assert(offsetof(sCIspCmdVemraChAWBHistogramWeightSet, entries) == 16);

struct sCIspCmdVemraChAWBWindowParamSet {
    sCIspControllerCmdHdrCh header = {};
    std::int32_t winID = 0;          ///< 0 to 3; a tap looks at the first
    sCIspRectNormalized window = {}; ///< of what the preview shows
};
struct sCIspCmdVemraChAWBWindowParamGet {
    static constexpr std::size_t least = camera::wire::payload_start + sizeof(std::int32_t);
    sCIspControllerCmdHdrCh header = {};
    std::int32_t winID = 0;
    sCIspRectNormalized window = {};
};
static_assert(sizeof(sCIspCmdVemraChAWBWindowParamGet) == 24);

// --- statistics. The order of these fields is our choice. ----------------------------------------

/// What one frame's record holds.
struct sCIspFEStatConfig {
    std::uint32_t size, alignment;
    std::uint16_t tilesAcross, tilesDown;
};

struct sCIspTileRegion {
    std::uint16_t across, down; ///< 1 to 16
    sCIspRectNormalized area;   ///< of what the preview shows
};

struct sStatPixelOutputInfo {
    std::uint16_t horizontalRatio, verticalRatio; ///< so many of the sensor's pixels make one
    std::uint16_t bytesPerPixel, width, height;
};
struct sCIspCmdVemraChStatPixelOutputInfoGet {
    static constexpr std::size_t least = camera::wire::payload_start + sizeof(std::uint32_t);
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t source = 0; ///< 1 to 9
    sStatPixelOutputInfo info = {};
};

struct sCIspCmdVemraChAFFilterCoeffSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t colorSpace = 0; ///< 1: the luma of the raw pixels; else that of the picture
    std::uint16_t filter = 0;     ///< 0 or 1
    std::int16_t taps[9] = {};    ///< 14 fraction bits
};
struct sCIspCmdVemraChAFFilterCoeffGet {
    static constexpr std::size_t least = offsetof(sCIspCmdVemraChAFFilterCoeffSet, taps);
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t colorSpace = 0;
    std::uint16_t filter = 0;
    std::int16_t taps[9] = {};
};

struct sCIspAFHorzFiltSumMode {
    std::uint16_t windows; ///< a bit for each
    std::uint8_t mode[4];  ///< by colour
};

#pragma pack(pop)
