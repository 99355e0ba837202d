#pragma once
// The record that travels with each frame. The capture filter starts it as a copy of the frame
// before, so a value holds until somebody changes it; the filters behind it fill their own blocks.
//
// Rows are read as in rows.inc. Behind a row stand its meaning and, after "also", what others call
// it: look there before you add a field.
//
// Gains and ratios have 8 fraction bits unless a row says otherwise.

#include "camera/records/owner.h"
#include "camera/records/strobe.h"
#include "camera/records/white_balance_result.h"
#include "camera/records/zoom.h"

class CBuffer;

/// Which blocks write a frame's pictures.
enum eOutputMode : std::uint32_t {
    OUTPUT_MODE_SCALERS = 0,
    OUTPUT_MODE_YCC = 2, ///< the colour block alone
    OUTPUT_MODE_YCC_AND_SCALERS = 3,
    OUTPUT_MODE_DECIMATED_AUX = 4, ///< the second scaler not for every frame
};

/// Where a frame comes from, and how its pixels lie.
struct alignas(8) sCaptureFormat {
    std::uint8_t input;
    std::uint8_t path;        ///< eStreamingMode; also sourceKind, capture type, hdrModeKind
    std::uint8_t pixelFormat; ///< eFEPixelFormat
    std::uint8_t firstPixel;  ///< eFEFirstPixelType; also Bayer order
    std::uint8_t packType : 4, compandType : 4;
    std::uint8_t bit40 : 1, : 7;
    std::uint8_t compressed : 1, : 7;
    std::uint8_t unused;
};
static_assert(sizeof(sCaptureFormat) == 8);

/// Frames of different cameras that belong together have the same tag.
struct sSyncTag {
    std::uint32_t tag : 24;
    std::uint32_t chInSync : 4; ///< also the frame's kind
    std::uint32_t : 3;
    std::uint32_t msEnabled : 1; ///< master and slave
};
static_assert(sizeof(sSyncTag) == 4);

/// What white balance has found for a slave camera, in its master's frame.
struct sSlaveAWBMeta {
    std::uint8_t valid;
    std::uint16_t values[2];
    std::uint32_t leading;
    std::uint16_t firstGains[3], wbGains[3]; ///< red, green, blue
    std::int32_t ccm[9];
    std::uint32_t words[3];
};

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

/// How far a flash has come. In mode 7 the capture filter keeps its own, and copies it in.
struct sFlashMetaData {
    BLOCK(sFlashMetaData, 132);
    FIELD(   132, capture, u32,           flashRatioA);      ///< also pre-flash level
    FIELD(   136, capture, u16,           flashRatioB);      ///< also pre-flash marker
    FIELD(   138, capture, u16,           mainFlashFired);   ///< frames of this phase; also flash frame counter
    FIELD(   140, capture, u8,            flashState);       ///< 1 on the last frame of the main flash
    FREE(    141, 144);
    FIELD(   144, capture, u32[2],        mainFlashValues);
    FIELD(   152, capture, u32,           flashValue);
    FIELD(   156, capture, u32,           flashPhase);
    FIELD(   160, capture, u32,           measurementPhase);
    FIXED(   164, capture, u32,           exposurePhase);    ///< 0 to 6, which is the main flash; also flash sequence state, flash state word
    FIELD(   168, capture, u8,            active);
    FIELD(   169, capture, u8,            kind);
    FREE(    170, 172);
    // The strobe's white point.
    FIELD(   172, capture, float,         intensity);
    FIELD(   176, capture, float,         warmFraction);
    FIELD(   180, capture, eFlashLEDType, ledType);
    FIELD(   184, capture, sPerModuleLEDCalibData, ledCalib);
    FIELD(   204, capture, u32,           redEyeMode);       ///< 1, or 2 for a frame that is filed: the still goes out twice
    FREE(    208, 216);
};

