#pragma once
// The exposure that a frame has got: its block of the record that travels with the frame. Rows are
// read as in rows.inc.

#include "camera/records/exposure/plans.h"
#include "camera/records/owner.h"

/// What exposure has worked out for the main flash.
struct sAEFlashRecord {
    std::uint32_t mainFlashBrightnessDiff, mainFlashBrightness; ///< lux: the flash's own, and all
    std::uint32_t sceneBrightness, mainFlashTarget;
    std::uint32_t flashPowerScale; ///< 0: full power
    std::uint8_t flashTimed;       ///< the delay counts
    std::uint32_t flashDelayUs, exposureUs;
    std::uint32_t flashTimingA, flashTimingB;
};

/// How face metering has come to its result. Weights are of 1,024, marks are bins of the histogram.
struct sFDAEExposureDebugParams {
    std::uint32_t faceLuma, cappedWeight;
    std::uint32_t lowMark, midMark, highMark;
    std::uint32_t shapedTarget, markRatio, faceWeight;
    std::uint32_t brightness, target;
    std::uint32_t trimmedLow, trimmedHigh; ///< tiles
};

// clang-format off
#include "camera/records/rows.inc"

/// The exposure that the frame has got. The AE filter's results start with the same form
/// (exposure/result.h). Rows that belong to `exposure` reach the frame as they are when they lie
/// from flickerFreq to bracketMode, from sceneBrightness to currentEIT or from exposureBias to
/// probeMode; those of `capture` when the sensor has taken them.
struct sAEMetaData {
    BLOCK(sAEMetaData, 216);
    FIELD(   216, exposure, u16,    updateFlags, 0);        ///< eAERequest: what is new
    FIELD(   218, capture,  u16,    status);                ///< requests that have yet to take effect
    FIELD(   220, capture,  u16,    counter);
    FIELD(   222, capture,  u16,    oneShot);               ///< is reported to the host once
    FIXED(   224, capture,  u32,    exposure);              ///< pixel clocks
    FIXED(   228, capture,  u32,    integrationTimeUs);
    FIELD(   232, capture,  u32,    bracketsTaken);         ///< up to this frame
    FIXED(   236, capture,  u16,    gainAnalog);            ///< also analogGain, gA
    FIXED(   238, capture,  u16,    gainSensor);            ///< its digital one; also sensorDigitalGain, gDS
    FIXED(   240, capture,  u16,    gainDigi);              ///< the ISP's; also gD
    FIELD(   242, capture,  u16,    intermediateGain, 256); ///< what the frame's statistics lack
    FIELD(   244, capture,  u16,    inverseBinningGain);
    FREE(    246, 248);
    FIELD(   248, exposure, u64,    intermediateEIT);       ///< with AE_REQUEST_INTERMEDIATE_GAIN
    FIELD(   256, capture,  u32,    vFrameSize);            ///< lines
    FIELD(   260, capture,  u32,    sentFrameSize);         ///< to a slave camera
    FIELD(   264, exposure, u32,    flickerFreq);
    FIELD(   268, exposure, s32,    brightness);
    FIXED(   272, exposure, u32,    blackLevelIndex);       ///< over gainSensor: where on its curve the black level is
    FREE(    276, 280);
    FIXED(   280, exposure, u16,    luxLevel);
    FIELD(   282, exposure, u16,    luxLevelLow);
    FIELD(   284, exposure, u16,    luxLevelHigh);
    FIELD(   286, exposure, u16,    flashOffLux);           ///< these three as they were before the flash
    FIELD(   288, exposure, u16,    flashOffLuxLow);
    FIELD(   290, exposure, u16,    flashOffLuxHigh);
    FIELD(   292, exposure, u16,    gainFactor);
    FIELD(   294, exposure, u16,    gainCap);
    FIELD(   296, exposure, s32,    contextSwitchConfig);   ///< that the exposure is meant for; -1: the one in use
    FIELD(   300, capture,  u8,     bracketMode, AE_BRACKET_MODE_NONE); ///< eAEBracketingMode; also bracketingMode
    FIELD(   301, capture,  u8,     bracketingCapture, 0);  ///< the frame is one of a bracket
    FIELD(   302, capture,  u8,     bracketIndex, 0);
    FIELD(   303, capture,  u8,     bracketTag, 0);         ///< also oisType
    FIELD(   304, capture,  u32,    bracketingExpRatio, 256);
    FIELD(   308, capture,  u32,    nextBracketRatio, 256);
    FIELD(   312, capture,  s16,    bracketEV, 0);          ///< also capEV
    FIXED(   314, exposure, u8,     pdafInhibitA);          ///< either keeps phase detection away
    FIELD(   315, capture,  u8,     firstBracket, 0);
    FIELD(   316, capture,  u8,     lastBracket, 0);
    FIELD(   317, capture,  u8,     preBracket, 0);         ///< the frame before a bracket
    FIXED(   318, exposure, u8,     pdafInhibitB);
    FIELD(   319, capture,  u8,     captureRequest, 0);
    // What a result tells the capture filter; frames carry only isStable and gainCapped.
    FIELD(   320, exposure, sAEFlashRecord, flashRecord);   ///< with AE_REQUEST_FLASH
    FIELD(   360, exposure, u8,     flashUpdate);           ///< the flash sequence has waited for this result
    FIELD(   361, exposure, u8,     isStable);
    FIELD(   362, exposure, u8,     gainCapped);
    FREE(    363, 365);
    FIELD(   365, exposure, u8,     bracketFlag);           ///< the host's options
    FIELD(   366, exposure, u8,     contextSwitchPending);  ///< to contextSwitchLowLight
    FIELD(   367, exposure, u8,     contextSwitchLowLight);
    FIELD(   368, exposure, u8,     captureState);          ///< 2: at a quadra sensor's full resolution
    FIELD(   369, exposure, u8,     quadraBracket);
    FIELD(   370, exposure, u16,    focusPosition);         ///< with AE_REQUEST_FOCUS
    FREE(    372, 376);
    FIELD(   376, exposure, u32,    sceneBrightness);
    FIELD(   380, exposure, u32,    targetBrightness);
    FIELD(   384, exposure, u16,    numTilesX);
    FIELD(   386, exposure, u16,    numTilesY);
    FIELD(   388, exposure, u32[16][16], tileLuma);
    FIELD(  1412, exposure, u32,    maxTileLumaChange);     ///< since the frame before
    FIELD(  1416, capture,  u64,    currentEIT);            ///< the total exposure
    FIXED(  1424, capture,  u16,    hdrRatio);              ///< also hdrExposureRatio
    FIELD(  1426, capture,  u16,    ev0Ratio);
    FIELD(  1428, exposure, u16,    exposureBias);
    FIELD(  1430, exposure, u16,    meteringMode);          ///< MeteringMode
    FIELD(  1432, exposure, u32,    minTileLuma);
    FIELD(  1436, exposure, u32,    maxTileLuma);
    FIELD(  1440, exposure, sFDAEExposureDebugParams, fdExposureDebug);
    // What the photometer has seen of flicker.
    FIELD(  1488, exposure, u32,    photometerStatus);
    FIELD(  1492, exposure, u32[2], photometerFlickerFreq);
    FIELD(  1500, exposure, u16[2], photometerFlickerA);    ///< confidences
    FIELD(  1504, exposure, u16[2], photometerFlickerB);
    FIELD(  1508, exposure, u16,    photometerFlickerCount);
    FIELD(  1510, exposure, u16,    aeLockRatio);           ///< the locked EIT over the frame's; 0: no lock
    FIELD(  1512, exposure, u32,    luxCalibScale);
    FIELD(  1516, exposure, u32,    luxCalibShift);
    FIELD(  1520, exposure, u16,    pseudoYWeightR);        ///< 10 fraction bits, like the next two
    FIELD(  1522, exposure, u16,    pseudoYWeightG);
    FIELD(  1524, exposure, u16,    pseudoYWeightB);
    FIELD(  1526, exposure, u8,     slowSyncActive);
    FIELD(  1527, exposure, u8,     evMinusSettled);
    FIELD(  1528, exposure, float,  flashLTMAdjustment);
    FIELD(  1532, exposure, float,  fdToneGain);            ///< what tone mapping should add for faces
    FIELD(  1536, exposure, float,  flashOffLuxF);
    FIELD(  1540, exposure, float,  preFlashLuxF);
    FIELD(  1544, exposure, u16[512], flashFraction);       ///< by tile, the main flash's share of 1,024
    FIELD(  2568, exposure, u32,    mainFlashCenterLux);
    FIELD(  2572, exposure, u32,    aeModeCopy);            ///< the infrared core's mode
    FIELD(  2576, exposure, float,  sifrWeight);            ///< of the short exposure in the blend
    FREE(   2580, 2632);
    FIELD(  2632, capture,  u32,    probeMode);             ///< of a projector
    FIELD(  2636, capture,  s32,    irMarker);
    FIELD(  2640, capture,  u32,    exposureBiasId);        ///< 0xDEADBEEF in the first record
    FIELD(  2644, capture,  u32,    manualExposureParam);   ///< 0xDEADBEEF in the first record
    FIELD(  2648, capture,  u32,    strobePattern);         ///< eStrobeType
    FIELD(  2652, capture,  u32,    strobeSubMode);
    // A second, shorter exposure within the frame.
    FIELD(  2656, capture,  u32,    sifrShutter);           ///< pixel clocks
    FIELD(  2660, capture,  u32,    sifrTimeUs);
    FIELD(  2664, capture,  u16,    sifrAG);
    FIELD(  2666, capture,  u16,    sifrSensorDigitalGain);
    FIELD(  2668, capture,  u16,    sifrDG);
    FIELD(  2670, exposure, u8,     sifrFrame);             ///< the configuration has it
    FIELD(  2671, capture,  u8,     sifrTurningOff);
    FIELD(  2672, capture,  u32,    sifrSkipRatio);         ///< 0: there is none; also sifrOn
    FIXED(  2676, exposure, u32,    gainFactor32);
    FIELD(  2680, capture,  u32,    RDOffset);              ///< lines between the two read-outs
    FIELD(  2684, capture,  float,  gainLimit);             ///< of the analog gain, where it is above 1
    FIELD(  2688, exposure, u32,    aeMode);                ///< eAEUpdateKind
    FIELD(  2692, capture,  u8,     splitPDOn);
    FREE(   2693, 2696);
};

#include "camera/records/rows_end.inc"
// clang-format on

static_assert(sizeof(sAEMetaData) == 2480);
