/*
 * Fixes the byte layout of three records shared with the host, so that a value is found by its
 * position alone. A row gives position, owner, type and name; position plus size leads to the next
 * row, and FREE spans cover the bytes between. Rows of several owners are interleaved within a
 * record, so none of the three belongs to one owner as a whole. Nothing here runs or converts:
 * units, fraction bits and validity marks must be honoured by whoever writes or reads a row. The
 * records have to stay between rows.inc and rows_end.inc, which frame the row notation.
 */
#pragma once
// The sections of the host's block for exposure, focus and white balance.
// Rows are read as in rows.inc; positions count from the section's start.

#include "camera/records/geometry.h"
#include "camera/records/host/metadata.h"
#include "camera/records/host/two_words.h"
#include "camera/records/owner.h"
#include "camera/records/white_balance/result.h"

// clang-format off
#include "camera/records/rows.inc"

// The exposure of the frame itself is mostly in the rows of capture, and what was measured and
// decided in those of exposure. A row that changes its size moves all rows after it, so a new
// value has to go into FREE bytes that are large enough and suitably aligned.
struct sCIspMetaDataSharedAE {
    SECTION(sCIspMetaDataSharedAE, CISP_META_DATA_AE);
    FIXED(    0, capture,  u32, exposureTime);        ///< µs
    FIXED(    4, capture,  u16, gainAnalog);
    FIXED(    6, capture,  u16, gainDigi);            ///< with the black level's range gain
    FIXED(    8, capture,  u16, gainSensor);
    FIXED(   10, exposure, u16, aeValid);
    // Four single bytes fill 12 to 15, so aeStable starts on a multiple of four without a gap.
    FIXED(   12, capture,  u8,  bracketingCapture);
    FIXED(   13, capture,  u8,  bracketIndex);
    FIXED(   14, capture,  u8,  firstBracket);
    FIXED(   15, capture,  u8,  lastBracket);
    FIXED(   16, exposure, u32, aeStable);
    // A frequency of 100 Hz is held as 100 * 65,536 = 6,553,600, so fractions of a hertz survive.
    FIXED(   20, exposure, u32, flickerFreq);          ///< Hz, 16 fraction bits
    FIXED(   24, exposure, u32, flickerFreqChanged);
    FIXED(   28, exposure, u32, sceneBrightness);
    FIXED(   32, exposure, u32, targetBrightness);
    FIXED(   36, exposure, u32, luxLevel);
    FIXED(   40, exposure, u32, sceneCenterAvg);
    FIXED(   44, exposure, u32, sceneBrightMask);
    FIXED(   48, exposure, u32, sceneAvg);
    FIXED(   52, exposure, u32, sceneBrightWeight);
    FIXED(   56, exposure, u32, sceneReserved);
    // The entry for column x and row y is y * numTilesX + x: with 16 tiles a row, column 3 of row
    // 2 is entry 35. The stride is not a constant of the layout, so it must be taken from the same
    // record as the map.
    FIXED(   60, exposure, u8[512], sceneWeights);     ///< all maps have numTilesX entries a row
    FIXED(  572, exposure, u32, exposureMode);
    FIXED(  576, exposure, u32, exposureAtLimit);
    FIXED(  580, exposure, u32, atMaxFrame);
    FIXED(  584, exposure, u32, gainCapped);
    FIXED(  588, exposure, u16, exposureBias);
    FIXED(  590, exposure, u16, meteringMode);
    // The product of the two counts has to stay within the 512 entries of a map; 32 by 16 just
    // fits. Entries beyond the product belong to no tile.
    FIXED(  592, exposure, u8, numTilesX);
    FIXED(  593, exposure, u8, numTilesY);
    FIXED(  594, exposure, u16, tileLumaValid);
    FIXED(  596, exposure, u16[512], tileLuma);
    FIXED( 1620, exposure, u32[12], fdExposureDebug);  ///< sFDAEExposureDebugParams
    // Position 1668 is no multiple of eight, so a plain 64-bit integer could bring padding and
    // move the rows behind it. A reader must widen the high word before shifting it by 32: low 5
    // and high 1 give 4,294,967,301.
    FIXED( 1668, exposure, u32[2], prevEIT);           ///< low word first
    FIXED( 1676, exposure, u32, prevSceneBrightness);
    FIXED( 1680, exposure, u32, aeSuspended);
    FIXED( 1684, exposure, u16, aeMode);
    FIXED( 1686, exposure, u16, aeLockEITRatio);
    FIXED( 1688, exposure, u32[2], aeLockRefEIT);
    FIXED( 1696, exposure, s32, brightness);
    FIXED( 1700, capture,  u32, ev0Ratio);
    FIXED( 1704, exposure, u32, maxTileLumaChange);
    FIXED( 1708, capture,  u32, exposureBiasId);
    FIXED( 1712, capture,  u32, manualExposureParam);
    FIXED( 1716, capture,  u16, oneShot);
    FREE(  1718, 1720);
    FIXED( 1720, exposure, u32, luxLevelLow);
    FIXED( 1724, exposure, u32, luxLevelHigh);
    FIXED( 1728, capture,  u32, bracketingExpRatio);
    FIXED( 1732, capture,  u8,  bracketMode);
    FREE(  1733, 1736);
    // This time and the three gains after it repeat the order and widths of the first four rows,
    // from 1736 instead of 0. They are a second set and don't replace the first.
    FIXED( 1736, capture,  u32, sifrTime);            ///< µs
    FIXED( 1740, capture,  u16, sifrGainAnalog);
    FIXED( 1742, capture,  u16, sifrGainDigi);
    FIXED( 1744, capture,  u16, sifrGainSensor);
    FREE(  1746, 1748);
    // The 55 words take 220 bytes and end at 1968. bodyDebugLast is not their neighbour but stands
    // at 1988, so a loop over 56 words would run into photometerFlickerFreq.
    FIXED( 1748, exposure, u32[55], bodyDebug);
    FIXED( 1968, exposure, u32[2], photometerFlickerFreq);
    FIXED( 1976, exposure, u16[2], photometerFlickerA);
    FIXED( 1980, exposure, u16[2], photometerFlickerB);
    FIXED( 1984, exposure, u16, photometerStatus);
    FREE(  1986, 1988);
    FIXED( 1988, exposure, u32, bodyDebugLast);
    FIXED( 1992, exposure, u32, faceCount);
    FIXED( 1996, exposure, u32, flashOffBrightness);
    FIXED( 2000, exposure, u32, flashOffLux);
    FIXED( 2004, exposure, u32, preFlashBrightness);
    FIXED( 2008, exposure, u32, preFlashLux);
    FIXED( 2012, exposure, u32, mainFlashLux);
    FIXED( 2016, exposure, u32, mainFlashTargetAdj);
    FIXED( 2020, exposure, u32, mainFlashTargetLux);
    FIXED( 2024, exposure, u32, flashOffFaceCount);
    FIXED( 2028, exposure, s32, motionA);
    FIXED( 2032, exposure, s32, motionB);
    // An entry of 256 is a quarter. Two bytes are needed, since the whole, 1,024, doesn't fit in
    // one.
    FIXED( 2036, exposure, u16[512], flashFraction);   ///< of 1,024
    FIXED( 3060, capture,  s32, bracketEV);
    FIXED( 3064, exposure, u32, slowSyncActive);
    FIXED( 3068, exposure, s32, slowSyncExposureUs);
    FIXED( 3072, exposure, s32, slowSyncExposure2Us);
    FIXED( 3076, exposure, u32, slowSyncGain);
    FIXED( 3080, exposure, s32, ssAmbientLux);         ///< these four in thousandths
    FIXED( 3084, exposure, s32, ssSalientAmbientLux);
    FIXED( 3088, exposure, s32, ssFlashLux);
    FIXED( 3092, exposure, s32, ssSalientFlashLux);
    FIXED( 3096, exposure, s32, ssGainA);
    // The word has two meanings, so it can't be taken for a gain without knowing whether slow sync
    // was refused.
    FIXED( 3100, exposure, s32, ssGainB);              ///< or why slow sync was refused
    FIXED( 3104, exposure, s32, ssExcessA);
    FIXED( 3108, exposure, s32, ssExcessB);
    FIXED( 3112, exposure, u32, sceneClassValue);
    FIXED( 3116, exposure, u16, stageConfidence);      ///< thousandths
    FIXED( 3118, exposure, u16, fdExposureState);
    FIXED( 3120, exposure, u16[3], fdExposureOut);     ///< the stage's average, weight and count
    FREE(  3126, 3128);
    // The four irValue rows are scattered and not alike: this one is signed and owned by capture,
    // the others are unsigned and owned by exposure. They can't be read as an array.
    FIXED( 3128, capture,  s32, irValueA);
    FIXED( 3132, capture,  u32, strobePattern);
    FIXED( 3136, exposure, u32, irValueB);
    FIXED( 3140, exposure, u16[512], flashOffTileLuma);
    FIXED( 4164, exposure, u16[512], preFlashTileLuma);
    FIXED( 5188, exposure, u32, irValueC);
    // The mark for no face reads as -1.0 once it is scaled, so it has to be tested before the
    // value enters a sum or a ratio. An illumination of 2.5 is held as 2,500.
    FIXED( 5192, exposure, s32, ssFaceOffLux);         ///< thousandths; -1,000 without a face
    FIXED( 5196, exposure, s32, ssFacePreLux);
    FIXED( 5200, exposure, u32, flashRequestParam);
    FIXED( 5204, capture,  u32, faceLight);           ///< the strobe pattern while faces are wanted, else 0
    FIXED( 5208, exposure, u32, irValueD);
    FIXED( 5212, exposure, u32, mainFlashCenterLux);
    FIXED( 5216, history,  u32, flashOutput);         ///< 1 or 2: which still of a flash frame this is
    FIXED( 5220, history,  u32, redEyePass);
    // A ratio of 1.5 is held as 384, and 256 leaves the size as it is.
    FIXED( 5224, capture,  s16, scaleRatio);          ///< 8 fraction bits
    FREE(  5226, 5252);
    // A 32-bit companion to the 16-bit gainDigi at position 6, which can't hold more than 65,535.
    FIXED( 5252, capture,  u32, gainDigi32);
    FIXED( 5256, capture,  u32, gainFactor32);
};

