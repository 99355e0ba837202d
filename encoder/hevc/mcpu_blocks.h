#pragma once

#include "encoder/hevc/qp_modulation.h"
#include "encoder/hevc/regions.h"
#include "encoder/registers.h"

#include <cstddef>
#include <cstdint>

// What the H.265 programs of the sub-processors find at the start of their data memories when a run
// begins, and leave there at its end.
namespace hevc_block {

namespace mcpu = encoder_reg::mcpu;

struct Head {
    std::uint32_t features = 0;
    std::uint32_t qpModulation = 0;
};

/// The picture without what is cropped, in units of 8 samples.
struct Size {
    std::uint32_t height = 0;
    std::uint32_t width = 0;
};

/// The slice map lies behind it.
struct MbInput {
    Head head;
    std::uint32_t sliceInsertionCtuNum;
    std::uint32_t varianceSum = 0; ///< result
    QpLut thresholds;
    std::uint32_t avgVar;
    std::uint32_t qp;
    std::uint32_t diff_cu_qp_delta_depth;
    std::uint32_t deRingingStrength;
    std::uint32_t qpBdOffset;
    Size valid;
    std::uint32_t isFlat;
    std::int32_t lowThresholdAtFlatIndex;
    std::int32_t flatQpGap;
    std::int32_t flatThreshold;
    std::int32_t flatIndex;
    std::int32_t flatAreaQp;
    std::uint32_t zeroVarianceClass;
    std::uint32_t spare42 = 0;
    std::uint32_t lowVarianceFactor;
    std::uint32_t hwVersion;
    std::uint32_t spare45 = 0;
    std::uint32_t sliceCount;
};
static_assert(mcpu::units[mcpu::mbInput].data + sizeof(MbInput) == mcpu::sliceMap.first);

struct MotionEst {
    Head head;
    std::uint32_t numFPCPUCand;
    std::uint32_t hwVersion;
    std::uint32_t qpBdOffset;
    std::uint32_t deRingingLevel;
    std::uint32_t unpredictabilityClass;
    std::int32_t zeroVarianceQP;
    std::int32_t initFlatAreaQP;
    std::int32_t varianceOffset;
    std::uint32_t spare10 = 0;
    std::int32_t flatMbMinQp;
    std::int32_t chromaMappedQp;
    std::uint32_t qp;
    std::int32_t staticReferenceQp;
    std::int32_t flatQpLimit;
    std::uint32_t isCropped;
    std::uint32_t partialMacroblocks;
    std::uint32_t validWidthInMb;
    std::uint32_t validHeightInMb;
    std::uint32_t frameType;
    std::uint32_t hostStaticValue;
    std::uint32_t mapMode; ///< StaticAreaMaps::Sent
    std::uint32_t isHalfSizeMap;
    std::int32_t LowerDeltaQP;
    Size valid;
    std::uint32_t refinesDecision;
    std::int32_t staticQpLimit;
    std::uint32_t fitsUltraHd;
    ScaledRegions regions;
    std::uint32_t regionThreshold = ScaledRegions::kThreshold;
    std::int32_t regionBox[4] = {}; ///< least x and y, greatest x and y
    std::int32_t softMaxQp;
    std::int32_t softMinQp;
    std::uint32_t mapWidth; ///< in words
    std::uint32_t loweredTotal;
};
static_assert(offsetof(MotionEst, regions.count) == 0x3E8 && sizeof(MotionEst) == 0x410);

/// Behind that block: the edges of the last map of static macroblocks, and a new map.
struct StaticBorder {
    std::uint32_t top[4], bottom[4], left[3], right[3];
};
constexpr std::uint32_t staticBorder = mcpu::units[mcpu::motionEst].data + 0x410;
constexpr std::uint32_t staticMap = mcpu::units[mcpu::motionEst].data + 0x450;

struct Md5 {
    std::uint32_t McpuOption;
    std::uint32_t visible[4]; ///< x, y, width, height
    Size valid;
    std::uint32_t mapMode;
    std::uint32_t zeroVarianceClass;
    std::uint32_t qp;
    std::uint32_t spare10 = 0;
    std::uint32_t refinesDecision;
    Head head;
    std::uint32_t contextCtbRows;
    std::uint32_t qpBdOffset;
};
static_assert(sizeof(Md5) == 64);

struct Rcr5 {
    Head head;
    std::uint32_t sliceType;
    std::uint32_t accumulatesMap;
    std::uint32_t totalLowQPMBHasCBP = 0; ///< all that begin as 0 are results
    std::uint32_t activity = 0;
    Size valid;
    std::uint32_t distortion = 0;
    std::uint32_t pipeWord = 0;
    std::uint32_t flatWithResidual = 0;
    std::uint32_t flatBlocks = 0;
    std::uint32_t spare[2] = {};
    std::uint32_t isHalfSizeMap;
    std::uint32_t mapWidth;
};
static_assert(mcpu::word(mcpu::rcr5, offsetof(Rcr5, isHalfSizeMap) / 4) ==
              encoder_reg::hevc::halfSizeMap);
/// What that program remembers from frame to frame, where there are static areas.
constexpr encoder_reg::Array rcrState{mcpu::word(mcpu::rcr5, 16), 816};

/// The slice map lies behind it.
struct Seb5 {
    std::uint32_t headerBits = 0; ///< all that begin as 0 are results
    std::uint32_t residualBits = 0;
    std::uint32_t spare2[3] = {};
    Size valid;
    std::uint32_t SATDIntraCodedLumaSum = 0;
    std::uint32_t interSatd = 0;
    std::uint32_t intraCount = 0;
    std::uint32_t interCount = 0;
    std::uint32_t bestIntraSatd = 0;
    std::uint32_t bestInterSatd = 0;
    std::uint32_t spare13[2] = {};
    std::uint32_t skippedCount = 0;
    std::uint32_t sliceInsertionCtuNum;
    std::uint32_t rowsPerSlice;
    std::uint32_t rowsPerSegment;
    std::uint32_t rows;
    std::uint32_t startRow;
    Head head;
    std::uint32_t flatCount = 0;
    std::uint32_t LowVarMBCount = 0;
    std::int32_t lowVarianceBalance = 0;
    std::uint32_t lowVarianceCandidates = 0;
    std::uint32_t DeRingingMBCount = 0;
    std::uint32_t ringingCount = 0;
    std::uint32_t sliceCount;
};
static_assert(sizeof(Seb5) == 4 * encoder_reg::hevc::counters.count);
static_assert(mcpu::word(mcpu::seb5, offsetof(Seb5, rowsPerSegment) / 4) ==
              encoder_reg::hevc::segmentRows);

/// Results over the runs of a frame.
struct FrameSums {
    BlockStatistics blocks;
    std::uint32_t totalLowQPMBHasCBP;
    std::uint32_t distortion;

    void Add(const Rcr5& rcr5, const Seb5& seb5) {
        totalLowQPMBHasCBP += rcr5.totalLowQPMBHasCBP;
        distortion += rcr5.distortion;
        blocks.flatWithResidual += rcr5.flatWithResidual;
        blocks.flatBlocks += rcr5.flatBlocks;
        blocks.flat += seb5.flatCount;
        blocks.LowVarMBCount += seb5.LowVarMBCount;
        blocks.lowVarianceBalance += seb5.lowVarianceBalance;
        blocks.lowVarianceCandidates += seb5.lowVarianceCandidates;
        blocks.DeRingingMBCount += seb5.DeRingingMBCount;
        blocks.ringing += seb5.ringingCount;
    }
};

constexpr std::uint32_t colocatedRecord = 32; ///< bytes of motion data of a coding tree block

} // namespace hevc_block
