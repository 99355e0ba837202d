#pragma once

#include "encoder/records/frame.h"
#include "encoder/records/rate_control.h"
#include "encoder/records/video_params.h"

#include <cstddef>
#include <cstdint>

/// Device addresses of one reference list, by reference index.
struct PICMGMT_REFERENCE_LIST {
    std::uint32_t lumaMsb[4];
    std::uint32_t lumaLsb[4];
    std::uint32_t chromaMsb[4];
    std::uint32_t chromaLsb[4];
    std::uint32_t lowResolution[4];
};

/// One plane of a compressed source. The offsets count for plain sources too.
struct PICMGMT_COMPRESSED_PLANE {
    std::uint32_t header;
    std::uint32_t stride;
    std::uint8_t mode;
    std::uint8_t format;
    std::uint16_t xOffset;
    std::uint16_t yOffset;
    std::uint32_t bodyOffset;
};

/// Where the coded frame goes.
struct PICMGMT_OUTPUT {
    std::uint8_t bSizeGiven; ///< else the size is the session's p_apsCodedSize[index]
    std::uint32_t index;
    std::uint32_t Coded;
    std::uint32_t CodedDataHeader; ///< a CODED_DATA_HDR that the host has zeroed
    std::uint32_t size;
};

struct MIREL_PICMGMT_FRAMEINFO_DATA {
    std::uint32_t frameNumber; ///< in display order
    std::uint32_t frameType;   ///< FrameType
    std::uint64_t timeStamp;
    std::uint64_t timeScale; ///< ticks per second, 0: the frame has no time stamp
    std::uint32_t hostWord0; ///< the two come back in the coded-data header of an H.265 frame
    std::int32_t PicOrderCntVal;
    std::uint32_t hostWord1;
    std::uint32_t groupPosition; ///< written with a frame type that the firmware decides
};

/// A region of interest, in units of 1 / iBase of the picture.
struct PICMGMT_REGION {
    std::uint32_t reserved0[2];
    std::uint32_t priority;
    std::uint32_t iBase;
    std::int32_t iX, iY, iWidth, iHeight;
    std::uint32_t reserved32[8];
};

/// A frame's passSelector.
enum PassSelector : std::uint32_t {
    PASS_ONLY = 0,
    PASS_LOOK_AHEAD = 1,
    PASS_SECOND = 2, ///< with the client's second set of references, and its second queue
};

/// What the pipe is programmed from: it comes with the host's encode command, the firmware
/// completes it. Addresses are the device's.
struct MIREL_PICMGMT_PARAMS {
    static constexpr std::uint32_t kMaxRegions = 10;

    std::uint32_t SizeOfStructure;

    /// What the host may change in rate control with every frame.
    std::uint32_t requestedBitrate; ///< 0: as before
    std::uint32_t reserved8;
    std::uint32_t limitBytes[2];
    std::uint32_t reserved14[6];
    std::uint32_t limitDuration[2]; ///< 1/10000 s
    std::uint32_t keyRequest;
    std::uint8_t nonReferenceRequest;
    std::uint8_t hold;
    std::uint8_t transitionToPOnly;
    std::uint8_t reserved3B[0x69];
    std::uint8_t bTuningBlock; ///< this frame has its own
    MIREL_TUNING_BLOCK TuningBlock;
    std::uint32_t averageVariance; ///< 0xFFFFFFFF: the firmware measures it
    std::uint8_t bRefreshData;     ///< the next two replace the thresholds of QP modulation
    std::uint32_t reserved664[2];
    std::int32_t refreshHigher[8];
    std::int32_t refreshLower[16];
    std::uint32_t reserved6CC[4];

    /// With eStaticAreasLowQpSel 3 the host steers the static areas.
    std::uint32_t staticAreaOption;
    std::uint32_t staticAreaSubMode; ///< 1 counting starts again, 2 the QP is lowered
    std::uint32_t bHostStaticMap;
    std::uint32_t staticAreaValue; ///< H.264: by how much
    std::uint32_t staticAreaDeltaQp;
    std::uint32_t staticAreaMap; ///< one bit for each macroblock, in rows of whole words
    std::uint32_t staticAreaPercent;
    std::uint32_t staticAreaThreshold;

