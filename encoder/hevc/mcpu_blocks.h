#pragma once

#include <cstddef>
#include <cstdint>

#include "encoder/hevc/qp_modulation.h"
#include "encoder/hevc/regions.h"
#include "encoder/registers.h"

// What the H.265 programs of the sub-processors find at the start of their data memories when a run
// begins, and leave there at its end.
namespace hevc_block {

namespace mcpu = encoder_reg::mcpu;

struct Head {
    uint32_t features = 0;
    uint32_t qpModulation = 0;
};

// The picture without what is cropped, in units of 8 samples.
struct Size {
    uint32_t height = 0;
    uint32_t width = 0;
};

// The slice map lies behind it.
struct MbInput {
    Head head;
    uint32_t sliceInsertionCtuNum;
    uint32_t varianceSum = 0; // result
    QpLut thresholds;
    uint32_t avgVar;
    uint32_t qp;
    uint32_t diff_cu_qp_delta_depth;
    uint32_t deRingingStrength;
    uint32_t qpBdOffset;
    Size valid;
    uint32_t isFlat;
    int32_t lowThresholdAtFlatIndex;
    int32_t flatQpGap;
    int32_t flatThreshold;
    int32_t flatIndex;
    int32_t flatAreaQp;
    uint32_t zeroVarianceClass;
    uint32_t spare42 = 0;
    uint32_t lowVarianceFactor;
    uint32_t hwVersion;
    uint32_t spare45 = 0;
    uint32_t sliceCount;
};
static_assert(mcpu::units[mcpu::mbInput].data + sizeof(MbInput) == mcpu::sliceMap.first);

struct MotionEst {
    Head head;
    uint32_t numFPCPUCand;
    uint32_t hwVersion;
    uint32_t qpBdOffset;
    uint32_t deRingingLevel;
    uint32_t unpredictabilityClass;
    int32_t zeroVarianceQP;
    int32_t initFlatAreaQP;
    int32_t varianceOffset;
    uint32_t spare10 = 0;
    int32_t flatMbMinQp;
    int32_t chromaMappedQp;
    uint32_t qp;
    int32_t staticReferenceQp;
    int32_t flatQpLimit;
    uint32_t isCropped;
    uint32_t partialMacroblocks;
    uint32_t validWidthInMb;
    uint32_t validHeightInMb;
    uint32_t frameType;
    uint32_t hostStaticValue;
    uint32_t mapMode; // StaticAreaMaps::Sent
    uint32_t isHalfSizeMap;
    int32_t LowerDeltaQP;
    Size valid;
    uint32_t refinesDecision;
    int32_t staticQpLimit;
    uint32_t fitsUltraHd;
    ScaledRegions regions;
    uint32_t regionThreshold = ScaledRegions::kThreshold;
    int32_t regionBox[4] = {}; // least x and y, greatest x and y
    uint32_t softMaxQp;
    uint32_t softMinQp;
    uint32_t mapWidth; // in words
    uint32_t loweredTotal;
};
static_assert(offsetof(MotionEst, regions.count) == 0x3E8 && sizeof(MotionEst) == 0x410);

// Behind that block: the edges of the last map of static macroblocks, and a new map.
struct StaticBorder {
    uint32_t top[4], bottom[4], left[3], right[3];
};
constexpr uint32_t staticBorder = mcpu::units[mcpu::motionEst].data + 0x410;
constexpr uint32_t staticMap = mcpu::units[mcpu::motionEst].data + 0x450;

struct Md5 {
    uint32_t McpuOption;
    uint32_t visible[4]; // x, y, width, height
    Size valid;
    uint32_t mapMode;
    uint32_t zeroVarianceClass;
    uint32_t qp;
    uint32_t spare10 = 0;
    uint32_t refinesDecision;
    Head head;
    uint32_t contextCtbRows;
    uint32_t qpBdOffset;
};
static_assert(sizeof(Md5) == 64);

struct Rcr5 {
    Head head;
    uint32_t sliceType;
    uint32_t accumulatesMap;
    uint32_t totalLowQPMBHasCBP = 0; // all that begin as 0 are results
    uint32_t activity = 0;
    Size valid;
    uint32_t distortion = 0;
    uint32_t pipeWord = 0;
    uint32_t flatWithResidual = 0;
    uint32_t flatBlocks = 0;
    uint32_t spare[2] = {};
    uint32_t isHalfSizeMap;
    uint32_t mapWidth;
};
static_assert(mcpu::word(mcpu::rcr5, offsetof(Rcr5, isHalfSizeMap) / 4) ==
              encoder_reg::hevc::halfSizeMap);
// What that program remembers from frame to frame, where there are static areas.
constexpr encoder_reg::Array rcrState{mcpu::word(mcpu::rcr5, 16), 816};

// The slice map lies behind it.
struct Seb5 {
    uint32_t headerBits = 0; // all that begin as 0 are results
    uint32_t residualBits = 0;
    uint32_t spare2[3] = {};
    Size valid;
    uint32_t SATDIntraCodedLumaSum = 0;
    uint32_t interSatd = 0;
    uint32_t intraCount = 0;
    uint32_t interCount = 0;
    uint32_t bestIntraSatd = 0;
    uint32_t bestInterSatd = 0;
    uint32_t spare13[2] = {};
    uint32_t skippedCount = 0;
    uint32_t sliceInsertionCtuNum;
    uint32_t rowsPerSlice;
    uint32_t rowsPerSegment;
    uint32_t rows;
    uint32_t startRow;
    Head head;
    uint32_t flatCount = 0;
    uint32_t LowVarMBCount = 0;
    int32_t lowVarianceBalance = 0;
    uint32_t lowVarianceCandidates = 0;
    uint32_t DeRingingMBCount = 0;
    uint32_t ringingCount = 0;
    uint32_t sliceCount;
};
static_assert(sizeof(Seb5) == 4 * encoder_reg::hevc::counters.count);
static_assert(mcpu::word(mcpu::seb5, offsetof(Seb5, rowsPerSegment) / 4) ==
              encoder_reg::hevc::segmentRows);

// Results over the runs of a frame.
struct FrameSums {
    BlockStatistics blocks;
    uint32_t totalLowQPMBHasCBP;
    uint32_t distortion;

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

constexpr uint32_t colocatedRecord = 32; // bytes of motion data of a coding tree block

} // namespace hevc_block
