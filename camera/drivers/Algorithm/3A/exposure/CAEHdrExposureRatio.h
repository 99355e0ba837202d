#pragma once
// How far the exposures of an HDR capture are spread: either the ratio of the long one to the short
// one, or a bias of the base exposure. A score tells how much of the picture the tone curve pushes
// into its top levels; while that is high the spread grows, while it is low it shrinks.
//
// The tone-curve filter owns it, and calls BuildEndHist and Process for each frame on its own task.

#include "camera/drivers/Algorithm/3A/exposure/basics.h"
#include "camera/records/pipeline/tone_tables.h"

/// Ratios, coefficients and thresholds have 8 fraction bits.
enum eAEHdrProperty : std::uint32_t {
    AE_HDR_PROPERTY_DISABLE = 0x0A01,
    AE_HDR_PROPERTY_ENABLE = 0x0A02,
    AE_HDR_PROPERTY_FORCE_UNITY = 0x0A03, ///< forcing lasts for one frame
    AE_HDR_PROPERTY_UP_COUNT = 0x0A11,
    AE_HDR_PROPERTY_DOWN_COUNT = 0x0A12,
    AE_HDR_PROPERTY_MIN_RATIO = 0x0A21,
    AE_HDR_PROPERTY_MAX_RATIO = 0x0A22,
    AE_HDR_PROPERTY_IIR_COEF = 0x0A41,
    AE_HDR_PROPERTY_THRESHOLD = 0x0A42,
    AE_HDR_PROPERTY_FORCE = 0x0A51,
    AE_HDR_PROPERTY_RATIO = 0x0A52, ///< the only one to read
    AE_HDR_PROPERTY_MODE = 0x0A60,  ///< HDRexposureAdjustmentMode; others: no search
};

class CAEHdrExposureRatio final : public CObject {
  public:
    CAEHdrExposureRatio(const char* name, CObject* parent) : CObject(name, parent) {}

    void Initialize();
    void BuildEndHist(const sRGBHistStats& histograms, const ToneCurve& curve);
    /// The result is news to exposure when it has `changed` and doesn't `hold`.
    void Process(const sMetaData& meta, sAEHDRExposureOutputMeta& out);
    bool SearchesBias() const { return mode == HDR_ADJUST_AE_BIAS; }
    // Both refuse what they don't know.
    bool PropertyWrite(std::uint32_t id, std::uint32_t value);
    bool PropertyRead(std::uint32_t id, std::uint32_t& value) const;

  private:
    struct Scoring {
        float coef[6], constant; ///< for each colour: the band below the top, and the top
        float scoreThreshold, upFactor, downFactor;
        float iirCoef; ///< the weight of the score so far
        std::uint32_t topLevel;
    };
    static constexpr Scoring ratioScoring = {
        {0.29835f, 0.16013f, -0.09528f, 0.65193f, 0.51854f, 0.36083f},
        0.018096f,
        0.36f,
        1.1f,
        1.2f,
        0.5f,
        254};
    static constexpr Scoring biasScoring = {
        {-0.45963f, 0.3119f, -0.062908f, 0.87485f, -0.18034f, 0.26814f},
        -0.029948f,
        0.35f,
        1.03f,
        1.03f,
        0,
        253};

    bool IsForced(const sMetaData& meta) const;
    void ForgetScore();
    void calcDirectionCounter(const sMetaData& meta);
    void StepRatio(const sMetaData& meta, bool mayRise);
    /// Answers whether exposure lags behind, and has to hear the value again.
    bool searchOptExposureRatio(const sMetaData& meta);
    void searchOptAEBais(const sMetaData& meta);

    Scoring scoring = ratioScoring;
    std::uint32_t mode = HDR_ADJUST_EXPOSURE_RATIO;
    float minRatio = 1, maxRatio = 8;
    std::int16_t upCount = 1, downCount = 1; ///< frames for a step
    bool disabled = false, forced = false;
    float forcedValue = 1;

    float features[6] = {};
    float smoothedScore = 0;
    bool resetScore = true, firstFrame = true;
    int dirCounter = 0;
    float ratio = 1, aeBias = 1;
    std::uint16_t lastOutput = 0;
};
