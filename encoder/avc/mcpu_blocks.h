#pragma once

#include "encoder/avc/firmware_slice_headers.h"
#include "encoder/avc/mode_decision_tables.h"
#include "encoder/blockqp/qp_lut.h"
#include "encoder/records/coded_data.h"
#include "encoder/records/video_params.h"
#include "encoder/registers.h"

#include <cstddef>
#include <cstdint>

// What the H.264 programs of the sub-processors find in their data memories at a run's start, and
// leave there at its end. The words that the pipe itself reads are named in `registers.h`; the
// places of the others are placeholders, like the programs.
namespace avc_block {

/// The picture without what is cropped, in macroblocks.
struct Visible {
    std::uint32_t width;
    std::uint32_t height;
    std::uint32_t cropFlags; ///< bit 0: the last column is cut, bit 1: the last row
    std::uint32_t isCropped;
};

/// What every program but the entropy coder's is told.
struct Common {
    std::uint32_t hwVersion;
    std::uint32_t qp;
    std::uint32_t contextHeight;
    std::uint32_t PicSizeInMbs;
    std::uint32_t ContextHeight;
    std::uint32_t SliceHeader;
    std::uint32_t SkipDirectEnable;
    std::uint32_t lastMacroblock;
};

struct StaticAreaWords {
    enum Mode : std::uint32_t { off, byFirmware, byHost };
    std::uint32_t mode;
    std::uint32_t subMode;
    std::uint32_t LowerDeltaQP;
    std::uint32_t mapWidth; ///< in words
};

struct FlatAreaWords {
    std::uint32_t lowering;
    std::uint32_t FlatAreasDeltaQP;
    std::int32_t threshold;
    std::int32_t lowerThreshold;
    std::uint32_t isLimited;
};

/// Chosen once a frame.
struct QpModulation {
    QpLut lut;
    StaticAreaWords staticAreas;
    FlatAreaWords flatAreas;
    std::uint32_t extremeLuma[2];
};

struct MbInputResults {
    std::uint32_t varianceSum;
    std::uint32_t varianceMax;
    std::uint32_t varianceMin;
    std::uint32_t lumaStatistics[8];
    std::uint32_t FlatMBCount;
    std::uint32_t FlatMBBits;
    std::uint32_t flatSum;
};

struct MbInput {
    std::uint32_t features;
    std::uint32_t qpFeatures;
    std::uint32_t blocksPerSlice;
    MbInputResults results;
    Common common;
    std::uint32_t historyOptions[5];
    std::uint32_t bEnableMBInputCtrl;
    std::uint32_t spare31[15];
    std::uint32_t sliceCount;
    std::uint8_t sliceMap[256];
    QpModulation qpModData;
    std::uint32_t spare146[2];
    Visible visible;
    std::uint32_t spare152[4];
    std::uint8_t historyWeights[256]; ///< only with bMacroblockHistory
};

/// With bQPModOption, in the instruction memory of the macroblock input.
constexpr std::uint32_t qpModulationArea = 0x1161BF8;
struct QpModulationArea {
    QpModulation qpModData;
    Common common;
    std::uint32_t spare[215];
};
static_assert(sizeof(QpModulationArea) == 4 * 258);

/// The flags of the macroblocks whose QP is lowered lie behind it.
struct MotionEst {
    std::uint32_t features;
    Common common;
    StaticAreaWords staticAreas;
    std::uint32_t MaxSubMbRectSize;
    std::uint32_t counter;
    std::uint32_t tuning[52];
    std::uint32_t spare[521];
};
static_assert(sizeof(MotionEst) == 0x930);

struct RestartArea {
    std::uint32_t words[64];
};

struct IntraEst {
    std::uint32_t features;
    Common common;
    std::uint32_t MD_IntraOffset;
    MIREL_TUNING_BLOCK tuning;
    std::uint32_t spare[35];
    RestartArea restart;
};
static_assert(offsetof(IntraEst, restart) == 0x668 && sizeof(IntraEst) == 4 * 474);

/// The last macroblock's motion data, which an interrupted run doesn't get to write.
struct ColocatedRecord {
    std::uint32_t words[16];
};

struct ModeDecision {
    std::uint32_t features;
    std::uint32_t candidateRegisters; ///< as the sub-processor sees them
    std::uint32_t mvCount;
    Common common;
    std::uint32_t restrictsVectors;
    std::uint32_t candidates[H264ModeDecisionTables::kRows][H264ModeDecisionTables::kCandidates];
    std::uint32_t tuning[52];
    RestartArea restart;
    ColocatedRecord colocated;
    std::uint32_t spare[26];
};
static_assert(sizeof(ModeDecision) == 4 * 620);

struct ReconLuma {
    std::uint32_t features;
    Common common;
    std::uint32_t spare[150];
};
static_assert(sizeof(ReconLuma) == 4 * 159);

/// The map of macroblocks without residual lies behind it.
struct ReconChroma {
    std::uint32_t features;
    std::uint32_t halfSizeMap;
    Common common;
    /// Results.
    std::uint32_t totalLowQPMBHasCBP;
    std::uint32_t activity;
    std::uint32_t pipeWord;
    std::uint32_t selectedStatistics[22];
    std::uint32_t spare[8];
};

struct Cavlc {
    CODED_DATA_COUNTERS counters; ///< results
    std::uint32_t nalHeader;
    std::uint32_t headerBits;
    std::uint8_t headerBytes[64];
    std::uint32_t preparedHeaderCount;
    std::uint32_t spare[9];
    CavlcSliceHeader preparedHeaders[16];
};
static_assert(sizeof(Cavlc) == 4 * 316);

constexpr std::uint32_t at(encoder_reg::mcpu::Id unit, std::size_t offset = 0) {
    return encoder_reg::mcpu::units[unit].data + static_cast<std::uint32_t>(offset);
}

namespace mcpu = encoder_reg::mcpu;
static_assert(at(mcpu::mbInput, offsetof(MbInput, results)) == mcpu::varianceSum);
static_assert(at(mcpu::mbInput, offsetof(MbInput, sliceCount)) == mcpu::sliceCount);
static_assert(offsetof(MbInput, historyWeights) == 4 * 156);
static_assert(at(mcpu::reconChroma, sizeof(ReconChroma)) == encoder_reg::avc::zeroCbpMap.first);
static_assert(at(mcpu::cavlc, offsetof(Cavlc, preparedHeaders)) ==
              encoder_reg::avc::preparedHeaders.first);

} // namespace avc_block
