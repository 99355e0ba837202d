#pragma once

#include <cstddef>
#include <cstdint>

/// Sums over the macroblocks of a frame.
struct CODED_DATA_COUNTERS {
    std::uint32_t ui16_I_MbCnt;
    std::uint32_t ui16_Inter_MbCnt;
    std::uint32_t reserved8;
    std::uint32_t ui16_Skipped_MbCnt;
    std::uint32_t reserved16;
    std::uint32_t ui32_BestInterSumSatd;
    std::uint32_t ui32_BestIntraSumSatd;
    std::uint32_t ui32_InterNonSkippedSumSatd;
    std::uint32_t ui32_InterSumSatd;
    std::uint32_t ui32_IntraSumSatd;
    std::uint32_t reserved40[2];
    std::uint32_t headerBits;
    std::uint32_t residualBits;
    std::uint32_t ui32_QpyInter;
    std::uint32_t ui32_QpyIntra;
};
static_assert(sizeof(CODED_DATA_COUNTERS) == 64);

/// Slices lie one after the other in the output buffer.
struct CODED_DATA_SLICE {
    std::uint32_t size; ///< bytes; 0 ends the table
    std::uint8_t reserved4[520];
    std::uint8_t
        bytesToRemove; ///< at the slice's end, counted in its size: the next run began aligned
    /// H.265: the slice's header lies apart, and `size` doesn't count it.
    std::uint32_t headerAddress;
    std::uint32_t headerSize;
};
static_assert(sizeof(CODED_DATA_SLICE) == 536);

/// What the host learns of one coded frame. It zeroes the record before it sends the frame.
struct CODED_DATA_HDR {
    static constexpr std::uint32_t kMaxSlices = 256;

    CODED_DATA_COUNTERS counters;
    std::uint32_t headerLength;   ///< bits of the session's parameter sets
    std::uint32_t cabacZeroWords; ///< for the host to append
    std::uint32_t frameNumber;
    std::uint32_t frameType; ///< FrameType; FRAME_TYPE_DROPPED: the host takes no bytes
    std::uint32_t IsThisFrameMarkedAsNonReferenceReturned;
    std::uint32_t selectedStatistics[22]; ///< as EnableSelStatsFlags asks
    std::uint32_t averageVariance;
    std::uint32_t varianceExtremes[2]; ///< H.264: least and greatest; H.265: greatest and least
    CODED_DATA_SLICE slices[kMaxSlices];
    std::uint32_t reserved218B8[2];
    std::uint32_t accumulatedCbp0Count;
    std::uint32_t totalLowQPMB;
    std::uint32_t totalLowQPMBHasCBP;
    std::uint32_t lumaStatistics[8];
    std::uint32_t hostWords[2];
};
static_assert(offsetof(CODED_DATA_HDR, frameNumber) == 72);
static_assert(offsetof(CODED_DATA_HDR, averageVariance) == 172);
static_assert(offsetof(CODED_DATA_HDR, accumulatedCbp0Count) == 0x218C0);
static_assert(sizeof(CODED_DATA_HDR) == 137460);
