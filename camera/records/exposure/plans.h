#pragma once
// Plans for several frames with different exposures. An EV step is a logarithm to base 2, with 8
// fraction bits.

#include "camera/records/devices/strobe.h"
#include "camera/records/exposure/messages.h"

inline constexpr std::size_t CISP_AE_BRACKETING_CHANNEL_COUNT_MAX = 3;

enum eAEBracketingMode : std::uint32_t {
    AE_BRACKET_MODE_AUTO = 0, ///< EV steps
    AE_BRACKET_MODE_HDR = 1,  ///< likewise
    AE_BRACKET_MODE_SIS = 2,  ///< equal short frames, for a stabilised still
    AE_BRACKET_MODE_OIS = 3,  ///< eAEBracketFrameType in place of steps
    // The same for two cameras.
    AE_BRACKET_MODE_DUAL_AUTO = 5,
    AE_BRACKET_MODE_DUAL_HDR = 6,
    AE_BRACKET_MODE_DUAL_SIS = 7,
    AE_BRACKET_MODE_DUAL_OIS = 8,
    AE_BRACKET_MODE_DUAL_MANUAL = 9,
    // The infrared camera's. A probe pair is a frame at its exposure and a short one.
    AE_BRACKET_MODE_IR_PLANNED = 10,
    AE_BRACKET_MODE_IR_PROBE_PAIRS = 11,
    AE_BRACKET_MODE_IR_SECRET_PROBE = 12,
    AE_BRACKET_MODE_IR_SHORT_FRAME = 13,
    AE_BRACKET_MODE_IR_PROJECTOR = 14,
    AE_BRACKET_MODE_UNIFIED = 15,
    AE_BRACKET_MODE_DUAL_UNIFIED = 16,
    AE_BRACKET_MODE_MULTI_CHANNEL = 17,
    AE_BRACKET_MODE_IR_DOUBLET = 18,
    AE_BRACKET_MODE_IR_LED_PROBE_PAIRS = 100, ///< a short frame leads the pairs
    AE_BRACKET_MODE_FLASH = 101,              ///< pre-flash, main flash and the way back
    AE_BRACKET_MODE_NONE = 255,
};

/// All frames are planned together, for one camera or for several.
constexpr bool is_unified_bracket(std::uint32_t mode) {
    return mode >= AE_BRACKET_MODE_UNIFIED && mode <= AE_BRACKET_MODE_MULTI_CHANNEL;
}
constexpr bool is_hdr_bracket(std::uint32_t mode) {
    return mode == AE_BRACKET_MODE_HDR || mode == AE_BRACKET_MODE_DUAL_HDR;
}

enum eAEBracketFrameType : std::int16_t {
    AE_BRACKET_FRAME_SHORT,
    AE_BRACKET_FRAME_STABILISED,
    AE_BRACKET_FRAME_LONG, ///< reaches the target beyond the preview's limits
};

/// Of each pair of arrays, the first is the primary camera's.
struct sAEBracketingParams {
    template <typename T>
    using PerFrame = T[AE_BRACKETING_CAPTURE_MAX];

    struct Plan {
        std::uint32_t mode;
        std::uint8_t hostFlag, manual;
        std::uint8_t withInfrared;        ///< the partner is the infrared camera
        std::uint32_t maxIntegrationTime; ///< ms; this and the gain: 0 leaves the limit
        std::int16_t maxGain;
        std::uint16_t gainBase;
        std::uint8_t count; ///< of frames
    } plan;
    struct Exposures {
        union {
            struct {
                PerFrame<std::int16_t> evSteps, evStepsPartner;
            };
            PerFrame<std::uint32_t> times; ///< µs, in manual and infrared plans
        };
        PerFrame<std::uint16_t> gains;
        PerFrame<std::uint32_t> exposuresPartner;
        PerFrame<std::uint16_t> gainsPartner;
        PerFrame<std::uint32_t> irFrameExtraUs; ///< by which a frame outlasts its exposure
    } exposures;
    struct Focus {
        PerFrame<std::int16_t> focusDelta, focusDeltaPartner;
    } focus;
    union Infrared {
        struct {
            PerFrame<std::uint32_t> irStrobe; ///< eStrobeType
            std::uint16_t probeMode;          ///< a pair's order: 1 at random, 2 as planned
            std::uint32_t strobeSelectA, strobeSelectB;
            PerFrame<std::uint16_t> irPairParam, irPairShortFirst;
        };
        PerFrame<ProjectorMode> irFrameRecords; ///< with AE_BRACKET_MODE_IR_PROJECTOR
    } infrared;
};
static_assert(sizeof(sAEBracketingParams::Plan) == 20);
static_assert(offsetof(sAEBracketingParams, focus) == 212);
static_assert(offsetof(sAEBracketingParams, infrared) == 260);

enum eAEUnifiedFrameType : std::uint8_t {
    AE_UNIFIED_FRAME_PREVIEW_TABLE,
    AE_UNIFIED_FRAME_STILL_TABLE,
    AE_UNIFIED_FRAME_EXPLICIT, ///< only in a plan for several channels
};

struct sAEUnifiedFrame {
    std::int16_t evStep;
    std::int16_t sifrStep; ///< from the frame's exposure to its short one
    std::uint8_t type;     ///< eAEUnifiedFrameType
    std::uint8_t frameTag;
    std::uint8_t sifrStepValid;
    std::uint8_t modeSwitchFrame; ///< 1: 15 ms longer; only in a plan for several channels
};

struct sAEUnifiedBracketingParams {
    std::uint32_t mode;
    std::uint8_t hostFlag;
    std::uint16_t count;
    sAEUnifiedFrame frames[AE_BRACKETING_CAPTURE_MAX];
    struct Partner : sAEUnifiedFrame {
        std::uint8_t infrared, strobe;
    } partnerFrames[AE_BRACKETING_CAPTURE_MAX];
};
static_assert(sizeof(sAEUnifiedBracketingParams) == 224);

/// One camera's part of a plan for several.
struct sCIspCmdChChannelBracketingParams {
    struct Frame : sAEUnifiedFrame {
        // With AE_UNIFIED_FRAME_EXPLICIT.
        float gain;
        std::uint32_t exposureUs;
        std::uint8_t flickerAligned;
        std::uint8_t strobe; ///< of the infrared camera
        std::uint32_t userData;
        float agLimit;
    };
    std::uint32_t channelMode; ///< the camera's channel
    Frame frames[AE_BRACKETING_CAPTURE_MAX];
};
static_assert(sizeof(sCIspCmdChChannelBracketingParams) == 340);

struct sAEMultiChUnifiedBracketingParams {
    std::uint32_t mode;
    std::uint16_t channelCount, count;
    sCIspCmdChChannelBracketingParams channels[CISP_AE_BRACKETING_CHANNEL_COUNT_MAX];
    std::uint8_t hostFlag;
};
static_assert(sizeof(sAEMultiChUnifiedBracketingParams) == 1032);

/// Strobes that the infrared camera repeats until it is told otherwise.
struct sAEProjectorRepeatSequenceParams {
    std::uint8_t repeatCount, reserved, repeatFlag;
    std::uint32_t repeatStrobe[AE_BRACKETING_CAPTURE_MAX];
};
