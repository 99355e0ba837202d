#pragma once
// The records of the commands for autofocus.

#include "camera/records/capture/messages.h"
#include "camera/records/focus/messages.h"
#include "camera/records/geometry.h"
#include "camera/records/host/sections_focus.h"
#include "camera/wire/payloads.h"

#include <array>

struct sCIspCmdChAFSearchPos {
    static constexpr std::size_t least = 16; ///< the command may end behind the last position
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t count = 0;
    std::uint8_t positions[AF_MAX_NUM_SEARCH_POSITIONS] = {};
};
/// The positions follow the count if the host leaves room for them.
struct sCIspCmdChAFSearchPosGet : sCIspCmdChAFSearchPos {
    static constexpr std::size_t least = 12;
};

/// One of the sixteen windows, in thousandths of the frame. The layout is our choice.
struct sCIspCmdVemraChAFWindowParamSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t winID = 0;
    sCIspRectNormalized window = {};
};
/// The answer is in thousandths of what the preview shows.
struct sCIspCmdVemraChAFWindowParamGet : sCIspCmdVemraChAFWindowParamSet {
    static constexpr std::size_t least = 16;
};
static_assert(sizeof(sCIspCmdVemraChAFWindowParamGet) == 24);

using sCIspAFWindowWeights = std::array<std::uint8_t, CAF_WINDOWS>;

/// Data that the host leaves out count as zeros.
struct sCIspCmdVemraChAFFocusPixelsControl {
    static constexpr std::size_t least = 16;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t operation = 0;
    std::array<std::uint8_t, 36> data = {};
};

struct sCIspCmdVemraChAFScanHistoryGet {
    static constexpr std::size_t least = 12;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t count = 0;
    std::uint16_t positions[AF_MAX_NUM_SEARCH_POSITIONS] = {};
    sCIspAFScoreHistory history = {};
};
static_assert(offsetof(sCIspCmdVemraChAFScanHistoryGet, history) == 12 + 516);

using sCIspCmdVemraChAFWindowWeightSet = camera::wire::Value<sCIspAFWindowWeights>;
using sCIspCmdVemraChAFMatrixModeConfigSet = camera::wire::Value<sAFMatrixModeConfig>;
using sCIspCmdVemraChAFMatrixModeConfigGet = camera::wire::Answer<sAFMatrixModeConfig>;
using sCIspCmdVemraChAFMatrixModeDebugGet = camera::wire::Answer<sAFMatrixModeDebug>;
/// On or off, and an eAFContinuousMode.
using sCIspCmdVemraChAFContinuousFocusEnable = camera::wire::Pair<std::uint8_t>;
using sCIspCmdVemraChAFFocusNow = camera::wire::Value<sAFFocusNow>;
static_assert(sizeof(sCIspCmdVemraChAFFocusNow) == 44);