/// The exposure that the frame has got. The AE filter's results start with the same form
/// (exposure_result.h). Rows that belong to `exposure` reach the frame as they are when they lie
/// from flickerFreq to bracketMode, from sceneBrightness to currentEIT or from exposureBias to
/// probeMode; those of `capture` when the sensor has taken them.
struct sAEMetaData {
    BLOCK(sAEMetaData, 216);
    FIELD(   216, exposure, u16,    updateFlags);           ///< eAERequest: what is new; also request flags
    FIELD(   218, capture,  u16,    status);                ///< requests that have yet to take effect
    FIELD(   220, capture,  u16,    counter);               ///< also update number, AE counter
    FIELD(   222, capture,  u16,    oneShot);               ///< is reported to the host once
    FIXED(   224, capture,  u32,    exposure);              ///< pixel clocks; also integration value
    FIXED(   228, capture,  u32,    integrationTimeUs);     ///< also exposure time
    FREE(    232, 236);
    FIXED(   236, capture,  u16,    gainAnalog);            ///< also analogGain, gA, frameGainA, aeGainA
    FIXED(   238, capture,  u16,    gainSensor);            ///< its digital one; also sensorDigitalGain, gDS, frameGainB, aeGainB
    FIXED(   240, capture,  u16,    gainDigi);              ///< the ISP's; also gD, gainDigi.v16
    FIELD(   242, capture,  u16,    intermediateGain);      ///< 1 in each new record; in a frame what its statistics lack; also total gain, fourth gain word, statsDigitalGain, ispGain
    FIELD(   244, capture,  u16,    inverseBinningGain);    ///< also invBG
    FREE(    246, 248);
    FIELD(   248, exposure, u64,    intermediateEIT);       ///< with AE_REQUEST_INTERMEDIATE_GAIN
    FIELD(   256, capture,  u32,    vFrameSize);            ///< lines; also frame length
    FIELD(   260, capture,  u32,    sentFrameSize);         ///< to a slave camera
    FIELD(   264, exposure, u32,    flickerFreq);
    FIELD(   268, exposure, s32,    brightness);
    FIXED(   272, exposure, u32,    blackLevelIndex);       ///< over gainSensor: where on its curve the black level is
    FREE(    276, 280);
    FIXED(   280, exposure, u16,    luxLevel);              ///< also lux
    FIELD(   282, exposure, u16,    luxLevelLow);
    FIELD(   284, exposure, u16,    luxLevelHigh);
    FIELD(   286, exposure, u16,    flashOffLux);           ///< these three as they were before the flash
    FIELD(   288, exposure, u16,    flashOffLuxLow);
    FIELD(   290, exposure, u16,    flashOffLuxHigh);
    FIELD(   292, exposure, u16,    gainFactor);
    FIELD(   294, exposure, u16,    gainCap);
    FIELD(   296, exposure, s32,    contextSwitchConfig);   ///< that the exposure is meant for; -1: the one in use
    FIELD(   300, capture,  u8,     bracketMode);           ///< 255: none; also bracketingMode, bracketing code
    FIELD(   301, capture,  u8,     bracketingCapture);     ///< the frame is one of a bracket
    FIELD(   302, capture,  u8,     bracketIndex);
    FIELD(   303, capture,  u8,     bracketTag);            ///< also oisType
    FIELD(   304, capture,  u32,    bracketingExpRatio);
    FIELD(   308, capture,  u32,    nextBracketRatio);
    FIELD(   312, capture,  s16,    bracketEV);             ///< also capEV
    FIXED(   314, exposure, u8,     pdafInhibitA);          ///< either keeps phase detection away
    FIELD(   315, capture,  u8,     firstBracket);          ///< also IR flag
    FIELD(   316, capture,  u8,     lastBracket);           ///< also bracketingCaptureLast
    FIELD(   317, capture,  u8,     preBracket);            ///< the frame before a bracket
    FIXED(   318, exposure, u8,     pdafInhibitB);
    FIELD(   319, capture,  u8,     captureRequest);
    // What a result tells the capture filter; frames carry only isStable and gainCapped.
    FIELD(   320, exposure, sAEFlashRecord, flashRecord);   ///< with AE_REQUEST_FLASH
    FIELD(   360, exposure, u8,     flashUpdate);           ///< the flash sequence has waited for this result
    FIELD(   361, exposure, u8,     isStable);
    FIELD(   362, exposure, u8,     gainCapped);
    FIELD(   363, exposure, u8,     preEnqueue);            ///< a frame at the exposure in force leads the bracket
    FIELD(   364, exposure, u8,     bracketSkip);           ///< its frames aren't marked as a bracket's
    FIELD(   365, exposure, u8,     bracketFlag);           ///< the host's options
    FIELD(   366, exposure, u8,     contextSwitchPending);  ///< to contextSwitchLowLight
    FIELD(   367, exposure, u8,     contextSwitchLowLight);
    FIELD(   368, exposure, u8,     captureState);          ///< 2: at a quadra sensor's full resolution
    FIELD(   369, exposure, u8,     quadraBracket);
    FIELD(   370, exposure, u16,    focusPosition);         ///< with AE_REQUEST_FOCUS
    FREE(    372, 376);
    FIELD(   376, exposure, u32,    sceneBrightness);       ///< also sceneBrightnessCopy, aeBrightness
    FIELD(   380, exposure, u32,    targetBrightness);
    FIELD(   384, exposure, u16,    numTilesX);
    FIELD(   386, exposure, u16,    numTilesY);
    FIELD(   388, exposure, u32[16][16], tileLuma);
    FIELD(  1412, exposure, u32,    maxTileLumaChange);     ///< since the frame before
    FIELD(  1416, capture,  u64,    currentEIT);            ///< also total exposure
    FIXED(  1424, capture,  u16,    hdrRatio);              ///< also hdrExposureRatio, noiseParamC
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
    FIELD(  1512, exposure, u32,    luxCalibScale);         ///< also luxScaleK
    FIELD(  1516, exposure, u32,    luxCalibShift);         ///< also luxScaleShift
    FIELD(  1520, exposure, u16,    pseudoYWeightR);        ///< 10 fraction bits; these three also channelGain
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
    FIELD(  2640, capture,  u32,    exposureBiasId);        ///< 0xDEADBEEF in the first record; also bias tag
    FIELD(  2644, capture,  u32,    manualExposureParam);   ///< likewise; also manual-exposure tag
    FIELD(  2648, capture,  u32,    strobePattern);         ///< eStrobeType; also framePattern, pattern word
    FIELD(  2652, capture,  u32,    strobeSubMode);
    // A second, shorter exposure within the frame.
    FIELD(  2656, capture,  u32,    sifrShutter);           ///< pixel clocks
    FIELD(  2660, capture,  u32,    sifrTimeUs);
    FIELD(  2664, capture,  u16,    sifrAG);
    FIELD(  2666, capture,  u16,    sifrSensorDigitalGain);
    FIELD(  2668, capture,  u16,    sifrDG);
    FIELD(  2670, exposure, u8,     sifrFrame);             ///< the configuration has it
    FIELD(  2671, capture,  u8,     sifrTurningOff);
    FIELD(  2672, capture,  u32,    sifrSkipRatio);         ///< 0: there is none; also sifrOn, SIFR-hold word
    FIXED(  2676, exposure, u32,    gainFactor32);          ///< also gain factor, aeGainC
    FIELD(  2680, capture,  u32,    RDOffset);              ///< lines between the two read-outs
    FIELD(  2684, capture,  float,  gainLimit);             ///< of the analog gain, where it is above 1
    FIELD(  2688, exposure, u32,    aeMode);                ///< eAEUpdateKind; also manualExposureId, update kind
    FIELD(  2692, capture,  u8,     splitPDOn);
    FREE(   2693, 2696);
};

