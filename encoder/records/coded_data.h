#pragma once

#include <cstddef>
#include <cstdint>

// Sums over the macroblocks of a frame.
struct CODED_DATA_COUNTERS {
    uint32_t ui16_I_MbCnt;
    uint32_t ui16_Inter_MbCnt;
    uint32_t reserved8;
    uint32_t ui16_Skipped_MbCnt;
    uint32_t reserved16;
    uint32_t ui32_BestInterSumSatd;
    uint32_t ui32_BestIntraSumSatd;
    uint32_t ui32_InterNonSkippedSumSatd;
    uint32_t ui32_InterSumSatd;
    uint32_t ui32_IntraSumSatd;
    uint32_t reserved40[2];
    uint32_t headerBits;
    uint32_t residualBits;
    uint32_t ui32_QpyInter;
    uint32_t ui32_QpyIntra;
};
static_assert(sizeof(CODED_DATA_COUNTERS) == 64);

// Slices lie one after the other in the output buffer.
struct CODED_DATA_SLICE {
    uint32_t size; // bytes; 0 ends the table
    uint8_t reserved4[520];
    uint8_t bytesToRemove; // at the slice's end, counted in its size: the next run began aligned
    // H.265: the slice's header lies apart, and `size` doesn't count it.
    uint32_t headerAddress;
    uint32_t headerSize;
};
static_assert(sizeof(CODED_DATA_SLICE) == 536);

// What the host learns of one coded frame. It zeroes the record before it sends the frame.
struct CODED_DATA_HDR {
    static constexpr uint32_t kMaxSlices = 256;

    CODED_DATA_COUNTERS counters;
    uint32_t headerLength;   // bits of the session's parameter sets
    uint32_t cabacZeroWords; // for the host to append
    uint32_t frameNumber;
    uint32_t frameType; // FrameType; FRAME_TYPE_DROPPED: the host takes no bytes
    uint32_t IsThisFrameMarkedAsNonReferenceReturned;
    uint32_t selectedStatistics[22]; // as EnableSelStatsFlags asks
    uint32_t averageVariance;
    uint32_t varianceExtremes[2]; // H.264: least and greatest; H.265: greatest and least
    CODED_DATA_SLICE slices[kMaxSlices];
    uint32_t reserved218B8[2];
    uint32_t accumulatedCbp0Count;
    uint32_t totalLowQPMB;
    uint32_t totalLowQPMBHasCBP;
    uint32_t lumaStatistics[8];
    uint32_t hostWords[2];
};
static_assert(offsetof(CODED_DATA_HDR, frameNumber) == 72);
static_assert(offsetof(CODED_DATA_HDR, averageVariance) == 172);
static_assert(offsetof(CODED_DATA_HDR, accumulatedCbp0Count) == 0x218C0);
static_assert(sizeof(CODED_DATA_HDR) == 137460);