struct sCIspMetaDataSharedAF {
    SECTION(sCIspMetaDataSharedAF, CISP_META_DATA_AF);
    using sScore = TwoWords<u64>;
    // A score has 64 bits but is placed on multiples of four: earlyOutThreshold starts at 12 and
    // ends at 20. With the alignment of a plain 64-bit integer it would move to 16, and the rest
    // with it.
    FIXED(    0, focus,   sScore,     weightedScore);
    FIXED(    8, focus,   u16,        reportedPosition);   ///< the one that the score belongs to
    FIXED(   10, focus,   u16,        bestPosition);
    FIXED(   12, focus,   sScore,     earlyOutThreshold);
    FIXED(   20, focus,   u16,        earlyOutEnable);
    FIXED(   22, focus,   u16,        oneShotBusy);
    FIXED(   24, focus,   u16,        focusRunning);
    FIXED(   26, capture, u16,        lensPosition);
    // A zero here may mean that the window is excluded and not that it lacks contrast. The
    // excluded window has its own score and index in excludedWindowScore and excludedWindowIndex,
    // so a sum over this array leaves it out.
    FIXED(   28, focus,   sScore[16], windowScores);       ///< 0 for the excluded window
    FREE(   156, 168);
    FIXED(  168, focus,   u32[16][4], windowStatistics);
    FIXED(  424, capture, u8,         updatePending);
    FREE(   425, 426);
    FIXED(  426, focus,   u16,        peakTrackingActive);
    FIXED(  428, focus,   u16,        coreFocusMode);      ///< 1: matrix mode
    FIXED(  430, focus,   u16[3],     matrixSettings);
    // A reader of the arrays by step has to stop at 16 even if the count is higher: of a scan with
    // 20 steps, the last four have no entries.
    FIXED(  436, focus,   u32,        scanSteps);
    // The first 16 steps of the scan.
    FIXED(  440, focus,   u16[16],    scanPositions);
    // Step 5 of window 2 is element 2 * 16 + 5 = 37, at byte 472 + 37 * 8 = 768. Its lens position
    // is scanPositions[5].
    FIXED(  472, focus,   sScore[16][16], windowHistory);  ///< by window, then by step
    FIXED( 2520, focus,   u32[16],    windowPeakPositions);
    FIXED( 2584, focus,   u16,        finalPosition);
    FIXED( 2586, focus,   u16,        numWindows);
    FIXED( 2588, focus,   sScore[16], weightedHistory);
    FIXED( 2716, capture, u8,         focusMode);          ///< as the host has asked
    FREE(  2717, 2720);
    FIXED( 2720, focus,   u16,        pdafContinuous);
    FIXED( 2722, focus,   u16,        scoresValid);
    FIXED( 2724, capture, u32,        focusTargetIndex);
    FIXED( 2728, focus,   u32,        focusStatus);        ///< eAFStatus
    FIXED( 2732, focus,   u8,         continuousFocus);
    FIXED( 2733, focus,   u8,         pdafActive);
    FIXED( 2734, focus,   u8,         roiRestartDone);
    FREE(  2735, 2736);
    FIXED( 2736, focus,   u32,        activity);           ///< eAFActivity
    FIXED( 2740, focus,   u32,        pdafState);
    // The sign carries the direction, so the value must not be read as unsigned: -6 is one and a
    // half lens codes the negative way.
    FIXED( 2744, focus,   s16,        pdafDefocus);        ///< quarters of a lens code
    FIXED( 2746, focus,   u16,        pdafWord);
    FIXED( 2748, focus,   u32,        previousActivity);
    FIXED( 2752, focus,   sScore,     excludedWindowScore);
    FIXED( 2760, focus,   u16,        excludedWindowIndex);
    // Goes with lastScore. The two describe an activity that is over, and must not be mixed with
    // reportedPosition and weightedScore.
    FIXED( 2762, focus,   u16,        lastPosition);       ///< where the last activity has ended
    FIXED( 2764, focus,   sScore,     lastScore);
    FIXED( 2772, focus,   u16,        manualActive);
    FREE(  2774, 2776);
    FIXED( 2776, focus,   u32,        focusNowRequest);    ///< the last that is complete
    FIXED( 2780, focus,   u16[5],     roiSnapshot);
    FREE(  2790, 2792);
    FIXED( 2792, focus,   s32,        selectedWindow);
    FIXED( 2796, focus,   u8[16],     windowIndices);
    FIXED( 2812, focus,   u8[16],     windowWeights);
    FIXED( 2828, focus,   u8[16],     windowValid);
    FREE(  2844, 3100);
    FIXED( 3100, focus,   s32,        slaveWindow);
    FREE(  3104, 3360);
    FIXED( 3360, focus,   s32,        regionType);
    // A rectangle takes 8 bytes, so three end at 3388. Being fractions of the frame, the
    // coordinates have to be multiplied by its size and divided by 1,000: 250 of a width of 4,000
    // pixels is pixel 1,000.
    FIXED( 3364, focus,   sRect16[3], focusRegions);       ///< thousandths of the frame
    FIXED( 3388, focus,   u16,        metaDataValid);
    FIXED( 3390, capture, u16,        logicalPosition);
    FIXED( 3392, lens,    u8,         thermalShutdown);    ///< the actuator has had one since the last frame
    FREE(  3393, 3394);
    FIELD( 3394, history, u16,        late);               ///< the lens control wasn't done in time
    FIXED( 3396, focus,   sScore[16], rawWindowScores);    ///< of the filter on Gb
    FIXED( 3524, focus,   sRect16[16], windows);           ///< thousandths of the frame
};

