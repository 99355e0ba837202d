#pragma once
// The records of the commands that take a burst of frames with different exposures. Those with
// `afWindows` place the focus first; those with `history` can have the frames made into stills.
// Apart from the plain and the dual one, their layouts are our choice.

#include "camera/records/exposure/plans.h"
#include "camera/records/geometry.h"
#include "camera/wire/channel_commands.h"

#pragma pack(push, 4)

template <typename T>
using PerBracketFrame = T[AE_BRACKETING_CAPTURE_MAX];

struct sCIspAFBracketCaptureRect {
    std::uint32_t index = 0;
    sCIspRectNormalized rect = {};
};
inline constexpr std::size_t AF_STATS_WINDOW_TOT = 16;

/// What a frame of the infrared camera is lit with; 1 to 4 are the projector's patterns.
inline constexpr std::uint32_t CISP_STROBE_PATTERN_FLOOD = 0x1000;

struct sCIspCmdChAEBracketingModeSet {
    sCIspControllerCmdHdrCh header = {};
    std::int16_t mode = -1; ///< eAEBracketingMode
    std::uint32_t galdrinMode = 0;
};

struct sCIspCmdChAEBracketingFocusDeltaSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t count = 0;
    PerBracketFrame<std::int16_t> first = {}, second = {};
};
static_assert(sizeof(sCIspCmdChAEBracketingFocusDeltaSet) == 64);

struct sCIspCmdChAEBracketingParamsSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t count = 0;
    PerBracketFrame<std::int16_t> values = {}; ///< EV steps, or eAEBracketFrameType
    std::uint16_t afWindowCnt = 0;
    sCIspAFBracketCaptureRect afWindows[AF_STATS_WINDOW_TOT] = {};
    std::uint32_t maxIntegrationTime = 0; ///< ms
    std::int16_t maxGain = 0;
    std::uint16_t gainBase = 0;
    std::uint8_t historyEnable = 0;
    sCIspCmdChTimeMachineCaptureNow history = {};
};
static_assert(sizeof(sCIspCmdChAEBracketingParamsSet) == 292);

struct sCIspCmdChAEBracketingDualParamsSet : sCIspCmdChAEBracketingParamsSet {
    PerBracketFrame<std::int16_t> partnerValues = {}; ///< strobe patterns for the infrared camera
};
static_assert(sizeof(sCIspCmdChAEBracketingDualParamsSet) == 316);

struct sCIspCmdChAEBracketingManualSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t count = 0;
    PerBracketFrame<std::uint32_t> times = {}; ///< µs
    PerBracketFrame<std::uint16_t> gains = {};
    std::uint16_t afWindowCnt = 0;
    sCIspAFBracketCaptureRect afWindows[AF_STATS_WINDOW_TOT] = {};
    std::uint8_t historyEnable = 0;
    sCIspCmdChTimeMachineCaptureNow history = {};
};
static_assert(sizeof(sCIspCmdChAEBracketingManualSet) == 336);

struct sCIspCmdChAEBracketingDualManualSet : sCIspCmdChAEBracketingManualSet {
    PerBracketFrame<std::uint32_t> partnerTimes = {};
    PerBracketFrame<std::uint16_t> partnerGains = {};
};
static_assert(sizeof(sCIspCmdChAEBracketingDualManualSet) == 408);

struct sCIspCmdChUnifiedBracketingParamsSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t count = 0;
    PerBracketFrame<sAEUnifiedFrame> frames = {};
    std::uint16_t afWindowCnt = 0;
    sCIspAFBracketCaptureRect afWindows[AF_STATS_WINDOW_TOT] = {};
    std::int16_t focusWait = 0; ///< ms; 0: the burst doesn't wait for the focus
    std::uint8_t historyEnable = 0;
    sCIspCmdChTimeMachineCaptureNow history = {};
};
static_assert(sizeof(sCIspCmdChUnifiedBracketingParamsSet) == 356);

struct sCIspCmdChDualUnifiedBracketingParamsSet : sCIspCmdChUnifiedBracketingParamsSet {
    PerBracketFrame<sAEUnifiedFrame> partnerFrames = {};
    PerBracketFrame<std::uint16_t> partnerPatterns = {}; ///< if that is the infrared camera
};

/// `frames` don't count.
struct sCIspCmdChMultiUnifiedBracketingParamsSet : sCIspCmdChUnifiedBracketingParamsSet {
    std::uint16_t channelCount = 0;
    sCIspCmdChChannelBracketingParams channels[CISP_AE_BRACKETING_CHANNEL_COUNT_MAX] = {};
};

// --- the infrared camera -------------------------------------------------------------------------

struct sCIspCmdChAEProjectorRepeatSequenceSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t count = 0;
    PerBracketFrame<std::uint16_t> patterns = {};
};

struct sCIspCmdChKVZProjectorBracketingManualSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t count = 0;
    PerBracketFrame<std::uint32_t> times = {};
    PerBracketFrame<std::uint16_t> gains = {};
    PerBracketFrame<std::uint32_t> patterns = {}, probes = {};
};
static_assert(sizeof(sCIspCmdChKVZProjectorBracketingManualSet) == 184);

struct sCIspCmdChKVZDoubletBracketingSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t pairCount = 0; ///< 0: five
    std::uint16_t random = 0;    ///< the order of the frames in a pair
    std::uint16_t powerProfile = 0, probeProfile = 0;
    struct {
        std::uint32_t order = 0, probePattern = 0;
    } pairs[AE_BRACKETING_CAPTURE_MAX / 2] = {};
};
static_assert(sizeof(sCIspCmdChKVZDoubletBracketingSet) == 68);

struct sCIspCmdChKVZSecretValidation {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t useDoublet = 0, profile = 0;
    std::uint32_t probePattern = 0;
};
static_assert(sizeof(sCIspCmdChKVZSecretValidation) == 20);

#pragma pack(pop)