/// Where the lens was, and why. The AF filter's results have the same form; their rows from
/// largeMoveThreshold to updatePending reach the frame as they are, but for those of `lens`.
struct sAFMetaData {
    BLOCK(sAFMetaData, 2696);
    FIELD(  2696, focus,   u16,      request);             ///< bits 0-2: the lens is to move
    FIELD(  2698, capture, u16,      status);              ///< requests that have yet to take effect
    FIELD(  2700, capture, u16,      counter);             ///< of the last that has; also update number, AF frame word
    FIELD(  2702, capture, u16,      targetPosition);      ///< where it has last been sent
    FIXED(  2704, capture, u16,      lensPosition);        ///< logical; in a result the target
    FIELD(  2706, focus,   u16,      largeMoveThreshold);
    FIELD(  2708, focus,   u16,      previousPosition);    ///< in a result: where the lens was
    FIXED(  2710, focus,   u8,       flashFocusCanStart);
    FIELD(  2711, focus,   u8,       flashFocusDone);
    FIELD(  2712, focus,   u8,       fastMove);            ///< somebody else moves the lens
    FIELD(  2713, focus,   u8,       finalMove);           ///< it may land softly
    FIELD(  2714, focus,   u16,      windowRows);          ///< that the statistics look at
    FIELD(  2716, focus,   u32,      focusTargetIndex);    ///< the tag of the last manual move
    FIELD(  2720, focus,   u32,      oneShotState);        ///< eAFOneShotState
    FIELD(  2724, focus,   u32,      peakTrackingState);   ///< ePeakTrackingAFState
    FIELD(  2728, focus,   u32,      pdafState);           ///< PDAF::Status
    FIELD(  2732, focus,   float,    pdafConfidence);
    FIELD(  2736, focus,   float,    pdafTargetRaw);
    FIXED(  2740, focus,   s16,      lensGoal);            ///< also pdafTargetPos
    FIELD(  2742, focus,   u8,       valid);
    FIELD(  2743, focus,   u8,       done);                ///< the activity has ended with this frame
    FIELD(  2744, focus,   float,    pdafTargetFiltered);
    FIELD(  2748, focus,   u8,       pdafStable);
    FIELD(  2749, focus,   u8,       roiRestartDone);
    FIELD(  2750, focus,   u16,      firstScanPosition);
    FIELD(  2752, focus,   u32[4],   afeWindow);           ///< where phase detection looks next
    FIXED(  2768, lens,    u8,       byte2768);            ///< phase detection passes it on
    FIXED(  2769, lens,    u8,       lensMoving);
    FIELD(  2770, focus,   u16,      afeVerticalMode);
    FIELD(  2772, focus,   u16,      oneShotBusy);
    FIELD(  2774, focus,   u16,      peakTrackingActive);
    FIELD(  2776, focus,   u16,      pdafContinuous);
    FIELD(  2778, focus,   u16,      manualActive);
    FIELD(  2780, focus,   u32,      manualState);
    FIELD(  2784, focus,   u8[16],   windowWeights);
    FIELD(  2800, focus,   u64,      excludedWindowScore);
    FIELD(  2808, focus,   u32,      excludedWindowIndex);
    FIELD(  2812, focus,   s32,      slaveWindow);         ///< -1: none
    FIELD(  2816, focus,   s32,      reserved);            ///< -1
    FIELD(  2820, focus,   u16[5],   roiSnapshot);         ///< the face window: x, y, width, height, index
    FIELD(  2830, focus,   u16,      focusRunning);
    // Windows that are switched off have no place in the scores; they do in the means.
    FIELD(  2832, focus,   u64[2][16], bandPassScores);    ///< of the two band-pass filters
    FIELD(  3088, focus,   float[5][16], windowMeans);     ///< Gr, R, B, Gb, luma
    FIELD(  3408, focus,   std::int64_t[16], windowScores); ///< how sharp each window is
    FIELD(  3536, focus,   u8,       scaleMode);           ///< 1 or 2: the scores are twice or four times as high
    FIELD(  3537, capture, u8,       flashFocusHold);      ///< a flash wants the lens to rest, without a search
    FIELD(  3538, focus,   u16,      pdafControlFlag);
    FIXED(  3540, focus,   u32,      lensMode);            ///< eAFActivity; also AF mode, focus activity
    FIELD(  3544, focus,   s16,      afStepSizeFine);      ///< lens codes; also the three contrast-window sizes
    FIELD(  3546, focus,   s16,      afStepSizeMedium);
    FIELD(  3548, focus,   s16,      afStepSizeCoarse);
    FIELD(  3550, focus,   u8[8],    newStats);            ///< the filter's switches
    FIELD(  3558, focus,   u8,       plintor);
    FIELD(  3559, focus,   u8,       restart);
    FIELD(  3560, focus,   u8,       hasContrastDebug);    ///< the host's block has that section
    FIELD(  3561, focus,   u8,       hasBlurDebug);
    FIXED(  3562, focus,   u8,       focusMapRequest);
    FIELD(  3563, focus,   u8,       continuousFocus);
    FIELD(  3564, focus,   u8,       pdafActive);
    FIELD(  3565, focus,   u8,       suspended);           ///< for a bracket
    FIELD(  3566, focus,   u8,       panning);
    FIELD(  3567, focus,   u8,       inFlash);
    FIELD(  3568, focus,   u16,      anyChannelBusy);
    FIELD(  3570, focus,   u16,      channelBusy);
    FIELD(  3572, focus,   u32,      intent);
    FIELD(  3576, focus,   u32[4],   pdafRegion);
    FIELD(  3592, focus,   u32,      smallestWindowTop);   ///< thousandths of the frame
    FIELD(  3596, focus,   s32,      regionType);
    FIELD(  3600, focus,   u16[4],   focusRect);           ///< thousandths of the frame
    FIELD(  3608, focus,   u32,      focusStatus);         ///< eAFStatus
    FREE(   3612, 3664);
    // In thousandths of the frame. The first window is the face's.
    FIXED(  3664, focus,   u16[16],  windowLeft);
    FIXED(  3696, focus,   u16[16],  windowTop);
    FIXED(  3728, focus,   u16[16],  windowWidth);
    FIXED(  3760, focus,   u16[16],  windowHeight);
    FIXED(  3792, focus,   u16,      defaultWindow);
    FIXED(  3794, focus,   u16,      faceWindow);
    FIXED(  3796, focus,   u16,      touchWindow);
    FIELD(  3798, capture, u8,       updatePending);
    FIELD(  3799, capture, u8,       updateApplied);
    FIELD(  3800, capture, u32,      focusState);
    FIELD(  3804, capture, float,    focusDistance);
    FIELD(  3808, capture, float,    apsSensitivity);      ///< µm for a logical position; also AF sensitivity, afPositionScale
    FIELD(  3812, capture, float[3], defaultPositionInfo); ///< as the actuator has it
    FIELD(  3824, capture, s32,      apsLogicalPosition);  ///< also hyperfocal logical position, afReferencePosition
    FREE(   3828, 3840);
};

