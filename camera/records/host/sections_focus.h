/*
 * Lays out what a focus search has measured and decided: two debug records with fixed positions,
 * and a table of scores for up to 256 lens positions in each window. The debug records keep the
 * samples, the means and bands made of them and the counters that led to a decision, so that it
 * can be followed afterwards. Rows of the focus hint and of the core alternate in blocks, and
 * similar names in different blocks are separate values. Array dimensions are plain numbers that
 * have to agree with the two enumerations, and the order of the indices differs between rows.
 */
#pragma once
// What the host can learn of a focus search beyond the AF section: the two debug sections of its
// block, and the whole history on its command. Rows are read as in rows.inc. The core and the
// filter's focus hint share both sections.
//
// Filters count as eAFFilter does. Of a scan, the sections have the first 16 steps.

#include "camera/records/focus/blur_measure.h"
#include "camera/records/host/metadata.h"
#include "camera/records/host/two_words.h"
#include "camera/records/owner.h"
#include "camera/records/statistics/statistics.h"

// The values are indices into the arrays of ten below, so their order is part of the layout. A new
// filter before AF_FILTERS would raise the count to 11, but the rows have 10 written out and would
// not grow with it.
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
// Indexes the dimensions of four in the blur rows. Rows with two or three values have orders of
// their own, given beside them, and must not be indexed with these.
enum eAFBlurMeasure : std::size_t {
    sharpness_L1,
    sharpness_L2,
    blurConf,
    blurExtent,
    AF_BLUR_MEASURES
};
// Bounds the whole history only; the arrays by step in the debug sections end after 16.
inline constexpr std::size_t AF_MAX_NUM_SEARCH_POSITIONS = 256;

// Holds a score for each position of each window, without the positions themselves. A window whose
// valid is 0 is not in use, and its scores mean nothing.
struct sCIspAFScoreHistory {
    struct {
        TwoWords<std::uint64_t> score[AF_MAX_NUM_SEARCH_POSITIONS];
        std::uint8_t valid; ///< the window is in use
    } window[FE_NUM_AF_WINDOWS];
};
// 256 scores of 8 bytes and the valid byte make 2,049, rounded up to 2,052 by an alignment of
// four. If a score were aligned to eight, a window would take 2,056 bytes and this would fail.
static_assert(sizeof(sCIspAFScoreHistory) == 16 * 2052);

/// One of the three positions of a direction probe.
struct sAFProbeResult {
    // Takes 4 + 8 = 12 bytes with no padding, as jitterResults relies on: three of them fill 30716
    // to 30752.
    std::uint32_t position;
    TwoWords<std::uint64_t> score;
};

// clang-format off
#include "camera/records/rows.inc"

