#pragma once

#include <cstddef>
#include <cstdint>

#include "encoder/avc/firmware_slice_headers.h"
#include "encoder/avc/mode_decision_tables.h"
#include "encoder/blockqp/qp_lut.h"
#include "encoder/records/coded_data.h"
#include "encoder/records/video_params.h"
#include "encoder/registers.h"

// What the H.264 programs of the sub-processors find in their data memories at a run's start, and
// leave there at its end. The words that the pipe itself reads are named in `registers.h`; the
// places of the others are placeholders, like the programs.
namespace avc_block {

// The picture without what is cropped, in macroblocks.
struct Visible {
    uint32_t width;
    uint32_t height;
    uint32_t cropFlags; // bit 0: the last column is cut, bit 1: the last row
    uint32_t isCropped;
};

// What every program but the entropy coder's is told.
struct Common {
    uint32_t hwVersion;
    uint32_t qp;
    uint32_t contextHeight;
    uint32_t PicSizeInMbs;
    uint32_t ContextHeight;
    uint32_t SliceHeader;
    uint32_t SkipDirectEnable;
    uint32_t lastMacroblock;
};

struct StaticAreaWords {
    enum Mode : uint32_t { off, byFirmware, byHost };
    uint32_t mode;
    uint32_t subMode;
    uint32_t LowerDeltaQP;
    uint32_t mapWidth; // in words
};

struct FlatAreaWords {
    uint32_t lowering;
    uint32_t FlatAreasDeltaQP;
    int32_t threshold;
    int32_t lowerThreshold;
    uint32_t isLimited;
};

// Chosen once a frame.
struct QpModulation {
    QpLut lut;
    StaticAreaWords staticAreas;
    FlatAreaWords flatAreas;
    uint32_t extremeLuma[2];
};

struct MbInputResults {
    uint32_t varianceSum;
    uint32_t varianceMax;
    uint32_t varianceMin;
    uint32_t lumaStatistics[8];
    uint32_t FlatMBCount;
    uint32_t FlatMBBits;
    uint32_t flatSum;
};

struct MbInput {
    uint32_t features;
    uint32_t qpFeatures;
    uint32_t blocksPerSlice;
    MbInputResults results;
    Common common;
    uint32_t historyOptions[5];
    uint32_t bEnableMBInputCtrl;
    uint32_t spare31[15];
    uint32_t sliceCount;
    uint8_t sliceMap[256];
    QpModulation qpModData;
    uint32_t spare146[2];
    Visible visible;
    uint32_t spare152[4];
    uint8_t historyWeights[256]; // only with bMacroblockHistory
};

// With bQPModOption, in the instruction memory of the macroblock input.
constexpr uint32_t qpModulationArea = 0x1161BF8;
struct QpModulationArea {
    QpModulation qpModData;
    Common common;
    uint32_t spare[215];
};
static_assert(sizeof(QpModulationArea) == 4 * 258);

// The flags of the macroblocks whose QP is lowered lie behind it.
struct MotionEst {
    uint32_t features;
    Common common;
    StaticAreaWords staticAreas;
    uint32_t MaxSubMbRectSize;
    uint32_t counter;
    uint32_t tuning[52];
    uint32_t spare[521];
};
static_assert(sizeof(MotionEst) == 0x930);

struct RestartArea {
    uint32_t words[64];
};

struct IntraEst {
    uint32_t features;
    Common common;
    uint32_t MD_IntraOffset;
    MIREL_TUNING_BLOCK tuning;
    uint32_t spare[35];
    RestartArea restart;
};
static_assert(offsetof(IntraEst, restart) == 0x668 && sizeof(IntraEst) == 4 * 474);

// The last macroblock's motion data, which an interrupted run doesn't get to write.
struct ColocatedRecord {
    uint32_t words[16];
};

struct ModeDecision {
    uint32_t features;
    uint32_t candidateRegisters; // as the sub-processor sees them
    uint32_t mvCount;
    Common common;
    uint32_t restrictsVectors;
    uint32_t candidates[H264ModeDecisionTables::kRows][H264ModeDecisionTables::kCandidates];
    uint32_t tuning[52];
    RestartArea restart;
    ColocatedRecord colocated;
    uint32_t spare[26];
};
static_assert(sizeof(ModeDecision) == 4 * 620);

struct ReconLuma {
    uint32_t features;
    Common common;
    uint32_t spare[150];
};
static_assert(sizeof(ReconLuma) == 4 * 159);

// The map of macroblocks without residual lies behind it.
struct ReconChroma {
    uint32_t features;
    uint32_t halfSizeMap;
    Common common;
    // Results.
    uint32_t totalLowQPMBHasCBP;
    uint32_t activity;
    uint32_t pipeWord;
    uint32_t selectedStatistics[22];
    uint32_t spare[8];
};

struct Cavlc {
    CODED_DATA_COUNTERS counters; // results
    uint32_t nalHeader;
    uint32_t headerBits;
    uint8_t headerBytes[64];
    uint32_t preparedHeaderCount;
    uint32_t spare[9];
    CavlcSliceHeader preparedHeaders[16];
};
static_assert(sizeof(Cavlc) == 4 * 316);

constexpr uint32_t at(encoder_reg::mcpu::Id unit, size_t offset = 0) {
    return encoder_reg::mcpu::units[unit].data + static_cast<uint32_t>(offset);
}

namespace mcpu = encoder_reg::mcpu;
static_assert(at(mcpu::mbInput, offsetof(MbInput, results)) == mcpu::varianceSum);
static_assert(at(mcpu::mbInput, offsetof(MbInput, sliceCount)) == mcpu::sliceCount);
static_assert(offsetof(MbInput, historyWeights) == 4 * 156);
static_assert(at(mcpu::reconChroma, sizeof(ReconChroma)) == encoder_reg::avc::zeroCbpMap.first);
static_assert(at(mcpu::cavlc, offsetof(Cavlc, preparedHeaders)) ==
              encoder_reg::avc::preparedHeaders.first);

} // namespace avc_block
