#pragma once
// What the auto-exposure filter posts to the capture filter: the exposure that a frame is to get,
// and for a bracket those of up to twelve.

#include "camera/records/exposure/plans.h"
#include "camera/records/frame/exposure.h"

/// Bits of sAEMetaData::updateFlags.
enum eAERequest : std::uint16_t {
    AE_REQUEST_FLASH = 0x1, ///< flashRecord counts
    AE_REQUEST_EXPOSURE = 0x2,
    AE_REQUEST_ANALOG_GAIN = 0x4,
    AE_REQUEST_ISP_GAIN = 0x8,
    AE_REQUEST_FRAME_LENGTH = 0x10,
    AE_REQUEST_SENSOR_GAIN = 0x20,
    AE_REQUEST_BINNING_GAIN = 0x40,
    AE_REQUEST_SENSOR_GAIN_REWRITE = 0x80, ///< even if it is the same
    AE_REQUEST_FOCUS = 0x100,
    AE_REQUEST_PROJECTOR = 0x200,
    AE_REQUEST_INFRARED = 0x400,
    AE_REQUEST_FRAME_FITS = 0x800,     ///< the frame is made for its exposure
    AE_REQUEST_BRACKET_EARLY = 0x1000, ///< the frame before is told of the bracket, too
    AE_REQUEST_BRACKET_DROP = 0x2000,
    AE_REQUEST_METADATA_ONLY = 0x4000,
    AE_REQUEST_INTERMEDIATE_GAIN = 0x8000,
};

/// Values of sAEMetaData::aeMode.
enum eAEUpdateKind : std::uint32_t {
    AE_UPDATE_REGULAR = 0,
    AE_UPDATE_IR_REPEAT = 1,   ///< sets the repeating infrared sequence up
    AE_UPDATE_IR_EXPOSURE = 2, ///< changes its exposure
    AE_UPDATE_IR_REGULAR = 3,  ///< regular, but the exposure isn't written
    AE_UPDATE_IR_BRACKET = 4,
    AE_UPDATE_IR_FRAME_LENGTH = 5,
    AE_UPDATE_IR_CANCEL = 6,
    AE_UPDATE_SEQUENCE = 256,
    AE_UPDATE_SYNCHRONISED = 257,
    AE_UPDATE_MANUAL = 258, ///< what rounding takes from the exposure isn't made up in gain
};

/// One frame's exposure.
struct EITUpdateParams {
    std::uint16_t request; ///< eAERequest
    std::uint16_t status;
    std::uint32_t vFrameSize;
    std::uint32_t exposure; ///< pixel clocks
    std::uint16_t analogGain, digitalGain;
    std::uint64_t currentEIT, previousEIT, currentEITCopy;
    std::uint8_t bracketMode, bracketTag, bracketIndex, firstBracket, lastBracket;
    std::uint8_t bracketAux[3];
    std::uint32_t bracketRatio, nextBracketRatio;
    std::int16_t bracketEV;
    std::int16_t focusDelta; ///< from the lens's position before the bracket
    std::uint8_t focusMove, frameTag, modeSwitchFrame, splitPDOn;
    std::uint32_t sifrShutter;
    float sifrWeight;
    std::uint16_t sifrAG, sifrDG;
    std::uint32_t RDOffset;
    std::uint32_t sifrOn; ///< the skip ratio
    std::uint8_t sifrTurningOff, pendingFlag;
    float gainLimit;
    std::uint32_t frameUserData[2];
};
static_assert(sizeof(EITUpdateParams) <= 112);

inline constexpr std::size_t AE_SLAVE_MAX = 2;

struct sAEMetaDataExt : sAEMetaData {
    using Frames = EITUpdateParams[AE_BRACKETING_CAPTURE_MAX];

    std::uint8_t bracketFrameCount;
    std::uint8_t focusMoveCount;
    /// The cameras that are to follow this result.
    std::uint8_t slaveCount, slaveChannels[AE_SLAVE_MAX];
    union {
        struct {
            Frames masterFrames, slaveFrames;
        } pair;
        /// With AE_BRACKET_MODE_MULTI_CHANNEL.
        struct {
            std::int32_t channelCount;
            struct {
                std::uint32_t channelMode; ///< the camera's channel
                Frames frames;
            } channels[CISP_AE_BRACKETING_CHANNEL_COUNT_MAX];
        } multi;
    };
    union {
        /// With AE_REQUEST_INFRARED.
        struct {
            std::uint32_t pattern, subMode, probeMode; ///< the pattern is an eStrobeType
            std::int32_t index;
            std::uint32_t irExposure;
            std::uint32_t irStrobe[AE_BRACKETING_CAPTURE_MAX];
            std::uint32_t irStrobeAux[AE_BRACKETING_CAPTURE_MAX];
            std::uint32_t irStrobeAlt[AE_BRACKETING_CAPTURE_MAX];
            std::int32_t irIndex[AE_BRACKETING_CAPTURE_MAX];
        } ir;
        /// With AE_REQUEST_PROJECTOR: the result's own, then one for each frame of a bracket.
        ProjectorMode irFrameRecords[1 + AE_BRACKETING_CAPTURE_MAX];
    };
    std::uint32_t programme; ///< the latest of the host's that this light ends; 0: any
    std::uint8_t free[8004 - sizeof(sAEMetaData) - 8 - sizeof(multi) - sizeof(irFrameRecords)];
};
using sAEMetaDataIR = sAEMetaDataExt;
static_assert(sizeof(sAEMetaDataExt) == 8008 && std::is_trivial_v<sAEMetaDataExt>);
