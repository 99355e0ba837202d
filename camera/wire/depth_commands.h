#pragma once
// The records of the commands for the depth filter.

#include "camera/records/depth/PCEDepthConfig.h"
#include "camera/records/depth/calibration.h"
#include "camera/wire/command_header.h"

#pragma pack(push, 4)

struct sCIspCmdChPDECalDataGet {
    static constexpr std::size_t least = sizeof(sCIspControllerCmdHdrCh);
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t valid = 0; ///< 0: there is no calibration, and nothing else is answered
    std::uint8_t reserved0 = 0;
    std::int16_t defaultShiftX = 0, defaultShiftY = 0;
    std::uint16_t reserved1 = 0;
    std::byte calibration[sizeof(sCIspCmdChTarsaCalibration)] = {};
    sShiftParams shift = {};
    PCEDepthConfig config = {};
};
static_assert(sizeof(sCIspCmdChPDECalDataGet) == 13556);

struct sCIspCmdChPDECalDataSet {
    sCIspControllerCmdHdrCh header = {};
    std::byte calibration[sizeof(sCIspCmdChTarsaCalibration)] = {};
};
static_assert(sizeof(sCIspCmdChPDECalDataSet) == 13140);

struct sCIspCmdChPDEOutputConfig {
    static constexpr std::size_t least = 24;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t output = 0; ///< which of the depth filter's outputs has buffers of this size
    std::uint16_t width = 0, height = 0;
    std::uint16_t stride = 0; ///< a multiple of 64, but for the list of points
    std::uint32_t options = 0;
};

#pragma pack(pop)
