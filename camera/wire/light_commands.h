#pragma once
// The records of the commands for a camera's torch, flash, status LED and projector.

#include "camera/records/capture/info.h"
#include "camera/wire/command_header.h"

#pragma pack(push, 4)

struct sCIspCmdChLEDIndicator {
    static constexpr std::size_t least = 15;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t current = 0, control = 0, on = 0;
};

struct sCIspLEDCurrents {
    std::uint16_t cool = 0, warm = 0;
};

struct sCIspCmdChStatusLEDDebugSet {
    static constexpr std::size_t least = 18;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t setting = 0;
    std::uint16_t first = 0, second = 0;
};

/// Both tables may end behind their last row.
struct sCIspCmdChLEDColorConfigParamsSet {
    static constexpr std::size_t least = 18;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t cctMin = 0, cctMax = 0, count = 0;
    std::uint16_t rows[70][7] = {};
};
struct sCIspCmdChLEDLumaConfigParamsSet {
    static constexpr std::size_t least = 16;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t luminanceRatio = 0, count = 0;
    std::uint16_t rows[50][3] = {};
};

// --- the projector -------------------------------------------------------------------------------

// What a host has to know of the laser, which may shine into a face:
// - PROJECTOR_FORCE_OFF is for good. PROJECTOR_OFF ends a sequence and an identification, but the
//   next one lights it again, and so may the exposure control when it gets dark.
// - PROJECTOR_WDT_SET counts in seconds from the command on, and each CH_START switches the
//   watchdog off. Set it after the start.
// - PROJECTOR_ALLOW_ON refuses a projector whose safety chip doesn't answer. PROJECTOR_ON doesn't:
//   with the next CH_START such a laser shines. Who doesn't want that sends PROJECTOR_FORCE_OFF.

/// Hundredths of a degree Celsius.
struct sCIspProjectorTemperatures {
    std::int32_t values[7] = {};
};

struct sCIspCmdChPlatformInfoGet {
    enum Type : std::uint32_t { projector, power_supply };
    struct PowerSupply {
        std::uint32_t input;           ///< the host names it
        std::uint32_t temperatures[4]; ///< hundredths of a degree Celsius
        std::uint32_t voltages[4];     ///< ten-thousandths of a volt
        std::uint8_t status;
    };
    static constexpr std::size_t least = 16;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t type = projector;
    union {
        PowerSupply supply = {};
        sCIspProjectorTemperatures temperatures;
    };
};

/// A current of 0 or 0xFFFF leaves that level dark.
struct sCIspCmdChProjectorParamsSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t mode = 0;
    std::uint16_t low = 0, high = 0, flood = 0;
    std::uint32_t delay = 0, width = 0;
};

/// Each array has the levels low, high and flood, and two more.
struct sCIspCmdChProjectorLUTEntryParamSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t reserved = 0;
    std::uint16_t mode = 0;
    std::uint32_t reserved2 = 0;
    std::uint32_t current[5] = {}, delay[5] = {}, pulseWidth[5] = {};
};
static_assert(offsetof(sCIspCmdChProjectorLUTEntryParamSet, pulseWidth) == 12 + 0x34);

struct sCIspCmdChProjectorLUTEntryAttrSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t reserved = 0;
    std::uint16_t repeat = 0, entry = 0;
    std::uint32_t attribute = 0;
};

template <std::size_t steps>
struct sCIspCmdChProjectorPatternSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t pattern[steps] = {};
};
template <std::size_t steps>
struct sCIspCmdChProjectorSequenceSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t order[steps] = {}, pattern[steps] = {};
};

struct sCIspProjectorSpec {
    std::uint16_t format = 0, hwVersion = 0;
    std::uint32_t maxCurrent[5] = {}, calCurrent[5] = {}, pulseWidth[5] = {};
    std::uint16_t moduleBuild = 0, compatClass = 0;
};
static_assert(offsetof(sCIspProjectorSpec, compatClass) == 0x42);

struct sCIspCmdChProjectorRequest {
    static constexpr std::size_t least = 20;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t request = 0, parameter = 0;
    std::uint32_t first = 0, second = 0, more[12] = {}; ///< the answer
};

struct sCIspProjectorUsage {
    std::uint16_t format = 0;
    sProjectorUsage usage = {};
};

#pragma pack(pop)
