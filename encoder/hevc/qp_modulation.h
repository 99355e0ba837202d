#pragma once

#include <cstdint>

#include "encoder/blockqp/qp_lut.h"
#include "encoder/hevc/cropping.h"
#include "encoder/records/picture_management.h"

// Which blocks get a QP of their own.
struct QpSwitches {
    bool enable_qp_mod; // none of the others works without it
    bool staticAreas;
    bool bFlatAreaLowQpEn;
    bool faQPModOption;
    bool bExtremeLumaQPModEn;
    bool vQPMod;   // by variance
    bool lvQPMod;  // low variance
    bool deRQPMod; // against ringing
};

// What the sub-processors have counted in a frame: macroblocks, but for the last two.
struct BlockStatistics {
    uint32_t flat;
    uint32_t LowVarMBCount;
    int32_t lowVarianceBalance;
    uint32_t lowVarianceCandidates;
    uint32_t DeRingingMBCount;
    uint32_t ringing;
    uint32_t flatWithResidual; // 8x8 blocks
    uint32_t flatBlocks;
};

// What an H.265 frame's sub-processors are told about the QPs within it, from what they counted in
// the frames before. One for each pass.
class HevcQpModulation {
  public:
    struct Frame {
        const QpSwitches& switches;
        const ValidArea& valid;
        const MIREL_PICMGMT_PARAMS& picture;
        int32_t qp; // these two with the offset of the bit depth
        int32_t previousQp;
        int32_t qpBdOffset;
        bool isIntra;
        bool hasStatistics;     // of an earlier frame, and not told to forget them
        bool takesThresholds;   // from the host
        uint32_t dataRateLevel; // 0 to 7: how hard the data-rate limits press
        uint32_t intraBlocks;   // of the frame before
        uint32_t complexity;
    };

    struct Choice {
        QpLut thresholds;
        uint32_t lowCount; // of the thresholds that are in use
        uint32_t highCount;
        uint32_t avgVar;
        uint32_t deRingingStrength;
        uint32_t deRingingLevel;
        uint32_t lowVarianceFactor;
        uint32_t unpredictabilityClass;
        int32_t chromaMappedQp;

        // Flat areas.
        uint32_t isFlat;
        int32_t flatIndex;
        int32_t lowThresholdAtFlatIndex;
        int32_t flatThreshold;
        int32_t flatQpGap;
        int32_t initFlatAreaQP;
        int32_t flatMbMinQp;
        int32_t zeroVarianceQP;
        uint32_t zeroVarianceClass;
        int32_t varianceOffset;
    };

    // Once a frame, before and after the pipe.
    Choice Choose(const Frame& frame);
    void Observe(const BlockStatistics& counted, uint32_t varianceSum, bool isFirst);

    // Thresholds around an average variance: up to 7 below it and 8 above.
    static QpLut Thresholds(uint32_t avgVar, uint32_t lowCount, uint32_t highCount);
    static uint32_t DeRingingStrength(int32_t qp);

  private:
    uint32_t AverageVariance(const Frame& frame);
    void ChooseThresholds(const Frame& frame, Choice& choice);
    void ChooseFlatArea(const Frame& frame, Choice& choice) const;
    void FollowUnpredictability(const Frame& frame);
    void ChooseDeRinging(const Frame& frame, Choice& choice);
    uint32_t UnpredictabilityRow() const {
        return unpredictability < 400 ? unpredictability / 50 : 7;
    }

    BlockStatistics statistics = {};
    uint32_t previousVarianceSum = 0;
    uint32_t filteredVariance = 1000;
    uint32_t unpredictability = 100; // to 1000
    float deRingingLevel = 9;
    bool wasIntra = true;
    QpLut hostThresholds = {};

    // In sixteenths, and what bounds it.
    int32_t varianceOffset = 0;
    int32_t lowestOffset = 0;
    int32_t highestOffset = 0;
    uint32_t nmb8x8 = 0;
};