// Most scores and reals here take 8 bytes but start on multiples of four only, such as totalWeight
// at 868. Plain 64-bit types in their place could bring padding and move everything after them.
struct sCIspMetaDataSharedCBAFDebug {
    SECTION(sCIspMetaDataSharedCBAFDebug, CISP_META_DATA_CBAF_DEBUG);
    using sScore = TwoWords<u64>;
    using sReal = TwoWords<double>;
    FIXED(     0, focus, u32,            scanSteps);
    FIXED(     4, focus, u16[16],        scanPositions);
    // The focus hint.
    FIXED(    36, focus, u32,            windowCount);
    FIXED(    40, focus, u8,             uniformWeights);
    FREE(     41, 44);
    FIXED(    44, focus, float[3],       newestGravity);
    FIXED(    56, focus, float[3],       previousGravity);
    // Being squares, the entries must be compared with a squared limit: a change of 0.1 is held as
    // 0.01. Their order is that of the ring, with motionIndex telling where it stands.
    FIXED(    68, focus, float[32],      motionRing);        ///< squared changes of gravity
    FIXED(   196, focus, u32,            motionIndex);
    FIXED(   200, focus, u8[8],          orientations);
    FIXED(   208, focus, u32,            orientationIndex);
    FIXED(   212, focus, u8,             orientation);
    FREE(    213, 216);
    FIXED(   216, focus, float,          stability);
    // The axis comes first, so one sample is spread over three rows: sample i is [0][i], [1][i]
    // and [2][i], 64 bytes apart. The later row gravity is arranged likewise, with 65 entries an
    // axis.
    FIXED(   220, focus, float[3][16],   gravityLog);
    FIXED(   412, focus, float,          hintScanAngle);
    FIXED(   416, focus, float,          scanAngleLimit);
    FIXED(   420, focus, u32,            gravityLogCount);
    // Both are relative: 150 with a deviation of 40 stands for 60. They are given separately
    // because the band may reach further on one side of the mean than on the other.
    FIXED(   424, focus, sScore[2],      scoreLimits);       ///< percent of the deviation, below and above
    FIXED(   440, focus, sScore[16],     scoreLow);
    FIXED(   568, focus, sScore[16],     scoreHigh);
    FIXED(   696, focus, sScore[16],     windowWeight);
    FIXED(   824, focus, u8,             referenceValid);
    FREE(    825, 828);
    FIXED(   828, focus, u32,            aeStableCount);
    FIXED(   832, focus, u32,            settleCount);
    FIXED(   836, focus, u32,            spareCount);        ///< 0
    FIXED(   840, focus, u32,            outOfBandCount);
    FIXED(   844, focus, float,          sustainedMotion);
    FIXED(   848, focus, float,          recentMotion);
    FIXED(   852, focus, u32,            aeStableFrames);
    FIXED(   856, focus, float,          totalGain);
    FIXED(   860, focus, u32,            outOfBandFrames);
    FIXED(   864, focus, float,          weightFraction);
    FIXED(   868, focus, sScore,         totalWeight);
    FIXED(   876, focus, sScore,         changedWeight);
    FIXED(   884, focus, u32,            positionCount);
    FIXED(   888, focus, u32,            lowestPosition);
    FIXED(   892, focus, u32,            highestPosition);
    FIXED(   896, focus, u32,            scanStart);
    FIXED(   900, focus, u32,            scanEnd);
    FIXED(   904, focus, u32,            secondStart);
    FIXED(   908, focus, u32,            macroFreeStart);
    FIXED(   912, focus, u8,             includeEnd);
    FREE(    913, 914);
    FIXED(   914, focus, u16[5],         matrixSettings);
    // One byte an entry, unlike the 16-bit scanPositions, so values end at 255 and the two arrays
    // can't be copied onto each other.
    FIXED(   924, focus, u8[16],         searchPositions);
    FIXED(   940, focus, u8,             linearSpacing);
    FREE(    941, 944);
    // Describes a spacing made of two straight pieces that meet at the knee.
    FIXED(   944, focus, float[3],       spacing);           ///< knee, first and second slope
    FIXED(   956, focus, u8[4],          marks);             ///< refocus, 0, to pass on, received
    FIXED(   960, focus, u32,            constant85);
    FIXED(   964, focus, u8,             constant0);
    FREE(    965, 968);
    // -1 marks the absence of an identifier, since 0 could be taken for a real one.
    FIXED(   968, focus, s32[2],         noIdentifiers);     ///< -1
    FIXED(   976, focus, sScore[2],      noTimes);           ///< 0
    FIXED(   992, focus, u8,             seen);
    FREE(    993, 994);
    FIXED(   994, focus, s16,            requestSum);
    FIXED(   996, focus, u32,            mutedFrames);
    FIXED(  1000, focus, u32,            mutedFrameLimit);
    // The core.
    FIXED(  1004, focus, sScore[10],     weightedScores);
    FIXED(  1084, focus, sScore[10][16], windowScores);      ///< 0 for the excluded window
    FIXED(  2364, focus, u16,            minContrastPercent);
    FREE(   2366, 2368);
    FIXED(  2368, focus, sScore[10],     lastScores);        ///< at the end of the last activity
    // By filter and then by step, although its size is that of windowScores, whose second index is
    // the window. Swapping the two would still compile and stay in bounds.
    FIXED(  2448, focus, sScore[10][16], weightedHistory);
    // Filter 9, window 2 and step 5 are element 9 * 256 + 2 * 16 + 5 = 2,341, at byte 3728 + 2,341
    // * 8 = 22,456.
    FIXED(  3728, focus, sScore[10][16][16], windowHistory); ///< by filter, window and step
    // The last selection, and the early-out rules.
    FIXED( 24208, focus, u32,            selectorKind);
    FIXED( 24212, focus, sScore[10][16], windowQuality);
    FIXED( 25492, focus, u32[16],        windowFilter);
    // The flags and the counts take ten bytes each, so the thresholds start at 25576, a multiple
    // of four, with no free bytes between.
    FIXED( 25556, focus, u8[10],         earlyOutFlags);
    FIXED( 25566, focus, u8[10],         earlyOutDropCounts);
    FIXED( 25576, focus, sScore[10],     earlyOutThresholds);
    FIXED( 25656, focus, u8,             newStats);
    FREE(  25657, 25660);
    FIXED( 25660, focus, float,          apsSensitivity);
    FIXED( 25664, focus, u8[6],          filterSets);        ///< of the statistics
    FREE(  25670, 25672);
    // The focus hint.
    FIXED( 25672, focus, sScore,         scoreFloor);        ///< percent of the mean
    FIXED( 25680, focus, float[3],       lumaLimits);
    // Seven samples for each window lie next to each other, so a window's mean can be taken over
    // one contiguous run. lumaSamples has the same arrangement in floats.
    FIXED( 25692, focus, sScore[16][7],  scoreSamples);
    FIXED( 26588, focus, sScore[16],     scoreMean);
    FIXED( 26716, focus, sScore[16],     scoreReference);
    FIXED( 26844, focus, float,          scoreTolerance);
    FIXED( 26848, focus, float[16][7],   lumaSamples);
    FIXED( 27296, focus, float[16],      lumaMean);
    FIXED( 27360, focus, float[16],      lumaReference);
    FIXED( 27424, focus, float,          lumaTolerance);
    FIXED( 27428, focus, sScore[16],     scoreBandMean);
    FIXED( 27556, focus, sScore[16],     scoreDeviation);
    FIXED( 27684, focus, float[16],      lumaBandMean);
    FIXED( 27748, focus, float[16],      lumaDeviation);
    FIXED( 27812, focus, float[16],      lumaLow);
    FIXED( 27876, focus, float[16],      lumaHigh);
    FIXED( 27940, focus, u32,            settleFrames);
    FIXED( 27944, focus, u32,            scoreStableCount);
    FIXED( 27948, focus, u32,            lumaStableCount);
    FIXED( 27952, focus, u32,            lux);
    FIXED( 27956, focus, sScore,         scoreStableWeight);
    FIXED( 27964, focus, sScore,         lumaStableWeight);
    FIXED( 27972, focus, float,          qualityFloor);
    FIXED( 27976, focus, u32,            bestPosSelectMode);
    FIXED( 27980, focus, u32,            narrowToPhase);
    FIXED( 27984, focus, float,          motionThreshold);
    FIXED( 27988, focus, u32,            flashSetUp);
    FIXED( 27992, focus, float[2],       restrictedRange);   ///< near and far
    FIXED( 28000, focus, u32,            restricted);
    FIXED( 28004, focus, sScore[2],      hintScanTimes);
    FIXED( 28020, focus, u32,            hintScanUs);
    FIXED( 28024, focus, sScore[2],      lockTimes);
    FIXED( 28040, focus, u32,            lockUs);
    FIXED( 28044, focus, sScore,         pauseTime);
    FIXED( 28052, focus, u32,            pauseUs);           ///< since the end of the scan
    FIXED( 28056, focus, u32,            gravityLogAtReference);
    FIXED( 28060, focus, u32,            frameRate);
    FIXED( 28064, focus, sScore[2],      startTimes);        ///< of the hint, and of its search
    FIXED( 28080, focus, u32,            startUs);
    FIXED( 28084, focus, u32,            mutedAtStart);
    // The core.
    FIXED( 28088, focus, float[3],       defaultPositionInfo);
    FIXED( 28100, focus, u32,            roiRestartEnabled);
    FIXED( 28104, focus, s32[3],         bayerToLuma);
    // The first dimension is 6 here and in windowCountPercent but 5 in windowMeans, so one loop
    // bound doesn't serve all three.
    FIXED( 28116, focus, float[6][16],   windowNoiseWeights);
    FIXED( 28500, focus, sScore,         scanStartTime);
    FIXED( 28508, focus, sScore,         scanEndTime);
    FIXED( 28516, focus, u32,            scanDurationUs);
    // The index is a rank and the value a window, the reverse of the arrays by window around it.
    // The best window's mean is thus found with windowList[0] as the second index of windowMeans.
    FIXED( 28520, focus, u32[16],        windowList);        ///< that took part, the best first
    FIXED( 28584, focus, float[5][16],   windowMeans);
    FIXED( 28904, focus, float[6][16],   windowCountPercent);
    FIXED( 29288, focus, u32[16],        windowNormalise);
    FIXED( 29352, focus, float[3][65],   gravity);           ///< x, y and z at each position
    FIXED( 30132, focus, float,          maxScanAngle);
    FIXED( 30136, focus, u32,            usedDefaultPosition);
    FIXED( 30140, focus, s32,            defaultPositionOverride);
    FIXED( 30144, focus, u32,            sizeSimilarity);    ///< these four are the focus hint's
    FIXED( 30148, focus, sReal,          targetBandFactor);
    FIXED( 30156, focus, u32,            targetFramesMultiplier);
    FIXED( 30160, focus, u32,            sizeSimilar);
    FIXED( 30164, focus, u16,            jitterGateLevel);
    FREE(  30166, 30168);
    // Tells how many entries of lensCurve and lensCurveSlope count; it has to stay within their
    // 16.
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
    // The probe has three positions, in entries 0 to 2. A loop over all five would take the two
    // zeros for lens positions.
    FIXED( 30304, focus, u16[5],         jitterPos);         ///< the last two are 0
    FREE(  30314, 30316);
    // The first index is 0 or 1 and not a value of eAFFilter, where the band-pass filters are 2
    // and 3.
    FIXED( 30316, focus, sReal[2][16],   jitterSlopes);      ///< of the two band-pass filters
    FIXED( 30572, focus, float[2][16],   jitterWinWeights);
    // jitterVotes[1][0] is what the second filter has against, and jitterVotes[1][1] what it has
    // for.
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
    // Three points for each of two series, with their positions in stepHistPos. Three are the
    // least from which a curvature can be had: two neighbouring slopes and the change between
    // them.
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
    // This type and the one before come from the statistics, and their sizes fix where tileHistory
    // starts. Growing either there breaks the positions here.
    FIXED( 31780, focus, sAFRoiMap,      afRoi);
    // The largest array of the record: 4 * 10 * 16 * 16 scores of 8 bytes are 81,920 bytes. It is
    // meaningful only if tiles were scored, so a reader has to establish that first.
    FIXED( 47316, focus, sScore[4][10][16][16], tileHistory); ///< by grid, filter, tile and step
};

