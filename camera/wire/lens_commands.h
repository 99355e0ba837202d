#pragma once
// The records of the commands for the focus actuator, its position sensor and the stabiliser.
// Positions, distances and offsets have 8 fraction bits.

#include "camera/records/lens/control.h"
#include "camera/wire/command_header.h"

struct sCIspFocusLimits {
    std::uint16_t lower = 0, upper = 0;
};
struct sCIspNativeFocusLimits {
    std::uint16_t lower = 0, upper = 0, bits = 0;
};

struct sCIspCmdChFocusPositionSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t position = 0;
    std::uint32_t motion = 0;
};

struct sCIspCmdChFocusEnable {
    static constexpr std::size_t least = 16;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t enable = 0, position = 0;
    std::uint32_t notSupported = 0; ///< the answer
};

struct sCIspCmdChFocusGravityZOverride {
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t enable = 0;
    std::int16_t gravity = 0;
};

struct sCIspOisABWCParams {
    std::uint32_t words[6] = {};
};

struct sCIspCmdChApsFocusOffsetOverwrite {
    static constexpr std::size_t least = 17;
    sCIspControllerCmdHdrCh header = {};
    std::int32_t offset = 0;
    std::uint8_t flag = 0;
};

struct sCIspCmdChApsRawOffset {
    sCIspControllerCmdHdrCh header = {};
    std::int16_t a = 0, b = 0, c = 0, d = 0, e = 0;
    std::int32_t f = 0, g = 0;
};
