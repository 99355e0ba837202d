#pragma once
// The records of the commands for a channel's outputs, its crops and its colour calibration.

#include "camera/records/white_balance/messages.h"
#include "camera/wire/command_header.h"

/// How an output's pixels lie in the host's buffer.
enum eCIspOutputFormat : std::uint32_t {
    CISP_OUTPUT_FORMAT_YUV420 = 0, ///< a plane of luma and one of both chromas
    CISP_OUTPUT_FORMAT_YUV422 = 1, ///< in one plane
    CISP_OUTPUT_FORMAT_YUV420_10 = 18,
    CISP_OUTPUT_FORMAT_YUV420_10_PACKED = 19,
    CISP_OUTPUT_FORMAT_YUV422_10 = 25,
    CISP_OUTPUT_FORMAT_YUV422_10_PACKED = 26,
    CISP_OUTPUT_FORMAT_YUV422_2PLANE = 27, ///< with the second and the third stride
    CISP_OUTPUT_FORMAT_Y_ONLY = 28,
};

enum eCIspVOutputColorRangeModes : std::uint32_t {
    CISP_COLOR_RANGE_FULL_601 = 0,
    CISP_COLOR_RANGE_VIDEO_601 = 1,
    CISP_COLOR_RANGE_VIDEO_709 = 2,
};

struct sCIspCmdChOutputConfigSet {
    static constexpr std::size_t least = 48; ///< an older record, without compression
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t width = 0, height = 0;
    std::uint32_t colorRangeMode = CISP_COLOR_RANGE_FULL_601;
    std::uint32_t format = CISP_OUTPUT_FORMAT_YUV420;
    std::uint32_t stride[3] = {}; ///< multiples of 64
    std::uint32_t paddingRows = 0;
    std::uint32_t bufferHeight = 0; ///< at least the picture's
    std::uint8_t compress = 0;
};
static_assert(offsetof(sCIspCmdChOutputConfigSet, compress) == 48);
static_assert(sizeof(sCIspCmdChOutputConfigSet) == 52);

/// Format and range have changed places against the record that sets them.
struct sCIspCmdChOutputConfigGet {
    static constexpr std::size_t least = 12;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t width = 0, height = 0;
    std::uint32_t format = 0, colorRangeMode = 0;
    std::uint32_t stride[3] = {};
    std::uint32_t paddingRows = 0, bufferHeight = 0;
};
static_assert(sizeof(sCIspCmdChOutputConfigGet) == 48);

struct sCIspCmdChCropGet {
    static constexpr std::size_t least = 12;
    sCIspControllerCmdHdrCh header = {};
    sCIspRect crop = {}, sensor = {};
};

struct sCIspCmdChCaptureOutputCrop {
    sCIspControllerCmdHdrCh header = {};
    sCIspRect crop = {};
};

struct sCIspCmdChPreviewStreamSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t stream = 0; ///< below 4
};

struct sCIspCmdChAuxSclPyrConfigSet {
    static constexpr std::size_t least = 15;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t enable = 0, withChroma = 0, numberOfLevels = 0;
};

// --- zoom; factors have 10 fraction bits ---------------------------------------------------------

struct sCIspZoomRange {
    std::uint16_t max = 0, min = 0;
};
struct sCIspZoomOfScalers {
    std::uint16_t factor[2] = {};
};

// --- colour calibration; ratios have 14 fraction bits --------------------------------------------

struct sCIspCmdChColorCalDataSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t gain[2] = {};
};

struct sCIspCmdChColorCalDataGet {
    static constexpr std::size_t least = 12;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t calibration = 0;
    std::uint16_t gain[2] = {};
};

struct sCIspCmdChColorCalIdealSet {
    sCIspControllerCmdHdrCh header = {};
    sCIspColorCalRatios ratios = {};
};

struct sCIspCmdChColorCalIdealGet {
    static constexpr std::size_t least = 12;
    sCIspControllerCmdHdrCh header = {};
    sCIspColorCalRatios ratios = {};
    std::uint8_t valid = 0;
};

using sCIspCmdChColorCalAbsGet = sCIspCmdChColorCalIdealGet;

struct sCIspCmdChColorCalAbsOverride {
    static constexpr std::size_t least = 21;
    sCIspControllerCmdHdrCh header = {};
    sCIspColorCalRatios ratios = {};
    std::uint8_t enable = 0;
};