struct sCIspMetaDataSharedBlurAFDebug {
    SECTION(sCIspMetaDataSharedBlurAFDebug, CISP_META_DATA_BLUR_AF_DEBUG);
    using sReal = TwoWords<double>;
    using sWeight = TwoWords<u64>;
    // Holds 112 samples, 16 means and 16 references, 144 reals or 1,152 bytes. Three of them fill
    // 48 to 3504, so another sample a window would move every later row.
    struct sSeries {
        sReal samples[16][7], mean[16], reference[16];
    };
    // The focus hint. Of three values: extent less confidence, sharpness L1 and L2.
    FIXED(     0, focus, u32,            hintValid);
    FIXED(     4, focus, u32,            blurFocus);
    FIXED(     8, focus, sReal[5],       limits);
    FIXED(    48, focus, sSeries[3],     metrics);
    // The middle index chooses the mean or the deviation and the last one the window. bands has
    // the same shape, but there the middle index chooses the low or the high end.
    FIXED(  3504, focus, sReal[3][2][16], bandMoments);      ///< mean and deviation
    FIXED(  4272, focus, sReal[3][2][16], bands);            ///< low and high
    FIXED(  5040, focus, u32[3],         stableCounts);
    FIXED(  5052, focus, sWeight[3],     changedWeight);
    FIXED(  5076, focus, sWeight[3],     stableWeight);
    FIXED(  5100, focus, u32,            motionSeen);
    // The step rule. Of three values: sharpness, extent and confidence.
    FIXED(  5104, focus, sReal[3],       blurLast);
    FIXED(  5128, focus, sReal[3],       blurPrev);
    FIXED(  5152, focus, sReal,          blurMaxL1);
    FIXED(  5160, focus, u16,            blurStepSize);
    FREE(   5162, 5164);
    FIXED(  5164, focus, u32,            blurCurvNotConcave);
    FIXED(  5168, focus, u32,            blurPeakPassed);
    // The order is the reverse of that in metrics: L2 is 0 here and 2 there, and extent less
    // confidence is 2 here and 0 there.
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
    // By measure and then by tile, for the object in blurObjectId alone; the object is therefore
    // no index. tileHistory has all four objects, with the object first.
    FIXED(  5328, focus, sReal[4][16],   tileScores);        ///< that object's, in this frame
    // Only the two sharpness measures can end the search early, so these rows have two entries and
    // not one for each of the four measures.
    FIELD(  5840, focus, u8[2],          earlyOut);          ///< by the two sharpness measures
    FIELD(  5842, focus, u8[2],          dropCounts);
    FIELD(  5844, focus, sReal[2],       earlyOutTarget);
    FREE(   5860, 5872);
    // The levels are kept as bytes, so their type brings no alignment into the record. Copy a
    // level out before using its members. The three fill 4,416 bytes, which makes a level 1,472;
    // any other size would miss the free bytes at 10288.
    FIXED(  5872, focus, u8[3][sizeof(sBlurMLevel)], levels); ///< of the frame's sBlurMOutput
    FREE(  10288, 10336);
    FIXED( 10336, focus, u8,             useLvl);
    FREE(  10337, 10380);
    // By object, measure, tile and position.
    FIXED( 10380, focus, sReal[4][2][16][3],  jitterScores);
    // 4 * 4 * 16 * 16 reals take 32,768 bytes and end at 46220. The measure has four values here
    // but two in jitterScores, so the two arrays can't share a loop over it.
    FIXED( 13452, focus, sReal[4][4][16][16], tileHistory);
    // By object, measure and step: the tile is the index that averaging has removed.
    FIXED( 46220, focus, sReal[4][4][16],     averageHistory);
};

#include "camera/records/rows_end.inc"
// clang-format on