// Four owners write among each other here: white balance, shading, the algorithm control and the
// history. Scales change from row to row as well, so two values may be compared only after their
// fraction bits are matched.
struct sCIspMetaDataSharedAWB {
    SECTION(sCIspMetaDataSharedAWB, CISP_META_DATA_AWB);
    FIXED(    0, white_balance, u16,     filled);
    FIXED(    2, white_balance, u16,     useTileHistogram);
    FIXED(    4, white_balance, u16,     stable);
    FIXED(    6, algorithm_control, u16, gamutRatio);          ///< of the tone tables
    FIXED(    8, white_balance, u32,     cct);                 ///< kelvin
    FIXED(   12, white_balance, u16[3],  wbGain);              ///< red, green, blue, as are all gains here
    FIXED(   18, white_balance, u16[3],  secondGain);
    FIXED(   24, white_balance, s16[9],  ccm);
    FIXED(   42, white_balance, u16[2],  colorCalGain);
    FIXED(   46, white_balance, u16,     snowSceneHint);
    FIXED(   48, white_balance, u32,     zero);
    FIXED(   52, white_balance, u32,     relEntropyQ12);
    FIXED(   56, white_balance, u32,     sceneLux);
    FIXED(   60, shading,       u32,     alsOn);               ///< the shading's rows are those of sLSCState
    FIXED(   64, shading,       u32,     alsCct);
    FIXED(   68, white_balance, u16,     lockWP);
    FREE(    70, 72);
    // Two cases set this, a lock that is held and a bracket that follows its reference frame, so
    // it alone doesn't prove that a lock was asked for. lockWP is a separate row with another
    // owner.
    FIXED(   72, history,       u32,     locked);              ///< it is held, or that of the bracket's reference frame
    FIXED(   76, shading,       u32,     lscModulationEnable);
    FIXED(   80, shading,       u16,     lscBrightness);
    FIXED(   82, shading,       u16,     lscModulationMode);
    FIXED(   84, shading,       u32,     lscStrength);
    FIXED(   88, shading,       u32,     lscModulationSuspend);
    FIXED(   92, white_balance, u32,     ambientLux);
    FIXED(   96, white_balance, u32[4],  rawHistMean);
    FIXED(  112, white_balance, u16,     wpValid);             ///< some frame has had enough grey
    FIXED(  114, white_balance, s16,     pixelFilterBlendQ8);
    // With 8 fraction bits, 256 stands for one and 64 for a quarter.
    FIXED(  116, white_balance, s16,     ccmDesatQ8);
    FIXED(  118, white_balance, u16,     fdAssistState);
    FIXED(  120, white_balance, s32,     fdMixWeightQ8);
    FIXED(  124, white_balance, u32[4],  fdFace);
    FIXED(  140, white_balance, u16[3],  grayWorldGain);
    FIXED(  146, white_balance, u16,     valid);
    FIXED(  148, algorithm_control, u32[2], manualTags);       ///< the host's, of its manual gains and of its manual temperature
    FIXED(  156, white_balance, u32,     sceneLuxLow);
    FIXED(  160, white_balance, u32,     sceneLuxHigh);
    FIXED(  164, white_balance, u32,     ambientLuxLow);
    FIXED(  168, white_balance, u32,     ambientLuxHigh);
    FIXED(  172, white_balance, u16[3],  illuminantRGB);
    FIXED(  178, shading,       u8,      lscSplit);
    FIXED(  179, white_balance, u8,      rgbColorspace);
    // Only with faces. Fractions have 8 bits.
    FIXED(  180, white_balance, u16,     fdHistoryValid);
    FIXED(  182, white_balance, s16,     fdTimes);
    FIXED(  184, white_balance, u16,     skinColorCount);
    FIXED(  186, white_balance, s16,     skinSpread);
    FIXED(  188, white_balance, s16,     minLutDistance);
    FIXED(  190, white_balance, s16,     overlapRatio);
    FIXED(  192, white_balance, s16[2],  skinPoint);
    FIXED(  196, white_balance, s16[2],  skinWhitePoint);
    // For every frame again.
    FIXED(  200, white_balance, s32[2],  wpRawQ12);
    FIXED(  208, shading,       s16[16], als2History);
    FIXED(  240, shading,       s16[16], als2Ages);
    FIXED(  272, shading,       u32,     alsMethod);
    // One such record takes 344 - 276 = 68 bytes. The array slaves has three of them, and 608 + 3
    // * 68 = 812 is where its free bytes start, so a change of that type moves rows in both
    // places.
    FIXED(  276, white_balance, sSlaveCameraColors, otherCamera); ///< of a synchronised pair
    FIXED(  344, shading,       u32,     lscNormSelect);
    // The entries lie in the order of the ring and not of age; sceneHintIndex is needed to tell
    // where it stands. A step past entry 31 goes back to 0.
    FIXED(  348, white_balance, u16[32], sceneHintRing);
    FIXED(  412, white_balance, u16,     sceneHintIndex);
    FREE(   414, 415);
    FIXED(  415, white_balance, u8,      flickerStatus);
    FIXED(  416, white_balance, s32[3],  flickerValue);        ///< 16 fraction bits
    // The photometer: each triple is now, mean and deviation.
    FIXED(  428, white_balance, u32[3],  irRatio);             ///< 16 fraction bits
    // Element 0 is the present value, 1 the mean and 2 the deviation, so the three must not be
    // averaged or searched for a maximum.
    FIXED(  440, white_balance, u32[3],  waveConf);            ///< likewise
    FIXED(  452, white_balance, u32[3],  freqConf);
    FIXED(  464, white_balance, u32[3],  luxSqrt);
    FIXED(  476, white_balance, u32,     dayS);                ///< 16 fraction bits
    FIXED(  480, white_balance, u32,     lightS);              ///< likewise
    FREE(   484, 548);
    FIXED(  548, white_balance, s16,     skinWeight);          ///< 8 fraction bits, as have the next two
    // wpRawQ12 has 12 fraction bits and this has 8: a coordinate of 1.5 is 6,144 there and 384
    // here. Shift the raw one right by 4 before comparing them.
    FIXED(  550, white_balance, s16[2],  wpFinal);
    FIXED(  554, white_balance, u16,     skinCCMDesatFactor);
    FIXED(  556, white_balance, u16[3],  skinOnlyGains);
    FIXED(  562, white_balance, u16,     flashWPActive);
    FIXED(  564, white_balance, u16[3],  flashGains);
    FREE(   570, 604);
    FIXED(  604, white_balance, u8[3],   slaveChannelId);
    FIXED(  607, white_balance, u8,      slaveCount);
    // Has room for three cameras, as has slaveChannelId, so slaveCount must not exceed 3.
    FIXED(  608, white_balance, sSlaveCameraColors[3], slaves);
    FREE(   812, 876);
};

#include "camera/records/rows_end.inc"
// clang-format on
