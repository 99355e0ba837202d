#pragma once

#include "encoder/blockqp/qp_lut.h"
#include "encoder/hevc/cropping.h"
#include "encoder/records/picture_management.h"

#include <cstdint>

/// Which blocks get a QP of their own.
struct QpSwitches {
    bool enable_qp_mod; ///< none of the others works without it
    bool staticAreas;
    bool bFlatAreaLowQpEn;
    bool faQPModOption;
    bool bExtremeLumaQPModEn;
    bool vQPMod;   ///< by variance
    bool lvQPMod;  ///< low variance
    bool deRQPMod; ///< against ringing
};

/// What the sub-processors have counted in a frame: macroblocks, but for the last two.
struct BlockStatistics {
    std::uint32_t flat;
    std::uint32_t LowVarMBCount;
    std::int32_t lowVarianceBalance;
    std::uint32_t lowVarianceCandidates;
    std::uint32_t DeRingingMBCount;
    std::uint32_t ringing;
    std::uint32_t flatWithResidual; ///< 8x8 blocks
    std::uint32_t flatBlocks;
};

/// What an H.265 frame's sub-processors are told about the QPs within it, from what they counted in
/// the frames before. One for each pass.
class HevcQpModulation {
  public:
    struct Frame {
        const QpSwitches& switches;
        const ValidArea& valid;
        const MIREL_PICMGMT_PARAMS& picture;
        std::int32_t qp; ///< these two with the offset of the bit depth
        std::int32_t previousQp;
        std::int32_t qpBdOffset;
        bool isIntra;
        bool hasStatistics;          ///< of an earlier frame, and not told to forget them
        const QpLut* hostThresholds; ///< null: they follow from the variance
        std::uint32_t dataRateLevel; ///< 0 to 7: how hard the data-rate limits press
        std::uint32_t intraBlocks;   ///< of the frame before
        std::uint32_t complexity;
    };

    struct Choice {
        QpLut thresholds;
        std::uint32_t lowCount; ///< of the thresholds that are in use
        std::uint32_t highCount;
        std::uint32_t avgVar;
        std::uint32_t deRingingStrength;
        std::uint32_t deRingingLevel;
        std::uint32_t lowVarianceFactor;
        std::uint32_t unpredictabilityClass;
        std::int32_t chromaMappedQp;

        /// Flat areas.
        std::uint32_t isFlat;
        std::int32_t flatIndex;
        std::int32_t lowThresholdAtFlatIndex;
        std::int32_t flatThreshold;
        std::int32_t flatQpGap;
        std::int32_t initFlatAreaQP;
        std::int32_t flatMbMinQp;
        std::int32_t zeroVarianceQP;
        std::uint32_t zeroVarianceClass;
        std::int32_t varianceOffset;
    };

    /// Once a frame, before and after the pipe.
    Choice Choose(const Frame& frame);
    void Observe(const BlockStatistics& counted, std::uint32_t varianceSum, bool isFirst);

    /// Thresholds around an average variance: up to 7 below it and 8 above.
    static QpLut Thresholds(std::uint32_t avgVar, std::uint32_t lowCount, std::uint32_t highCount);
    static std::uint32_t DeRingingStrength(std::int32_t qp);

  private:
    std::uint32_t AverageVariance(const Frame& frame);
    void ChooseThresholds(const Frame& frame, Choice& choice);
    void ChooseFlatArea(const Frame& frame, Choice& choice) const;
    void FollowUnpredictability(const Frame& frame);
    void ChooseDeRinging(const Frame& frame, Choice& choice);
    std::uint32_t UnpredictabilityRow() const {
        return unpredictability < 400 ? unpredictability / 50 : 7;
    }

    BlockStatistics statistics = {};
    std::uint32_t previousVarianceSum = 0;
    std::uint32_t filteredVariance = 1000;
    std::uint32_t unpredictability = 100; ///< to 1000
    float deRingingLevel = 9;
    bool wasIntra = true;

    /// In sixteenths, and what bounds it.
    std::int32_t varianceOffset = 0;
    std::int32_t lowestOffset = 0;
    std::int32_t highestOffset = 0;
    std::uint32_t nmb8x8 = 0;
};
