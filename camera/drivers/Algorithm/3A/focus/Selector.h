#pragma once
// Turns the curves of a scan into one lens position, and tells when a scan has seen enough.
//
// Matrix focus has one curve for each window. Tensor focus has one for each filter as well: a place
// takes the filter whose peak is best defined, and the places with good peaks decide.

#include "camera/drivers/Algorithm/3A/focus/History.h"

namespace aaa::focus {

struct MatrixSettings {
    /// Which of the windows' peaks counts. Also the share of the weight that ends a scan early.
    u16 selectPercent = 75;
    /// A window has passed its peak after so many scores below `dropRatio64` / 64 of it.
    u16 minDropsAfterPeak = 2, dropRatio64 = 56;
    u16 minContrastPercent = 20; ///< by which a curve must vary
    u16 defaultPosition = 42;    ///< for a scene without contrast
};

struct TensorSettings {
    float qualityFloor = 1000; ///< qualities reach 10,000
    /// A single window has its own floor, when it is a face or a target and the light is poor.
    bool roiQualityFloorEnable = false;
    float roiQualityFloor = 0;
    eAFTensorBestPosSelectMode bestPosSelectMode = AF_SELECT_PERCENTILE;
    u16 roiFloorLimit = 0;            ///< the light, in lux
    bool tensorProfile = false;       ///< for video: fewer filters and smaller steps
    u16 jitterGateLevel = 5;          ///< the lux from which a probe can be trusted
    u16 qualityPercentile = 0;        ///< of the windows' qualities, which a window must reach
    bool trackingSpeedSelect = false; ///< peak tracking probes with the smallest step
    bool farMediumStep = false;       ///< a scan from the last code starts with the medium step
    bool blurSpreadCheckOff = false;
};

struct MatrixFocusParameters : MatrixSettings, TensorSettings {
    u32 lensCurveCount = 0;
    std::array<u8, AF_MAX_NUM_SEARCH_POSITIONS> lensCurve = {};
    std::array<float, AF_MAX_NUM_SEARCH_POSITIONS> lensCurveSlope = {};
};

/// How the last selector and the last early-out rule came to their results.
struct MatrixFocusDebug {
    static constexpr std::size_t positions = 20;
    enum Kind : u32 { manyWindows, singleWindow, singleWindowOfTracking };

    // Matrix focus lists its valid windows by their peaks.
    PerPlace<u32> windowPeakPos = {};
    PerPlace<u8> windowWeightOut = {}, windowIndexOut = {};
    std::array<u16, positions> scanPosOut = {};
    PerPlace<std::array<u64, positions>> windowScores = {};
    u16 finalPosition = 0, numWindowsOut = 0, numPositionsOut = 0;
    s32 selectedWindow = 0;
    PerPlace<u8> windowValid = {};
    Kind selectorKind = manyWindows;
    PerFilter<PerPlace<u64>> windowQualityPerFilter = {};
    PerPlace<u32> windowFilter = {};
    PerFilter<u8> earlyOutFlagPerFilter = {}, earlyOutDropCountPerFilter = {};
    PerFilter<u64> earlyOutThresholdPerFilter = {};
    /// By sharpness_L1, by sharpness_L2, and by the extent less the confidence.
    std::array<PerPlace<double>, 3> blurQuality = {};
    std::array<u8, 2> blurEarlyOut = {}, blurDropCountOut = {};
    double blurEarlyOutTarget = 0;
};

/// What the selectors leave behind.
struct Selection {
    s32 windowID = -1;             ///< the window or tile that has decided
    PerPlace<u32> windowList = {}; ///< those that took part, the best first
    MatrixFocusDebug debug;
};

/// For a scan in which no window has a peak.
struct Fallback {
    s16 position = -1; ///< negative: the parameters' default
    bool used = false; ///< no qualified window backs the last result
};

/// A view of what the selectors need, made for one call. Positions of 0 mean: no peak.
struct Selector {
    Scan scan;
    const Frame& frame;
    const Weights& weights;
    const MatrixFocusParameters& params;
    bool adaptive; ///< a peak at either end of the scan is none
    bool flash;
    Selection& selection;
    Fallback& fallback;

    u16 matrixFocusLensPosition() const;
    u16 tensorFocusLensPosition() const;
    u16 tensorFocusLensPositionAFTiles(std::size_t grid) const;
    u16 tensorFocusLensPositionBlurM(std::size_t object) const;
    /// By the curves of the frame as a whole.
    u16 tensorSingleWinFocusLensPos() const;
    u16 tensorSingleWinFocusLensPosPeakTracking() const;
    /// By the mean edge count of 15 windows, without the one that has most. Another number of
    /// windows has no peak.
    u16 plintorFocusLensPosition() const;

    /// Whether enough of the weight has passed its peak.
    bool matrixFocusEarlyOut() const;
    bool tensorFocusEarlyOut() const;
    bool tensorBlurMSharpnessEarlyOut(std::size_t object) const;
    /// Whether what is measured, the whole frame or a face, has changed by more than this.
    bool SeesChange(u16 percent) const;

    /// Where the master camera's focus lies, if that is told, and else the parameters' default.
    u16 DefaultPosition() const;
    /// Whether a selector has found a peak that a qualified window backs.
    bool IsBacked(u16 position) const { return is_found(position) && !fallback.used; }
};

} // namespace aaa::focus
