#pragma once
// What the host can learn of a focus search beyond the AF section: the two debug sections of its
// block, and the whole history on its command. Rows are read as in rows.inc. What is free here
// before the core's rows and between them belongs to the filter's focus hint.
//
// Filters count as eAFFilter does. Of a scan, the sections have the first 16 steps.

#include "camera/records/blur_measure.h"
#include "camera/records/host_metadata.h"
#include "camera/records/owner.h"
#include "camera/records/statistics.h"
#include "camera/records/two_words.h"

enum eAFFilter : std::size_t {
    bayerY_3x3_f0,
    bayerY_3x3_f1,
    bayerY_15x3_bpf_f0,
    bayerY_15x3_bpf_f1,
    bayerY_hiir_f0,
    bayerY_viir_f0,
    rawGr_7x1_hfir,
    rawR_7x1_hfir,
    rawB_7x1_hfir,
    rawGb_7x1_hfir,
    AF_FILTERS
};
enum eAFBlurMeasure : std::size_t {
    sharpness_L1,
    sharpness_L2,
    blurConf,
    blurExtent,
    AF_BLUR_MEASURES
};
inline constexpr std::size_t AF_MAX_NUM_SEARCH_POSITIONS = 256;

struct sCIspAFScoreHistory {
    struct {
        TwoWords<std::uint64_t> score[AF_MAX_NUM_SEARCH_POSITIONS];
        std::uint8_t valid; ///< the window is in use
    } window[FE_NUM_AF_WINDOWS];
};
static_assert(sizeof(sCIspAFScoreHistory) == 16 * 2052);

/// One of the three positions of a direction probe.
struct sAFProbeResult {
    std::uint32_t position;
    TwoWords<std::uint64_t> score;
};

// clang-format off
#include "camera/records/rows.inc"

struct sCIspMetaDataSharedCBAFDebug {
    SECTION(sCIspMetaDataSharedCBAFDebug, CISP_META_DATA_CBAF_DEBUG);
    using sScore = TwoWords<u64>;
    using sReal = TwoWords<double>;
    FIXED(     0, focus, u32,            scanSteps);
    FIXED(     4, focus, u16[16],        scanPositions);
    FREE(     36, 1004);
    FIXED(  1004, focus, sScore[10],     weightedScores);
    FIXED(  1084, focus, sScore[10][16], windowScores);      ///< 0 for the excluded window
    FIXED(  2364, focus, u16,            minContrastPercent);
    FREE(   2366, 2368);
    FIXED(  2368, focus, sScore[10],     lastScores);        ///< at the end of the last activity
    FIXED(  2448, focus, sScore[10][16], weightedHistory);
    FIXED(  3728, focus, sScore[10][16][16], windowHistory); ///< by filter, window and step
    // The last selection, and the early-out rules.
    FIXED( 24208, focus, u32,            selectorKind);
    FIXED( 24212, focus, sScore[10][16], windowQuality);
    FIXED( 25492, focus, u32[16],        windowFilter);
    FIXED( 25556, focus, u8[10],         earlyOutFlags);
    FIXED( 25566, focus, u8[10],         earlyOutDropCounts);
    FIXED( 25576, focus, sScore[10],     earlyOutThresholds);
    FIXED( 25656, focus, u8,             newStats);
    FREE(  25657, 25660);
    FIXED( 25660, focus, float,          apsSensitivity);
    FIXED( 25664, focus, u8[6],          filterSets);        ///< of the statistics
    FREE(  25670, 28088);
    FIXED( 28088, focus, float[3],       defaultPositionInfo);
    FIXED( 28100, focus, u32,            roiRestartEnabled);
    FIXED( 28104, focus, s32[3],         bayerToLuma);
    FIXED( 28116, focus, float[6][16],   windowNoiseWeights);
    FIXED( 28500, focus, sScore,         scanStartTime);
    FIXED( 28508, focus, sScore,         scanEndTime);
    FIXED( 28516, focus, u32,            scanDurationUs);
    FIXED( 28520, focus, u32[16],        windowList);        ///< that took part, the best first
    FIXED( 28584, focus, float[5][16],   windowMeans);
    FIXED( 28904, focus, float[6][16],   windowCountPercent);
    FIXED( 29288, focus, u32[16],        windowNormalise);
    FIXED( 29352, focus, float[3][65],   gravity);           ///< x, y and z at each position
    FIXED( 30132, focus, float,          maxScanAngle);
    FIXED( 30136, focus, u32,            usedDefaultPosition);
    FIXED( 30140, focus, s32,            defaultPositionOverride);
    FREE(  30144, 30164);
    FIXED( 30164, focus, u16,            jitterGateLevel);
    FREE(  30166, 30168);
    FIXED( 30168, focus, u32,            lensCurveCount);
    FIXED( 30172, focus, u8[16],         lensCurve);
    FIXED( 30188, focus, float[16],      lensCurveSlope);
    FIXED( 30252, focus, u16,            qualityPercentile);
    FREE(  30254, 30256);
    FIXED( 30256, focus, u32,            trackingSpeedSelect);
    FIXED( 30260, focus, u32,            farMediumStep);
    // The direction probe.
    FIXED( 30264, focus, u32,            jitterStep);
    FIXED( 30268, focus, u16,            jitterLensPos);
    FREE(  30270, 30272);
    FIXED( 30272, focus, u32,            jitterDone);
    FIXED( 30276, focus, u32,            restartFromNear);
    FIXED( 30280, focus, u32,            restartFromFar);
    FIXED( 30284, focus, u32,            continueFromJitter);
    FIXED( 30288, focus, u32,            keepJitterPositions);
    FIXED( 30292, focus, u32,            skipFirstUpdate);
    FIXED( 30296, focus, s16,            jitterStepSize);
    FIXED( 30298, focus, u16,            jitterSpeedSteps);
    FIXED( 30300, focus, s16,            jitterDirection);
    FIXED( 30302, focus, u16,            scanStartPos);
    FIXED( 30304, focus, u16[5],         jitterPos);         ///< the last two are 0
    FREE(  30314, 30316);
    FIXED( 30316, focus, sReal[2][16],   jitterSlopes);      ///< of the two band-pass filters
    FIXED( 30572, focus, float[2][16],   jitterWinWeights);
    FIXED( 30700, focus, float[2][2],    jitterVotes);       ///< for each filter: against, and for
    FIXED( 30716, focus, sAFProbeResult[3], jitterResults);
    // The step rule.
    FIXED( 30752, focus, sScore,         stepLastB);
    FIXED( 30760, focus, sScore,         stepPrevB);
    FIXED( 30768, focus, sScore,         stepDiffB);
    FIXED( 30776, focus, sScore,         stepMaxB);
    FIXED( 30784, focus, s16,            minStepSize);
    FIXED( 30786, focus, s16,            resetStepSize);
    FIXED( 30788, focus, s16,            maxStepSize);
    FIXED( 30790, focus, s16,            stepSizeDelta);
    FIXED( 30792, focus, s16,            scanDirection);
    FIXED( 30794, focus, s16,            stepSize);
    FIXED( 30796, focus, s16,            fallingSlopeCount);
    FREE(  30798, 30800);
    FIXED( 30800, focus, u32,            stepShrinking);
    FIXED( 30804, focus, sScore[2],      blurRefs);
    FIXED( 30820, focus, u16,            fallingSlopeLimit);
    FREE(  30822, 30824);
    FIXED( 30824, focus, u32,            peakPassedTwice);
    FIXED( 30828, focus, sScore[2][3],   stepHist);
    FIXED( 30876, focus, s16[3],         stepHistPos);
    FIXED( 30882, focus, s16,            stepDist1);
    FIXED( 30884, focus, s16,            stepDist0);
    FREE(  30886, 30888);
    FIXED( 30888, focus, sReal[2],       slopes);
    FIXED( 30904, focus, sReal[2],       previousSlopes);
    FIXED( 30920, focus, sReal[2],       curvatures);
    FIXED( 30936, focus, sReal[2],       previousCurvatures);
    FIXED( 30952, focus, u32,            curvatureNotConcave);
    FIXED( 30956, focus, u32,            peakPassed);
    FIXED( 30960, focus, sScore[2][16][3], jitterScores);    ///< by filter, window and position
    // Only while tiles are scored: the grids as the statistics have them, and their history.
    FIXED( 31728, focus, u32,            afTileOutSelect);
    FIXED( 31732, focus, u32[4],         afRoiEnable);
    FIXED( 31748, focus, sAFDenseGrid,   denseGrid);
    FIXED( 31780, focus, sAFRoiMap,      afRoi);
    FIXED( 47316, focus, sScore[4][10][16][16], tileHistory); ///< by grid, filter, tile and step
};

