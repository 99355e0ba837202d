#pragma once
// The records of the commands for a channel's tone curve and local tone mapping.

#include "camera/wire/command_header.h"

#include <array>

struct sCIspCmdVemraChToneCurveParamSet {
    static constexpr std::size_t least = 22;
    sCIspControllerCmdHdrCh header = {};
    /// Black level, weight of white, linearity of white, largest adjustment, linearity of black.
    std::array<std::int16_t, 5> params = {};
};
struct sCIspCmdVemraChToneCurveParamGet : sCIspCmdVemraChToneCurveParamSet {
    static constexpr std::size_t least = 12;
};

/// The samples behind it are not used.
struct sCIspCmdChToneCurveCustomBracketingSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t reserved = 0, channelCount = 0, points = 0;
};
