#pragma once
// What the capture filter writes of a frame's sensor, flash and projector: blocks of the record
// that travels with the frame. Rows are read as in rows.inc.

#include "camera/records/devices/strobe.h"
#include "camera/records/frame/source.h"
#include "camera/records/owner.h"
#include "camera/records/zoom.h"

// clang-format off
#include "camera/records/rows.inc"

/// How far a flash has come. In mode 7 the capture filter keeps its own, and copies it in.
struct sFlashMetaData {
    BLOCK(sFlashMetaData, 132);
    FIELD(   132, capture, u32,           flashRatioA);      ///< the pre-flash's level
    FIELD(   136, capture, u16,           flashRatioB);
    FIELD(   138, capture, u16,           mainFlashFired);   ///< frames of this phase
    FIELD(   140, capture, u8,            flashState);       ///< 1 on the last frame of the main flash
    FREE(    141, 144);
    FIELD(   144, capture, u32[2],        mainFlashValues);
    FIELD(   152, capture, u32,           flashValue);
    FIELD(   156, capture, u32,           flashPhase);
    FIELD(   160, capture, u32,           measurementPhase);
    FIXED(   164, capture, u32,           exposurePhase);    ///< 0 to 6, which is the main flash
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
    FIXED(  5210, capture, u8,            on);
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
    FIELD(  7635, capture, u8,        rowsAbove);             ///< the picture, in a whole raw frame
    FIELD(  7636, capture, sBTRect,   rawDMASrcCropRect);
    FIELD(  7652, capture, u16[4],    inputCrop);             ///< x, y, width, height
    FIELD(  7660, capture, u16[2],    scale);
    FIELD(  7664, capture, u32,       zoomSequence);
    FIELD(  7668, capture, sProcWindows, windows);
};

/// From an HDR sensor's pixels to linear ones.
struct sLinearisationMeta {
    BLOCK(sLinearisationMeta, 5236);
    FIELD(  5236, capture, u32[2][257], curves);                ///< below and above the knee
    FIELD(  7292, capture, u32,         knee);
    FIELD(  7296, capture, u32,         firstRangeEnd);
    FIELD(  7300, capture, u16[2],      rangeExpansion);
    FIELD(  7304, capture, u8,          isHDR);                 ///< the sensor's configuration is
    FIELD(  7305, capture, u8,          slinEnable);            ///< curves are wanted even if it isn't
    FIELD(  7306, capture, u8,          performStatsBLCInSlin);
    FREE(   7307, 7308);
};

/// The black level as the sensor measures it, by colour, in 11 bits. The second row of each is for
/// a second exposure.
struct sBlackLevelMeta {
    BLOCK(sBlackLevelMeta, 7308);
    FIELD(  7308, capture, s32[2][4], average);
    FIELD(  7340, capture, s32[2][4], latest);
    FIELD(  7372, capture, u16,       gain);    ///< makes up for the range that it takes
    FREE(   7374, 7376);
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
    FREE(   8144, 8150);
    FIELD(  8150, capture, u16,       gain);          ///< also hrGain
    FIELD(  8152, capture, u8,        on);            ///< also hrOn
    FREE(   8153, 8164);
};

struct sProjectorMeta {
    BLOCK(sProjectorMeta, 8164);
    FIELD(  8164, capture, ProjectorMode, mode);
    FIELD(  8236, capture, u32,           kind);       ///< 1: an infrared camera's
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

#include "camera/records/rows_end.inc"
// clang-format on

static_assert(sizeof(sFlashMetaData) == 84);