struct sCIspMetaDataSharedBlurAFDebug {
    SECTION(sCIspMetaDataSharedBlurAFDebug, CISP_META_DATA_BLUR_AF_DEBUG);
    using sReal = TwoWords<double>;
    FREE(      0, 5104);
    // The step rule. Of three values: sharpness, extent and confidence.
    FIXED(  5104, focus, sReal[3],       blurLast);
    FIXED(  5128, focus, sReal[3],       blurPrev);
    FIXED(  5152, focus, sReal,          blurMaxL1);
    FIXED(  5160, focus, u16,            blurStepSize);
    FREE(   5162, 5164);
    FIXED(  5164, focus, u32,            blurCurvNotConcave);
    FIXED(  5168, focus, u32,            blurPeakPassed);
    FIXED(  5172, focus, sReal[3][3],    blurHist);          ///< L2, L1, extent less confidence
    FIXED(  5244, focus, sReal,          blurSlopeEC);
    FIXED(  5252, focus, sReal,          blurCurvEC);
    FIXED(  5260, focus, sReal,          prevBlurSlopeEC);
    FIXED(  5268, focus, sReal,          prevBlurCurvEC);
    FIXED(  5276, focus, sReal,          blurDiffL1);
    FIXED(  5284, focus, sReal,          blurECLineSlope);
    FIXED(  5292, focus, sReal,          blurECLineOffset);
    FIXED(  5300, focus, sReal,          blurECCrossPos);
    FIXED(  5308, focus, sReal[2],       blurRefValues);
    FIXED(  5324, focus, u16,            blurObjectId);
    FREE(   5326, 5328);
    FIXED(  5328, focus, sReal[4][16],   tileScores);        ///< that object's, in this frame
    FIELD(  5840, focus, u8[2],          earlyOut);          ///< by the two sharpness measures
    FIELD(  5842, focus, u8[2],          dropCounts);
    FIELD(  5844, focus, sReal[2],       earlyOutTarget);
    FREE(   5860, 5872);
    FIXED(  5872, focus, u8[3][sizeof(sBlurMLevel)], levels); ///< of the frame's sBlurMOutput
    FREE(  10288, 10336);
    FIXED( 10336, focus, u8,             useLvl);
    FREE(  10337, 10380);
    // By object, measure, tile and position.
    FIXED( 10380, focus, sReal[4][2][16][3],  jitterScores);
    FIXED( 13452, focus, sReal[4][4][16][16], tileHistory);
    FIXED( 46220, focus, sReal[4][4][16],     averageHistory);
};

#include "camera/records/rows_end.inc"
// clang-format on
