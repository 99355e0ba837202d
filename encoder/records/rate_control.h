#pragma once

#include <cstddef>
#include <cstdint>

#include "encoder/records/frame.h"

enum RateControlMode : uint8_t {
    MIREL_RC_OFF = 0, // one constant QP
    MIREL_RC_ON = 1,
    MIREL_RC_FIXQP = 2, // one QP for each frame type
};

// What the host leaves in a word that it never set.
constexpr uint32_t NOT_GIVEN = 0xCDCDCDCD;

// No entry of the decoded picture buffer.
constexpr uint32_t NO_REFERENCE = 0xBAAAAAAD;

// What a session asks of rate control.
struct sCRCInitParams {
    uint32_t codec; // 0 H.264, 1 H.265
    uint32_t width;
    uint32_t height;
    uint8_t rcMode;         // RateControlMode
    uint32_t bitrate;       // bits per second
    uint32_t frameRate;     // 0: 30
    uint32_t baseFrameRate; // of the frames that may not be dropped, or NOT_GIVEN
    uint32_t idrPeriod;     // 1: intra frames only
    int32_t qpOffset;       // 6 for each bit of depth above 8, H.265 only
    uint32_t softMinQp;
    uint32_t softMaxQp;
    uint32_t softMinQpEnable;
    uint32_t softMaxQpEnable;
    uint32_t statMode;
    uint8_t tightRateMode;
    uint8_t unused1;
    uint8_t useFrameDrop;
    uint8_t useCAVLCBits; // count bits before the entropy coder's final stage has run
    uint8_t lowerInitialBitsRatio;
    uint8_t unused2;
    uint8_t allowFrameReordering;
    uint8_t hierarchicalB;
    uint32_t bFrames;
    uint32_t unused3;
    uint32_t refPatternCounts[3];
    uint32_t lowDelay;
    uint32_t initialQpI; // the three QPs of MIREL_RC_FIXQP
    uint32_t initialQpP;
    uint32_t initialQpB;
    uint32_t temporalLayerCount;
    uint32_t temporalLayerMode;
    uint32_t cqp; // the QP of MIREL_RC_OFF
    uint32_t lookaheadDepth;
    uint8_t staticAreasLowQp;
    uint32_t lookAheadPassRcIndex; // 1: look-ahead pass, 0: final pass
    uint8_t dataRateLimitMode;
    float limitSeconds[2]; // at most limitBits[i] in any limitSeconds[i]
    float limitBits[2];
};
static_assert(offsetof(sCRCInitParams, lookaheadDepth) == 112);
static_assert(sizeof(sCRCInitParams) == 144);

// One frame as rate control sees it.
struct RCFrameInfo {
    uint32_t frameNumber;
    uint32_t frameType; // FrameType
    uint64_t pts;
    int32_t timescale;   // ticks per second, 0: the frame has no time stamp
    uint32_t keyRequest; // 0 none, KEY_REQUEST_IDR, any other value asks for an I frame
    uint8_t nonReferenceRequest;
    uint8_t notReferenceCandidate;
    uint32_t requestedBitrate; // 0: as before
    uint32_t passIndex;
    uint8_t hold;
    uint8_t followsIntraFrame;
    uint32_t intraCount; // intra-coded 8 x 8 blocks of the frame before
    uint32_t temporalId;
    uint32_t groupPosition; // answer of the frame-type decision
    uint8_t reset;
};

constexpr uint32_t KEY_REQUEST_IDR = 2;

// What the host may change with every frame.
struct MIREL_PICMGMT_RC_UPDATE_DATA {
    uint32_t requestedBitrate;
    uint32_t limitBytes[2];
    uint32_t limitDuration[2]; // 1/10000 s
    uint32_t keyRequest;
    uint8_t nonReferenceRequest;
    uint8_t hold;
    uint8_t reset;
    uint8_t transitionToPOnly;
    uint32_t passSelector; // 1 look-ahead pass, 2 second reference set
};

// What all that decide about a frame have to know of it. The pass is theirs to say.
inline RCFrameInfo describeFrame(const _sMIRELFrameInfo& frame,
                                 const MIREL_PICMGMT_RC_UPDATE_DATA& update) {
    RCFrameInfo info = {};
    info.frameNumber = frame.frameNumber;
    info.frameType = frame.frameType;
    info.pts = frame.timeStamp;
    info.timescale = static_cast<int32_t>(frame.timeScale);
    info.keyRequest = update.keyRequest;
    info.nonReferenceRequest = update.nonReferenceRequest;
    info.requestedBitrate = update.requestedBitrate;
    info.hold = update.hold;
    info.reset = update.reset;
    return info;
}

// Where the bits of a frame were counted, and when.
enum StatisticsMode : uint32_t {
    STATISTICS_ESTIMATE_CAVLC = 0, // after the pipe: estimated now, corrected two frames later
    STATISTICS_FINAL_CAVLC = 1,    // after the entropy coder's final stage
    STATISTICS_ESTIMATE_CABAC = 2,
    STATISTICS_FINAL_CABAC = 3,
};

// What one coded frame cost.
struct sCRCStatPerFrame {
    uint32_t bitsFromCAVLC;
    uint32_t bitsFromTranscode;
    uint32_t SATDIntraCodedLumaSum;
    uint32_t SATDInterCodedLumaSum;
    uint32_t interCount;
    uint32_t intraCount;
    uint32_t activity;
    uint32_t pipeWord;
    uint32_t statisticsMode; // StatisticsMode
};
static_assert(sizeof(sCRCStatPerFrame) == 36);

// What a session asks of the frame-type decision.
struct sCFrameTypeInitParams {
    uint64_t keyInterval; // 1/10000 s, 0: key frames are counted in frames
    uint32_t idrPeriod;   // frames, 0xFFFFFFFF: none
    uint32_t idrPeriodCopy;
    uint32_t bFrames;
    uint8_t allIntraAreIdr;
    uint32_t lowDelay;
    uint32_t temporalLayerCount;
    uint32_t temporalLayerMode;
    uint32_t frameRate;     // or NOT_GIVEN
    uint32_t baseFrameRate; // or NOT_GIVEN
    uint32_t hierMode;      // HierarchicalMode
    uint32_t maxPicOrderCntLsb;

    bool operator==(const sCFrameTypeInitParams&) const = default;
};
static_assert(sizeof(sCFrameTypeInitParams) == 56);

enum HierarchicalMode : uint32_t {
    HIERARCHY_NONE = 0,
    HIERARCHY_LAYERS_B = 1, // temporal layers, with B frames between them
    HIERARCHY_LAYERS_P = 2, // temporal layers of P frames
    HIERARCHY_B = 3,        // pyramid of B frames
};