/// The last result of white balance.
struct sAWBMetaData {
    BLOCK(sAWBMetaData, 3840);
    FIELD(  3840, white_balance, u8,      flashUpdate);        ///< the flash sequence has waited for this result
    FIELD(  3841, white_balance, u8,      suspended);          ///< the host holds white balance
    FIELD(  3842, white_balance, u16,     version);            ///< 5, or 0 if nothing is new; also request word
    // Red, the two greens and blue, with 12 fraction bits.
    FIELD(  3844, white_balance, u16[4],  wbGains);
    FIELD(  3852, white_balance, u16[4],  gains);              ///< with the module's calibration
    FIELD(  3860, white_balance, u16[4],  normGains);          ///< the same over gainSpread
    FIELD(  3868, white_balance, u16[4],  skinOnlyGains);      ///< for faces, with the calibration
    FIELD(  3876, white_balance, u16[4],  flashGains);         ///< for what the flash alone lights, likewise
    FIELD(  3884, white_balance, u16,     gainSpread);         ///< the largest gain over the smallest
    FIELD(  3886, white_balance, u16,     gainUnity);
    FIELD(  3888, white_balance, u32,     manualParam);        ///< the host's tag of its manual gains
    FIELD(  3892, white_balance, u32,     manualTint);         ///< and of its manual temperature
    FIELD(  3896, white_balance, u32,     rgbColorspace);      ///< eAWBColorspace
    FIELD(  3900, white_balance, u8,      useSkinOnlyGains);
    FIELD(  3901, white_balance, u8,      flashWPActive);      ///< flashGains and flashWPParam hold
    FIELD(  3902, white_balance, u8,      hostSectionPresent);
    FIELD(  3903, white_balance, u8,      lockWP);             ///< too little was grey to move the white point
    FIELD(  3904, white_balance, float,   flashWPParam);       ///< the flash's share of the light
    FIELD(  3908, white_balance, s16[9],  ccm);                ///< 12 fraction bits; all 0 before the first result; also ccm16
    FIELD(  3926, white_balance, u16,     illuminantCCT);
    FIELD(  3928, white_balance, u32,     cct);                ///< kelvin
    FIELD(  3932, white_balance, u16[2],  colorCalGain);       ///< red and blue; 14 fraction bits; also wbGainR14, wbGainB14
    FIELD(  3936, white_balance, u16,     stable);
    FIELD(  3938, white_balance, u16,     useTileHistogram);
    FIELD(  3940, white_balance, u16[3],  wbGainCopy);
    FIELD(  3946, white_balance, u16,     valid);              ///< some frame has had enough grey
    FIELD(  3948, white_balance, u32[3],  sceneLux);           ///< mean, low, high
    FIELD(  3960, white_balance, u32[3],  ambientLux);         ///< likewise, without the flash
    FIELD(  3972, white_balance, u32[4],  rawHistMean);
    FIELD(  3988, white_balance, s16,     pixelFilterBlendQ8);
    FIELD(  3990, white_balance, s16,     ccmDesatQ8);
    FIELD(  3992, white_balance, u16,     frameFlags);
    FIELD(  3994, white_balance, u16,     fdAssistState);      ///< 0: faces have had a say
    FIELD(  3996, white_balance, s32,     fdMixWeightQ8);
    FIELD(  4000, white_balance, u32[4],  fdFace);             ///< the one in focus: x, y, width, height
    FIELD(  4016, white_balance, u16[3],  grayWorldGain);      ///< of the frame's centre
    FIELD(  4022, white_balance, u16[3],  illuminantRGB);      ///< the colour of the light on a display
    FIELD(  4028, white_balance, u32[2],  chromaticity);       ///< bins, 12 fraction bits; the shading follows it; also wpRawQ12
    FIELD(  4036, white_balance, u16[4],  sensorCalBiasGiven);
    FIELD(  4044, white_balance, sCarriedWB, carriedWB);
    FREE(   4060, 4160);
    FIELD(  4160, white_balance, sSlaveCameraAWBParam[6], slaves); ///< by the slave's channel
    FIELD(  4736, white_balance, u32,     frameCount);         ///< whose statistics it comes from; also frameNumber
    FIELD(  4740, white_balance, u32,     syncTag);
    FIELD(  4744, white_balance, u8,      bStatsSlave);        ///< they were a slave camera's
    FIELD(  4745, white_balance, u8,      bGenerateReflowAWB); ///< it is for that very frame
    FIELD(  4746, white_balance, u8,      bUsingAWBSingle);
    FIELD(  4747, white_balance, u8,      bReprocess);         ///< the host has sent that frame back
    FREE(   4748, 4752);
};

/// The part of the sensor whose pixels are read out as two halves, for their phase.
struct sShiftMapMeta {
    BLOCK(sShiftMapMeta, 5212);
    FIXED(  5212, capture, u16,    startX);
    FIXED(  5214, capture, u16,    startY);
    FIXED(  5216, capture, u16,    endX);
    FIXED(  5218, capture, u16,    endY);
    FIXED(  5220, capture, u16[3], offsets);
    FREE(   5226, 5228);
    FIXED(  5228, capture, u32,    word5228);
};

struct sSplitPDMeta {
    BLOCK(sSplitPDMeta, 5200);
    FIELD(  5200, capture, u32,           timeUs);
    FIELD(  5204, capture, u8,            enable);
    FIELD(  5205, capture, u8,            mode);
    FIELD(  5206, capture, u8,            format);
    FREE(   5207, 5210);
    FIXED(  5210, capture, u8,            on);      ///< also shift map enabled, bSplitPD
    FREE(   5211, 5212);
    NESTED( 5212, capture, sShiftMapMeta, pceMeta);
};

