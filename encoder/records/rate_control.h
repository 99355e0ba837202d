#pragma once

#include "encoder/records/frame.h"

#include <cstddef>
#include <cstdint>

enum RateControlMode : std::uint8_t {
    MIREL_RC_OFF = 0, ///< one constant QP
    MIREL_RC_ON = 1,
    MIREL_RC_FIXQP = 2, ///< one QP for each frame type
};

/// What the host leaves in a word that it never set.
constexpr std::uint32_t NOT_GIVEN = 0xCDCDCDCD;

/// No entry of the decoded picture buffer.
constexpr std::uint32_t NO_REFERENCE = 0xBAAAAAAD;

/// What a session asks of rate control.
struct sCRCInitParams {
    std::uint32_t codec; ///< 0 H.264, 1 H.265
    std::uint32_t width;
    std::uint32_t height;
    std::uint8_t rcMode;         ///< RateControlMode
    std::uint32_t bitrate;       ///< bits per second
    std::uint32_t frameRate;     ///< 0: 30
    std::uint32_t baseFrameRate; ///< of the frames that may not be dropped, or NOT_GIVEN
    std::uint32_t idrPeriod;     ///< 1: intra frames only
    std::int32_t qpOffset;       ///< 6 for each bit of depth above 8, H.265 only
    std::uint32_t softMinQp;
    std::uint32_t softMaxQp;
    std::uint32_t softMinQpEnable;
    std::uint32_t softMaxQpEnable;
    std::uint32_t statMode;
    std::uint8_t tightRateMode;
    std::uint8_t unused1;
    std::uint8_t useFrameDrop;
    std::uint8_t useCAVLCBits; ///< count bits before the entropy coder's final stage has run
    std::uint8_t lowerInitialBitsRatio;
    std::uint8_t unused2;
    std::uint8_t allowFrameReordering;
    std::uint8_t hierarchicalB;
    std::uint32_t bFrames;
    std::uint32_t unused3;
    std::uint32_t refPatternCounts[3];
    std::uint32_t lowDelay;
    std::uint32_t initialQpI; ///< the three QPs of MIREL_RC_FIXQP
    std::uint32_t initialQpP;
    std::uint32_t initialQpB;
    std::uint32_t temporalLayerCount;
    std::uint32_t temporalLayerMode;
    std::uint32_t cqp; ///< the QP of MIREL_RC_OFF
    std::uint32_t lookaheadDepth;
    std::uint8_t staticAreasLowQp;
    std::uint32_t lookAheadPassRcIndex; ///< 1: look-ahead pass, 0: final pass
    std::uint8_t dataRateLimitMode;
    float limitSeconds[2]; ///< at most limitBits[i] in any limitSeconds[i]
    float limitBits[2];
};
static_assert(offsetof(sCRCInitParams, lookaheadDepth) == 112);
static_assert(sizeof(sCRCInitParams) == 144);

/// One frame as rate control sees it.
struct RCFrameInfo {
    std::uint32_t frameNumber;
    std::uint32_t frameType; ///< FrameType
    std::uint64_t pts;
    std::int32_t timescale;   ///< ticks per second, 0: the frame has no time stamp
    std::uint32_t keyRequest; ///< 0 none, KEY_REQUEST_IDR, any other value asks for an I frame
    std::uint8_t nonReferenceRequest;
    std::uint8_t notReferenceCandidate;
    std::uint32_t requestedBitrate; ///< 0: as before
    std::uint32_t passIndex;
    std::uint8_t hold;
    std::uint8_t followsIntraFrame;
    std::uint32_t intraCount; ///< intra-coded 8 x 8 blocks of the frame before
    std::uint32_t temporalId;
    std::uint32_t groupPosition; ///< answer of the frame-type decision
    std::uint8_t reset;
};

constexpr std::uint32_t KEY_REQUEST_IDR = 2;

/// What the host may change with every frame.
struct MIREL_PICMGMT_RC_UPDATE_DATA {
    std::uint32_t requestedBitrate;
    std::uint32_t limitBytes[2];
    std::uint32_t limitDuration[2]; ///< 1/10000 s
    std::uint32_t keyRequest;
    std::uint8_t nonReferenceRequest;
    std::uint8_t hold;
    std::uint8_t reset;
    std::uint8_t transitionToPOnly;
    std::uint32_t passSelector; ///< 1 look-ahead pass, 2 second reference set
};

/// What all that decide about a frame have to know of it. The pass is theirs to say.
inline RCFrameInfo describeFrame(const _sMIRELFrameInfo& frame,
                                 const MIREL_PICMGMT_RC_UPDATE_DATA& update) {
    RCFrameInfo info = {};
    info.frameNumber = frame.frameNumber;
    info.frameType = frame.frameType;
    info.pts = frame.timeStamp;
    info.timescale = static_cast<std::int32_t>(frame.timeScale);
    info.keyRequest = update.keyRequest;
    info.nonReferenceRequest = update.nonReferenceRequest;
    info.requestedBitrate = update.requestedBitrate;
    info.hold = update.hold;
    info.reset = update.reset;
    return info;
}

/// Where the bits of a frame were counted, and when.
enum StatisticsMode : std::uint32_t {
    STATISTICS_ESTIMATE_CAVLC = 0, ///< after the pipe: estimated now, corrected two frames later
    STATISTICS_FINAL_CAVLC = 1,    ///< after the entropy coder's final stage
    STATISTICS_ESTIMATE_CABAC = 2,
    STATISTICS_FINAL_CABAC = 3,
};

/// What one coded frame cost.
struct sCRCStatPerFrame {
    std::uint32_t bitsFromCAVLC;
    std::uint32_t bitsFromTranscode;
    std::uint32_t SATDIntraCodedLumaSum;
    std::uint32_t SATDInterCodedLumaSum;
    std::uint32_t interCount;
    std::uint32_t intraCount;
    std::uint32_t activity;
    std::uint32_t pipeWord;
    std::uint32_t statisticsMode; ///< StatisticsMode
};
static_assert(sizeof(sCRCStatPerFrame) == 36);

/// What a session asks of the frame-type decision.
struct sCFrameTypeInitParams {
    std::uint64_t keyInterval; ///< 1/10000 s, 0: key frames are counted in frames
    std::uint32_t idrPeriod;   ///< frames, 0xFFFFFFFF: none
    std::uint32_t idrPeriodCopy;
    std::uint32_t bFrames;
    std::uint8_t allIntraAreIdr;
    std::uint32_t lowDelay;
    std::uint32_t temporalLayerCount;
    std::uint32_t temporalLayerMode;
    std::uint32_t frameRate;     ///< 0: unknown
    std::uint32_t baseFrameRate; ///< or NOT_GIVEN
    std::uint32_t hierMode;      ///< HierarchicalMode
    std::uint32_t maxPicOrderCntLsb;

    bool operator==(const sCFrameTypeInitParams&) const = default;
};
static_assert(sizeof(sCFrameTypeInitParams) == 56);

enum HierarchicalMode : std::uint32_t {
    HIERARCHY_NONE = 0,
    HIERARCHY_LAYERS_B = 1, ///< temporal layers, with B frames between them
    HIERARCHY_LAYERS_P = 2, ///< temporal layers of P frames
    HIERARCHY_B = 3,        ///< pyramid of B frames
};