    std::uint8_t reserved6FC;
    std::uint8_t bFirstFrame; ///< rate control and statistics start again
    std::uint32_t codingMode;
    std::uint8_t featureOptions[3];
    std::uint32_t mergeOption;
    std::uint32_t bOwnFirmwareData; ///< firmwareData has short records for this frame
    std::uint32_t passSelector;     ///< PassSelector
    std::uint8_t bGlobalMotion;
    std::uint8_t reserved715;
    std::uint8_t bSnrMode;
    std::int32_t snrMode;
    std::uint8_t bPlainDecision;
    std::uint8_t bFullReset;
    std::uint32_t scalingWeightMode;

    /// With ui32RCFlag the firmware fills in the references and the reconstruction.
    PICMGMT_REFERENCE_LIST l0;
    PICMGMT_REFERENCE_LIST l1;
    std::uint32_t coLocatedSource; ///< the co-located picture's motion data
    std::uint32_t reserved7C8[3];
    std::uint32_t referencePositions[2][4];
    std::uint32_t reconstructedLumaMsb;
    std::uint32_t reconstructedLumaLsb;
    std::uint32_t reconstructedChromaMsb;
    std::uint32_t reconstructedChromaLsb;
    std::uint32_t coLocatedBuffer; ///< the reconstructed picture's motion data

    std::uint32_t sourceLuma;
    std::uint32_t sourceLumaStride;
    std::uint32_t sourceChroma; ///< Cb and Cr interleaved
    std::uint32_t sourceChromaStride;
    std::uint32_t firmwareData;
    std::uint32_t statistics;
    std::uint32_t sourceX;
    std::uint32_t sourceY;
    PICMGMT_COMPRESSED_PLANE compressedLuma;
    PICMGMT_COMPRESSED_PLANE compressedChroma;
    std::uint32_t reserved850[3];

    /// Working memory. An address of 0 leaves the one that the session has.
    std::uint32_t neighbourInfo;
    std::uint32_t neighbourPixels;
    std::uint32_t neighbourData;
    std::uint32_t entropy[4][2]; ///< by channel and context

    PICMGMT_OUTPUT sOutput;
    std::uint32_t reconstructedLowResolution;
    std::uint32_t lowResolutionResults[8];
    MIREL_PICMGMT_FRAMEINFO_DATA sFrameInfo;
    PICMGMT_REGION regions[kMaxRegions];
    std::uint32_t regionCount;
    std::uint32_t reservedB6C;
    std::uint8_t bAllowPipe4PFrame;

    MIREL_PICMGMT_RC_UPDATE_DATA RateControlUpdate() const {
        return {requestedBitrate,
                {limitBytes[0], limitBytes[1]},
                {limitDuration[0], limitDuration[1]},
                keyRequest,
                nonReferenceRequest,
                hold,
                bFirstFrame,
                transitionToPOnly,
                passSelector};
    }

    _sMIRELFrameInfo FrameInfo() const {
        _sMIRELFrameInfo frame = {};
        frame.frameNumber = sFrameInfo.frameNumber;
        frame.frameType = sFrameInfo.frameType;
        frame.timeStamp = sFrameInfo.timeStamp;
        frame.timeScale = sFrameInfo.timeScale;
        frame.PicOrderCntVal = sFrameInfo.PicOrderCntVal;
        return frame;
    }
};
static_assert(offsetof(MIREL_PICMGMT_PARAMS, limitBytes) == 0xC);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, limitDuration) == 0x2C);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, bTuningBlock) == 0xA4);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, TuningBlock) == 0xA8);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, averageVariance) == 0x65C);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, refreshHigher) == 0x66C);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, staticAreaSubMode) == 0x6E0);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, bFirstFrame) == 0x6FD);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, bOwnFirmwareData) == 0x70C);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, snrMode) == 0x718);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, l0) == 0x724);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, l1) == 0x774);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, referencePositions) == 0x7D4);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, reconstructedLumaMsb) == 0x7F4);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, sourceLuma) == 0x808);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, compressedChroma.xOffset) == 0x846);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, neighbourInfo) == 0x85C);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, sOutput.Coded) == 0x890);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, reconstructedLowResolution) == 0x89C);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, sFrameInfo) == 0x8C0);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, regions) == 0x8E8);
static_assert(offsetof(MIREL_PICMGMT_PARAMS, bAllowPipe4PFrame) == 0xB70);
static_assert(sizeof(MIREL_PICMGMT_PARAMS) == 2936);