/// What of the sensor becomes the picture.
struct sZoomMeta {
    BLOCK(sZoomMeta, 7532);
    FIELD(  7532, capture, sBTRect,   binningRect);
    FIELD(  7548, capture, sBTRect,   zoomRect);              ///< the front-end scaler's crop without any zoom
    FIELD(  7564, capture, sBTRect,   windowRect);            ///< the raw scaler's crop
    FIELD(  7580, capture, sRectSize, scalerInput);
    FIELD(  7588, capture, sRectSize, scalerOutput);
    FIXED(  7596, capture, sBTRect,   crop);
    FIELD(  7612, capture, sBTRect,   sensorReadOutCropRect);
    FIELD(  7628, capture, u16[2],    readOutOffset);
    FIXED(  7632, capture, u8,        rawScaling);
    FIELD(  7633, capture, u8,        option);                ///< which scaler makes the preview
    FIELD(  7634, capture, u8,        keepCrop);
    FREE(   7635, 7636);
    FIELD(  7636, capture, sBTRect,   rawDMASrcCropRect);
    FIELD(  7652, capture, u16[4],    inputCrop);             ///< x, y, width, height
    FIELD(  7660, capture, u16[2],    scale);
    FIELD(  7664, capture, u32,       zoomSequence);          ///< also ratio word
    FIELD(  7668, capture, sProcWindows, windows);
};

/// From an HDR sensor's pixels to linear ones.
struct sLinearisationMeta {
    BLOCK(sLinearisationMeta, 5236);
    FIELD(  5236, capture, u32[2][257], curves);                ///< below and above the knee; also slinTable
    FIELD(  7292, capture, u32,         knee);
    FIELD(  7296, capture, u32,         firstRangeEnd);
    FIELD(  7300, capture, u16[2],      rangeExpansion);        ///< the first is also slinGain
    FIELD(  7304, capture, u8,          isHDR);                 ///< the sensor's configuration is
    FIELD(  7305, capture, u8,          slinEnable);            ///< curves are wanted even if it isn't
    FIELD(  7306, capture, u8,          performStatsBLCInSlin);
    FREE(   7307, 7308);
};

/// The black level as the sensor measures it, by colour, in 11 bits. The second row of each is for
/// a second exposure.
struct sBlackLevelMeta {
    BLOCK(sBlackLevelMeta, 7308);
    FIELD(  7308, capture, s32[2][4], average); ///< also blackLevelOffset
    FIELD(  7340, capture, s32[2][4], latest);
    FIELD(  7372, capture, u16,       gain);    ///< makes up for the range that it takes
    FREE(   7374, 7376);
};

/// What the frame is to the history that stills are taken from.
struct sHistoryMeta {
    BLOCK(sHistoryMeta, 7928);
    FIELD(  7928, capture, u8,  bEnqueueFrame);
    FIELD(  7929, capture, u8,  bCaptureNow);
    FIELD(  7930, capture, u8,  bFlashCapture);
    FIELD(  7931, capture, u8,  bLastFrame);          ///< of the stream
    FIELD(  7932, capture, u8,  reqCaptureFrameType); ///< as the host has asked for this frame of a bracket
    FIELD(  7933, history, u8,  captureFrameType);
    FIELD(  7934, capture, u8,  bGenerateReflowAWB);
    FIELD(  7935, capture, u8,  bApplyReflowAWB);
    FIELD(  7936, history, u8,  bReflow);
    FIELD(  7937, history, u8,  bUseRefFrame);
    FIELD(  7938, history, u8,  rerPass);
    FIELD(  7939, history, u8,  bSyncDone);
    FIELD(  7940, history, u8,  uBracketingCount);
    FIELD(  7941, history, u8,  bBracketEnd);
    FIELD(  7942, history, u8,  bDeferProcessing);
    FIELD(  7943, history, u8,  bDeferRelease);
    FIELD(  7944, history, u32, multiPass);           ///< sMultiPassProcessing
    FIELD(  7948, capture, sSize16, sifrImageSize);
    FIELD(  7952, capture, sSize16, sifrCropSize);
    FIELD(  7956, exposure, u8, bAESectionFilled);    ///< in the host's block
    FREE(   7957, 7992);
};

/// The thumbnail from which highlights are recovered.
struct sHighResMeta {
    BLOCK(sHighResMeta, 8100);
    FIELD(  8100, capture, u16,       downSampleX);
    FIELD(  8102, capture, u16,       downSampleY);
    FIELD(  8104, capture, sSize16,   input);
    FIELD(  8108, capture, sSize16,   output);
    FIELD(  8112, capture, u16,       whiteLevel);
    FIELD(  8114, capture, u16,       blackLevel);
    FIELD(  8116, capture, float,     whiteGain);
    FIELD(  8120, capture, float,     blackGain);
    FIELD(  8124, capture, float,     exposureRatio); ///< of the long exposure to the short one
    FIELD(  8128, capture, float,     blendWeight);
    FIELD(  8132, capture, float[3],  colorScale);
    FIELD(  8144, exposure, float,    strength);      ///< how much of that ratio becomes gain
    FIELD(  8148, exposure, u16,      gainLimit);     ///< 12 fraction bits
    FIELD(  8150, capture, u16,       gain);          ///< likewise; also hrGain
    FIELD(  8152, capture, u8,        on);            ///< also hrOn, thumbnail flag
    FREE(   8153, 8164);
};

struct sProjectorMeta {
    BLOCK(sProjectorMeta, 8164);
    FIELD(  8164, capture, ProjectorMode, mode);
    FIELD(  8236, capture, u32,           kind);       ///< 1: an infrared camera's; also infrared-mode word
    FIELD(  8240, capture, u32,           evaluation); ///< the pattern as the depth engine knows it
    FIELD(  8244, capture, u32,           status);     ///< bit 0: the frame is skipped
    FIELD(  8248, capture, u8,            bPDEFrame);  ///< also validPDEFrame
    FREE(   8249, 8252);
    FIELD(  8252, capture, float,         temperature); ///< degrees Celsius, by its thermistor; finds the dots' reference
    FIELD(  8256, capture, s16,           colorFocusPosition); ///< of the colour camera beside it; 0: that is off
    FREE(   8258, 8272);
};

