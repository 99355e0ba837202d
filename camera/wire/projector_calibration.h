#pragma once
// The procedure with which the host mends a projector's calibration. It gets a frame's matches, the
// calibration that it may change, and this record, of which the last part is its answer.

#include "camera/records/depth/PCEDepthConfig.h"

#include <cstddef>
#include <cstdint>

#pragma pack(push, 4)

struct sGMCResults {
    std::byte unused0[40] = {};
    double code = 0; ///< what the host makes of it; a frame's record passes it on, as the report
    std::byte unused1[200] = {};
    std::byte report[24] = {};
    std::byte unused2[56] = {};
    double scoreBefore = 0; ///< how far matches are off, in millimetres on the sensor
    std::byte unused3[24] = {};
    double scoreAfter = 0;
    double unused4 = 0;
    double status = 0; ///< 0: the calibration is better now
    std::byte unused5[208] = {};
};
static_assert(sizeof(sGMCResults) == 592 && offsetof(sGMCResults, report) == 248);
static_assert(offsetof(sGMCResults, scoreBefore) == 328);
static_assert(offsetof(sGMCResults, scoreAfter) == 360 && offsetof(sGMCResults, status) == 376);

struct sGMCParams {
    static constexpr std::uint32_t procedure = 13, current_version = 4;
    enum Kind : std::uint32_t { IR_PROJECTOR, RGB_IR };
    /// The call's buffers. The maps are there when there are few points.
    enum Buffer : std::uint32_t { POINTS, CALIBRATION, PARAMS, DX, DY, SCORES, BUFFERS };

    // Why there is no better calibration, besides the host's own reasons.
    static constexpr double call_failed = -100, no_call = -102;

    std::uint32_t version = current_version;
    std::uint32_t subMode = 0; ///< the projector's pattern
    PCEDepthConfig config;
    std::uint8_t hasFace = 0;
    std::uint8_t unused[3] = {};
    std::uint32_t face[4] = {}; ///< x, y, width, height
    std::uint32_t kind = IR_PROJECTOR;
    std::uint32_t scanStep = 0;
    sShiftParams shift;
    sGMCResults results;
};
static_assert(sizeof(sGMCParams) == 1036 && offsetof(sGMCParams, hasFace) == 388);
static_assert(offsetof(sGMCParams, shift) == 416 && offsetof(sGMCParams, results) == 444);

#pragma pack(pop)
