#pragma once
// The record that travels with each frame. The capture filter starts it as a copy of the frame
// before, but for what held only for that one; the filters behind it fill their own blocks.
//
// Its blocks stand in frame/, by subject. Rows are read as in rows.inc. Behind a row stand its
// meaning and, after "also", the names that the same value has elsewhere in the code.
//
// Gains and ratios have 8 fraction bits unless a row says otherwise.

#include "camera/records/frame/capture.h"
#include "camera/records/frame/exposure.h"
#include "camera/records/frame/focus.h"
#include "camera/records/frame/lens.h"
#include "camera/records/frame/processing.h"
#include "camera/records/frame/white_balance.h"

// clang-format off
#include "camera/records/rows.inc"

struct sMetaData {
    BLOCK(sMetaData, 0);
    FIELD(     0, capture,           u8,             valid);
    FREE(      1, 4);
    FIXED(     4, capture,           u32,            frameCount);
    FIXED(     8, capture,           u64,            timestamp);           ///< time code of its start
    FIXED(    16, capture,           u32,            readoutTime);         ///< µs
    FIELD(    20, capture,           u32,            sensorHeight);
    FIELD(    24, capture,           u32,            sensorWidth);
    FIELD(    28, capture,           sBTRect,        imageDataRegion);
    FIELD(    44, capture,           u32,            statInputIndex);      ///< the sensor interface's, plus 14
    FIELD(    48, capture,           u16,            blackLevel);          ///< of 16 bits
    FIELD(    50, capture,           u16,            blackLevelRangeGain); ///< stretches what is above it to white
    FIXED(    52, capture,           u16,            frameRate);
    FREE(     54, 56);
    FIELD(    56, capture,           float,          scaleRatio);
    FIXED(    60, capture,           u8,             channel);
    FIXED(    61, capture,           u8,             masterCam);           ///< for statistics
    FIXED(    62, capture,           u8,             masterCamPreview);
    FREE(     63, 64);
    FIXED(    64, capture,           u8,             binW);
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
    FIELD(    88, capture,           u16[4],         wbGains);             ///< as applied, 12 fraction bits
    FIELD(    96, capture,           u32,            inputPixelFormat);
    FREE(    100, 104);
    FIELD(   104, capture,           u64,            captureWords);        ///< the front end's input
    FIXED(   112, capture,           sCaptureFormat, format);              ///< also rawFormat
    FIELD(   120, exposure,          u16,            strobeRequest);
    FIELD(   122, exposure,          u8,             strobeActive);        ///< it has lit the frame
    FIELD(   123, exposure,          u8,             frameMode);
    FIELD(   124, capture,           u32,            compressedLinePitch);
    FREE(    128, 132);
    NESTED(  132, capture,           sFlashMetaData, flash);
    NESTED(  216, exposure,          sAEMetaData,    ae);
    NESTED( 2696, focus,             sAFMetaData,    af);
    NESTED( 3840, white_balance,     sAWBMetaData,   awb);
    // Where the focus pixels are, for each pipe of statistics.
    FIXED(  4752, algorithm_control, sBTRect[2],     rawPdpRect);
    FIXED(  4784, algorithm_control, sBTRect[2][2],  pdcOutRect);
    FIXED(  4848, algorithm_control, u32,            pdcOutFlag);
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
    FIELD(  7412, capture,           u8,             lscUpdate, 1);        ///< the shading filter is to see the frame
    FIELD(  7413, capture,           u8,             onTheFlyStats);       ///< statistics are taken as it arrives
    FIELD(  7414, capture,           u8,             afStatConfig);
    FIELD(  7415, capture,           u8,             vhdrEnable);
    FIELD(  7416, capture,           u8,             sbsEnable);
    FIELD(  7417, capture,           u8,             frameFlag);           ///< for the host's output section
    FIELD(  7418, algorithm_control, u8,             ltmPipelineFlags);    ///< bits 1-3: the tone tables aren't smoothed,
    FIELD(  7419, algorithm_control, u8,             ltmPipelineEnable);   ///< unless this is set
    FIELD(  7420, algorithm_control, s32,            ltmCurveMode);        ///< 2: all blocks get the same curve
    FREE(   7424, 7500);
    NESTED( 7500, algorithm_control, sOutputMeta,    out);
    NESTED( 7532, capture,           sZoomMeta,      zoom);
    FREE(   7916, 7920);
    FIXED(  7920, capture,           u8,             alternateOutput);
    FREE(   7921, 7924);
    FIXED(  7924, capture,           u32,            sensorId);            ///< finds its tuning
    NESTED( 7928, history,           sHistoryMeta,   tm);
    FIXED(  7992, capture,           u16,            configIndex);         ///< the sensor's; also sensorMode
    FREE(   7994, 7996);
    FIXED(  7996, capture,           u16,            sensorModeAux);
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
    FIXED(  8064, capture,           sSyncTag,       syncTag);
    FIELD(  8068, capture,           sRectSize,      sensorSize);          ///< of its configuration, whatever the SIFR
    FREE(   8076, 8080);
    FIELD(  8080, capture,           u64,            pdpPreset);
    FIELD(  8088, capture,           u8,             isSifrOn);            ///< the configuration has it
    FIELD(  8089, capture,           u8,             binningChange, 0);
    FREE(   8090, 8092);
    FIELD(  8092, capture,           u32,            binningMode);
    FIELD(  8096, capture,           s32,            binningKind);         ///< the frame's eContextSwitchConfiguration
    NESTED( 8100, capture,           sHighResMeta,   hr);
    NESTED( 8164, capture,           sProjectorMeta, projector);
    NESTED( 8272, capture,           sDistortionMeta, distortion);
    FIELD(  8380, white_balance,     sSlaveAWBMeta[6], slaveAWB, {});      ///< by the slave's channel
    NESTED( 8812, lens,              sLensMeta,      lens);
    FIELD(  8860, capture, u16,              gmsCorrection); ///< number of the pair's correction that the frame was taken with
    FREE(   8862, 10172);
    NESTED(10172, capture,           sFocusSyncMeta, focusSync);
    NESTED(10200, algorithm_control, sProcessingMeta, proc);
    FIELD( 10416, capture,           std::int64_t,   afMetaDoneSema); ///< the lens controller signals it when `af` is final; 0: none
    FIXED( 10424, capture,           float[2],       msFovRatio);          ///< by channel
    FREE(  10432, 10501);
    FIXED( 10501, capture,           u8,             byte10501);           ///< phase detection passes it on
    FREE(  10502, 10744);
};

#include "camera/records/rows_end.inc"
// clang-format on

static_assert(sizeof(sMetaData) == 10744 && alignof(sMetaData) == 8);
static_assert(std::is_trivial_v<sMetaData>); // it lies in buffers, and is copied as bytes