/// The lens's distortion; the numbers are those of the distortion driver's parameters.
struct sDistortionMeta {
    BLOCK(sDistortionMeta, 8272);
    FIELD(  8272, capture, sRect16, crop);      ///< 24 to 27
    FIELD(  8280, capture, u32[9],  first);     ///< 7, 13, 14, 17, 18, 8, none, 6, 33
    FIELD(  8316, capture, u16,     correction); ///< 34
    FREE(   8318, 8320);
    FIELD(  8320, capture, u32[15], second);    ///< 19, 20, 15, 16, 21, 22, 23, 29, 30, 31, four none, 35
};

/// What the lens's driver knows of the frame. Places and heights have 8 fraction bits of a µm.
struct sLensMeta {
    BLOCK(sLensMeta, 8812);
    FIELD(  8812, lens,    u32,    oisMode);
    FIELD(  8816, lens,    u32,    motionStatus);  ///< as in the host's section, as are the next two
    FIELD(  8820, lens,    u32,    oisStatus);
    FIELD(  8824, lens,    u32,    oisBoost);
    FIELD(  8828, lens,    u16,    oisCoilCurrent); ///< mA
    FIELD(  8830, capture, u8,     oisModeSwitch); ///< a temporary mode of the stabiliser ends with the frame after this
    FREE(   8831, 8832);
    FIELD(  8832, lens,    u32[2], oisTrackingError);
    FIELD(  8840, lens,    s32[2], oisGravityOffset);
    FIELD(  8848, lens,    s32[2], oisPosition);
    FIELD(  8856, lens,    s32,    objectDistance);
};

/// Where a slave camera's lens should be, by its master's. All have 8 fraction bits.
struct sFocusSyncMeta {
    BLOCK(sFocusSyncMeta, 10172);
    FIELD( 10172, capture, s32,    objectDistance);  ///< centimetres
    FIELD( 10176, capture, s32,    inverseDistance);
    FIELD( 10180, capture, s32[3], position);        ///< predicted, its upper and its lower bound
    FIELD( 10192, capture, s32,    upperLimit);      ///< what logical position 255 is
    FIELD( 10196, capture, s32,    lowerLimit);
};

/// What others want of a frame's statistics.
struct sStatisticsMeta {
    BLOCK(sStatisticsMeta, 7480);
    FIELD(  7480, focus,   u32, focusFilterMode); ///< 2: narrow kernels on Bayer luma; also af2DFilterMode
    FIELD(  7484, focus,   u8,  focusLock);       ///< the focus filters stay as they are; also statsLock
    FIELD(  7485, focus,   u8,  focusTunedClip);  ///< their clipping levels are the tuning's; also tunedClipEnable
    FIELD(  7486, focus,   u8,  secondaryFocus);  ///< the partner's engine measures for focus; also afHighGainClip
    FIELD(  7487, capture, u8,  linearise);       ///< with the built-in curve
    FIELD(  7488, focus,   sCIspRectNormalized, floatingWindow); ///< also afRoi
    FIELD(  7496, focus,   u8,  floatingValid);
    FREE(   7497, 7500);
};

/// Which of a frame's outputs the flow makes, and where they go.
struct sOutputMeta {
    BLOCK(sOutputMeta, 7500);
    FIELD(  7500, algorithm_control, u32, mode);          ///< eOutputMode; also output mode word, captureKind
    FIELD(  7504, algorithm_control, u8,  bReprocess);    ///< the frame brings its own output buffer
    FIELD(  7505, algorithm_control, u8,  bStillSideRaw); ///< the host gets the still's side buffer, not the raw frame
    // The decimation service's answers for this frame.
    FIELD(  7506, algorithm_control, u8,  vioEnable);
    FIELD(  7507, algorithm_control, u8,  pyramidEnable);
    FIELD(  7508, algorithm_control, u8,  blurEnable);
    FIELD(  7509, algorithm_control, u8,  blurRequest);
    FREE(   7510, 7516);
    FIELD(  7516, history,           u32, skipMode);      ///< 1: a compressed still starts further down
    FIELD(  7520, history,           u32, skippedLines);
    FREE(   7524, 7532);
};

