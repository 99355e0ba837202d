#pragma once
// The sections of the host's block for exposure, focus and white balance.
// Rows are read as in rows.inc; positions count from the section's start.

#include "camera/records/host_metadata.h"
#include "camera/records/owner.h"

// clang-format off
#include "camera/records/rows.inc"

struct sCIspMetaDataSharedAE {
    SECTION(sCIspMetaDataSharedAE, CISP_META_DATA_AE);
    FIXED(    0, capture,  u32, exposureTime);        ///< µs
    FIXED(    4, capture,  u16, gainAnalog);
    FIXED(    6, capture,  u16, gainDigi);            ///< with the black level's range gain
    FIXED(    8, capture,  u16, gainSensor);
    FIXED(   10, exposure, u16, aeValid);
    FIXED(   12, capture,  u8,  bracketingCapture);
    FIXED(   13, capture,  u8,  bracketIndex);
    FIXED(   14, capture,  u8,  firstBracket);
    FIXED(   15, capture,  u8,  lastBracket);
    FREE(    16, 1696);
    FIXED( 1696, exposure, s32, brightness);
    FIXED( 1700, capture,  u32, ev0Ratio);
    FREE(  1704, 1708);
    FIXED( 1708, capture,  u32, exposureBiasId);
    FIXED( 1712, capture,  u32, manualExposureParam);
    FIXED( 1716, capture,  u16, oneShot);
    FREE(  1718, 1728);
    FIXED( 1728, capture,  u32, bracketingExpRatio);
    FIXED( 1732, capture,  u8,  bracketMode);
    FREE(  1733, 1736);
    FIXED( 1736, capture,  u32, sifrTime);            ///< µs
    FIXED( 1740, capture,  u16, sifrGainAnalog);
    FIXED( 1742, capture,  u16, sifrGainDigi);
    FIXED( 1744, capture,  u16, sifrGainSensor);
    FREE(  1746, 3060);
    FIXED( 3060, capture,  s32, bracketEV);
    FREE(  3064, 3128);
    FIXED( 3128, capture,  s32, irValueA);
    FIXED( 3132, capture,  u32, strobePattern);
    FREE(  3136, 5204);
    FIXED( 5204, capture,  u32, requests);
    FREE(  5208, 5216);
    FIXED( 5216, history,  u32, flashOutput);         ///< 1 or 2: which still of a flash frame this is
    FIXED( 5220, history,  u32, redEyePass);
    FIXED( 5224, capture,  s16, scaleRatio);          ///< 8 fraction bits
    FREE(  5226, 5252);
    FIXED( 5252, capture,  u32, gainDigi32);
    FIXED( 5256, capture,  u32, gainFactor32);
};

struct sCIspMetaDataSharedAF {
    SECTION(sCIspMetaDataSharedAF, CISP_META_DATA_AF);
    FREE(     0, 26);
    FIXED(   26, capture, u16, lensPosition);
    FREE(    28, 424);
    FIXED(  424, capture, u8,  updatePending);
    FREE(   425, 2716);
    FIXED( 2716, capture, u8,  focusMode);        ///< as the host has asked
    FREE(  2717, 2722);
    FIXED( 2722, focus,   u16, scoresValid);
    FIXED( 2724, capture, u32, focusTargetIndex);
    FREE(  2728, 3388);
    FIXED( 3388, history, u16, late);             ///< the lens control wasn't done in time
    FIXED( 3390, capture, u16, logicalPosition);
    FREE(  3392, 3652);
};

struct sCIspMetaDataSharedAWB {
    SECTION(sCIspMetaDataSharedAWB, CISP_META_DATA_AWB);
    FREE(     0, 12);
    FIXED(   12, capture,       u16[3], wbGain); ///< red, green, blue
    FREE(    18, 72);
    FIXED(   72, history,       u32,    locked); ///< it is that of the bracket's reference frame
    FREE(    76, 146);
    FIXED(  146, white_balance, u16,    valid);
    FREE(   148, 876);
};

#include "camera/records/rows_end.inc"
// clang-format on