/// How algorithm control takes the frame through the pipeline.
struct sProcessingMeta {
    BLOCK(sProcessingMeta, 10200);
    FIELD( 10200, algorithm_control, u64,      arrivalTime);           ///< time code
    FREE(  10208, 10212);
    FIELD( 10212, algorithm_control, u8,       msMode);                ///< eMultiStepMode
    FIELD( 10213, algorithm_control, u8,       stepCount);
    FIELD( 10214, algorithm_control, u8,       stepId);
    FIELD( 10215, algorithm_control, u8,       bGenHuemap);
    FIELD( 10216, algorithm_control, u8,       genPyramid);
    FREE(  10217, 10220);
    FIELD( 10220, algorithm_control, u32,      sdofWord);
    FIELD( 10224, algorithm_control, float[3], ltmExpSplit);           ///< soft gain, hard ratio, scale of the histograms
    FIELD( 10236, algorithm_control, u8,       ccmHalfScaleOut);
    FIELD( 10237, algorithm_control, u8,       hithUseCase);
    FIELD( 10238, algorithm_control, u8,       masterSwitched);        ///< for white balance
    FREE(  10239, 10240);
    FIELD( 10240, algorithm_control, sBTRect,  previewMasterFOVInRaw);
    FIELD( 10256, algorithm_control, u32,      reflowFrame);           ///< whose white balance it has got
    // What others ask for.
    FIELD( 10260, history,           u8,       specialTuning);         ///< a still takes the third set of knobs
    FIELD( 10261, history,           u8,       skipDepth);
    FIELD( 10262, history,           u8,       orderSyncExempt);
    FIELD( 10263, capture,           u8,       pyramidFollow);         ///< a slave makes a pyramid like its master's
    FIELD( 10264, capture,           u8,       activeCh);
    FIELD( 10265, capture,           u8,       syncGroupCount);        ///< of the next two
    FIELD( 10266, capture,           u8[4],    syncGroupChannel);
    FIELD( 10270, capture,           u8[4],    syncGroupMode);
    FREE(  10274, 10280);
    // A frame for general processing brings its own settings. Its message keeps the buffers alive.
    FIELD( 10280, history,           CBuffer*, lscBufRef);
    FIELD( 10288, history,           CBuffer*, ltmBufRef);
    FIELD( 10296, history,           CBuffer*, toneCurveBufRef);
    FIELD( 10304, history,           u16[4],   gpBlackLevel);
    FIELD( 10312, history,           u16[4],   gpBlcPostOffset);
    FIELD( 10320, history,           u8,       gpBlcEnable);
    FIELD( 10321, history,           u8,       gpCnfEnable);
    FIELD( 10322, history,           u8,       gpNfLuxParam);
    FIELD( 10323, history,           u8,       gpNfKnob);
    FIELD( 10324, history,           u32,      colorRangeMode);
    FIELD( 10328, history,           u32,      gpDefectListId);        ///< which of the host's two tables
    FIELD( 10332, history,           u8,       gpDefectListValid);
    FIELD( 10333, history,           u8,       gpSharpnessKnob);       ///< of the scaler that warps
    FIELD( 10334, history,           u16,      gpOutputFormat);        ///< of a raw picture; its size is outputSize[0]
    FIELD( 10336, history,           u32,      gpStripFrameCnt);       ///< the controller's count of the request
    FREE(  10340, 10344);
    // The face detector's maps: what of the picture they are to show, and how they have come out.
    FIELD( 10344, algorithm_control, sBTRect,  fdCrop);
    FIELD( 10360, algorithm_control, u16,      fdOutWidth);
    FIELD( 10362, algorithm_control, u16,      fdOutHeight);
    FIELD( 10364, algorithm_control, u8,       fdCropValid);
    FREE(  10365, 10366);
    FIELD( 10366, algorithm_control, u16,      fdPreConfigId);
    FIELD( 10368, algorithm_control, u32[7],   fdMapOffset);
    FIELD( 10396, algorithm_control, u32,      fdMapTotalSize);
    FIELD( 10400, algorithm_control, sSize16,  fdSrcSize);
    FIELD( 10404, algorithm_control, sSize16,  fdMapSize);
    FIELD( 10408, algorithm_control, sSize16,  fdMap2Size);
    FREE(  10412, 10416);
};

struct sMetaData {
    BLOCK(sMetaData, 0);
    FIELD(     0, capture,           u8,             valid);
    FREE(      1, 4);
    FIXED(     4, capture,           u32,            frameCount);          ///< also frame number
    FIXED(     8, capture,           u64,            timestamp);           ///< time code of its start; also timeStamp
    FIXED(    16, capture,           u32,            readoutTime);         ///< µs; also lens-lookup offset
    FIELD(    20, capture,           u32,            sensorHeight);        ///< also sensorOutHeight, sensor rows, minimum frame length
    FIELD(    24, capture,           u32,            sensorWidth);         ///< also sensorOutWidth
    FIELD(    28, capture,           sBTRect,        imageDataRegion);
    FIELD(    44, capture,           u32,            statInputIndex);      ///< the sensor interface's, plus 14
    FIELD(    48, capture,           u16,            blackLevel);          ///< of 16 bits
    FIELD(    50, capture,           u16,            blackLevelRangeGain); ///< stretches what is above it to white
    FIXED(    52, capture,           u16,            frameRate);           ///< also mode rate word
    FREE(     54, 56);
    FIELD(    56, capture,           float,          scaleRatio);
    FIXED(    60, capture,           u8,             channel);             ///< also camera index, sensor index, roiChannel
    FIXED(    61, capture,           u8,             masterCam);           ///< for statistics; also isMasterChannel, first sync byte, pairing byte
    FIXED(    62, capture,           u8,             masterCamPreview);    ///< also isPrimaryChannel, second sync byte
    FREE(     63, 64);
    FIXED(    64, capture,           u8,             binW);                ///< with binH also sensor mode word
    FIXED(    65, capture,           u8,             binH);
    FIELD(    66, capture,           u8,             sifrActive);
    FIELD(    67, capture,           u8,             visionResizeRequest);
    FIELD(    68, capture,           u8,             skip);
    FIELD(    69, capture,           u8,             skipStartupFrames);   ///< white balance needn't wait for the exposure to settle
    FIELD(    70, capture,           u8,             skipStartupFrames2);  ///< likewise
    FREE(     71, 72);
    FIXED(    72, algorithm_control, float,          toneMapScale);        ///< from the local tone map's tables; 1 without
    // The shading words, with 13 fraction bits.
    FIELD(    76, shading,           u32,            lsNormGain);
    FIELD(    80, capture,           u32,            statGain);
    FIELD(    84, shading,           u32,            lsGainForWBG);
    FIELD(    88, capture,           u16[4],         wbGains);             ///< as applied, 12 fraction bits; also AWB gains
    FIELD(    96, capture,           u32,            inputPixelFormat);
    FREE(    100, 104);
    FIELD(   104, capture,           u64,            captureWords);        ///< the front end's input
    FIXED(   112, capture,           sCaptureFormat, format);              ///< also rawFormat, capture format word, input-source word
    FIELD(   120, exposure,          u16,            strobeRequest);
    FIELD(   122, exposure,          u8,             strobeActive);        ///< it has lit the frame; also strobeFired
    FIELD(   123, exposure,          u8,             frameMode);
    FIELD(   124, capture,           u32,            compressedLinePitch);
    FREE(    128, 132);
    NESTED(  132, capture,           sFlashMetaData, flash);
    NESTED(  216, exposure,          sAEMetaData,    ae);
    NESTED( 2696, focus,             sAFMetaData,    af);
    NESTED( 3840, white_balance,     sAWBMetaData,   awb);
    // Where the focus pixels are, for each pipe of statistics.
    FIXED(  4752, algorithm_control, sBTRect[2],     rawPdpRect);          ///< also FPC records
    FIXED(  4784, algorithm_control, sBTRect[2][2],  pdcOutRect);          ///< also AFE rectangles, then maximum rectangles
    FIXED(  4848, algorithm_control, u32,            pdcOutFlag);          ///< also AFE word
    FREE(   4852, 5144);
    FIXED(  5144, algorithm_control, s32,            pdpLensPosX);
    FIXED(  5148, algorithm_control, s32,            pdpLensPosY);
    FREE(   5152, 5200);
    NESTED( 5200, capture,           sSplitPDMeta,   spd);
    FIXED(  5232, capture,           u8,             noiseFlagC);          ///< part of the noise model's key
    FREE(   5233, 5236);
    NESTED( 5236, capture,           sLinearisationMeta, slin);
    NESTED( 7308, capture,           sBlackLevelMeta, blc);
    FIELD(  7376, capture,           sBTRect,        controlROI);          ///< that the host wants the 3A to look at
    FIELD(  7392, capture,           sSize16,        rawImageSize);
    FIELD(  7396, capture,           float,          sensorTemperature);   ///< degrees Celsius
    FIELD(  7400, capture,           u32,            sensorConfigMode);    ///< its row of noise models
    FIELD(  7404, algorithm_control, u32,            outputDecimation);    ///< 2: only every other frame goes on
    FIELD(  7408, algorithm_control, u32,            statsSkip);           ///< 1: the frame gets no statistics
    FIELD(  7412, capture,           u8,             lscUpdate);           ///< the shading filter is to see the frame
    FIELD(  7413, capture,           u8,             onTheFlyStats);       ///< statistics are taken as it arrives; also face-coordinate mode, bodyRectMode
    FIELD(  7414, capture,           u8,             afStatConfig);
    FIELD(  7415, capture,           u8,             vhdrEnable);
    FIELD(  7416, capture,           u8,             sbsEnable);
    FIELD(  7417, capture,           u8,             frameFlag);           ///< for the host's output section
    FIELD(  7418, algorithm_control, u8,             ltmPipelineFlags);    ///< bits 1-3: the tone tables aren't smoothed,
    FIELD(  7419, algorithm_control, u8,             ltmPipelineEnable);   ///< unless this is set
    FIELD(  7420, algorithm_control, s32,            ltmCurveMode);        ///< 2: all blocks get the same curve
    FREE(   7424, 7480);
    NESTED( 7480, statistics,        sStatisticsMeta, stats);
    NESTED( 7500, algorithm_control, sOutputMeta,    out);
    NESTED( 7532, capture,           sZoomMeta,      zoom);
    FREE(   7916, 7920);
    FIXED(  7920, capture,           u8,             alternateOutput);
    FREE(   7921, 7924);
    FIXED(  7924, capture,           u32,            sensorId);            ///< finds its tuning; also tuningParamId
    NESTED( 7928, history,           sHistoryMeta,   tm);
    FIXED(  7992, capture,           u16,            configIndex);         ///< the sensor's; also sensorMode, noiseParamA, tuning argument
    FREE(   7994, 7996);
    FIXED(  7996, capture,           u16,            sensorModeAux);       ///< also noiseParamB
    FREE(   7998, 8048);
    FIELD(  8048, capture,           u32,            irExposureLimitUs);   ///< that the projector allows; 0: none
    FIELD(  8052, algorithm_control, u16,            rgbHistWidth);        ///< of the region that the RGB histograms count
    FIELD(  8054, algorithm_control, u16,            rgbHistHeight);
    FIELD(  8056, algorithm_control, u8,             fdSuppress);          ///< faces don't count in this frame
    FIELD(  8057, algorithm_control, u8,             fdSuppress2);
    FIELD(  8058, capture,           u8,             slowSyncReportOff);
    FIELD(  8059, exposure,          u8,             hdrRatioDecreaseAllowed); ///< either will do
    FIELD(  8060, exposure,          u8,             hdrRatioDecreaseAllowed2);
    FREE(   8061, 8064);
    FIXED(  8064, capture,           sSyncTag,       syncTag);             ///< also frame identifier, frame index
    FIELD(  8068, capture,           sRectSize,      sensorSize);          ///< of its configuration, whatever the SIFR
    FREE(   8076, 8080);
    FIELD(  8080, capture,           u64,            pdpPreset);           ///< also phase-detection preset
    FIELD(  8088, capture,           u8,             isSifrOn);            ///< the configuration has it; also SIFR mode
    FIELD(  8089, capture,           u8,             binningChange);
    FREE(   8090, 8092);
    FIELD(  8092, capture,           u32,            binningMode);
    FIELD(  8096, capture,           s32,            binningKind);         ///< -1, 0, 1, 2 or 4; also the frame's eContextSwitchConfiguration
    NESTED( 8100, capture,           sHighResMeta,   hr);
    NESTED( 8164, capture,           sProjectorMeta, projector);
    NESTED( 8272, capture,           sDistortionMeta, distortion);
    FIELD(  8380, white_balance,     sSlaveAWBMeta[6], slaveAWB);          ///< by the slave's channel
    NESTED( 8812, lens,              sLensMeta,      lens);
    FIELD(  8860, capture, u16,              gmsCorrection); ///< number of the pair's correction that the frame was taken with
    FREE(   8862, 10172);
    NESTED(10172, capture,           sFocusSyncMeta, focusSync);
    NESTED(10200, algorithm_control, sProcessingMeta, proc);
    FIELD( 10416, capture,           std::int64_t,   afMetaDoneSema); ///< the lens controller signals it when `af` is final; 0: none
    FIXED( 10424, capture,           float[2],       msFovRatio);          ///< by channel; also scale of the paired camera
    FREE(  10432, 10501);
    FIXED( 10501, capture,           u8,             byte10501);           ///< phase detection passes it on
    FREE(  10502, 10744);
};

#include "camera/records/rows_end.inc"
// clang-format on

static_assert(sizeof(sMetaData) == 10744 && alignof(sMetaData) == 8);
static_assert(sizeof(sFlashMetaData) == 84);
static_assert(sizeof(sAEMetaData) == 2480);
static_assert(sizeof(sAFMetaData) == 1144);
static_assert(sizeof(sAWBMetaData) == 912);
static_assert(std::is_trivial_v<sMetaData>); // it lies in buffers, and is copied as bytes
