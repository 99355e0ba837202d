#pragma once
// How the pipeline treats a frame, and what for: blocks of the record that travels with the frame.
// Rows are read as in rows.inc.

#include "camera/records/geometry.h"
#include "camera/records/owner.h"

class CBuffer;

/// Which blocks write a frame's pictures.
enum eOutputMode : std::uint32_t {
    OUTPUT_MODE_SCALERS = 0,
    OUTPUT_MODE_YCC = 2, ///< the colour block alone
    OUTPUT_MODE_YCC_AND_SCALERS = 3,
    OUTPUT_MODE_DECIMATED_AUX = 4, ///< the second scaler not for every frame
};

// clang-format off
#include "camera/records/rows.inc"

/// What the frame is to the history that stills are taken from.
struct sHistoryMeta {
    BLOCK(sHistoryMeta, 7928);
    FIELD(  7928, capture, u8,  bEnqueueFrame, 0);
    FIELD(  7929, capture, u8,  bCaptureNow, 0);
    FIELD(  7930, capture, u8,  bFlashCapture, 0);
    FIELD(  7931, capture, u8,  bLastFrame, 0);          ///< of the stream
    FIELD(  7932, capture, u8,  reqCaptureFrameType, 0); ///< as the host has asked for this frame of a bracket
    FIELD(  7933, history, u8,  captureFrameType, 0);
    FIELD(  7934, capture, u8,  bGenerateReflowAWB, 0);
    FIELD(  7935, capture, u8,  bApplyReflowAWB, 0);
    FREE(   7936, 7937);
    FIELD(  7937, history, u8,  bUseRefFrame, 0);
    FIELD(  7938, history, u8,  rerPass, 0);
    FIELD(  7939, history, u8,  bSyncDone, 0);
    FIELD(  7940, history, u8,  uBracketingCount, 0);
    FREE(   7941, 7944);
    FIELD(  7944, history, u32, multiPass, 0);           ///< sMultiPassProcessing
    FIELD(  7948, capture, sSize16, sifrImageSize, {});
    FIELD(  7952, capture, sSize16, sifrCropSize, {});
    FREE(   7956, 7992);
};

/// Which of a frame's outputs the flow makes, and where they go.
struct sOutputMeta {
    BLOCK(sOutputMeta, 7500);
    FIELD(  7500, algorithm_control, u32, mode);          ///< eOutputMode
    FIELD(  7504, algorithm_control, u8,  bReprocess);    ///< the frame brings its own output buffer
    FREE(   7505, 7506);
    // The decimation service's answers for this frame.
    FIELD(  7506, algorithm_control, u8,  vioEnable);
    FIELD(  7507, algorithm_control, u8,  pyramidEnable);
    FIELD(  7508, algorithm_control, u8,  blurEnable);
    FIELD(  7509, algorithm_control, u8,  blurRequest);
    FREE(   7510, 7532);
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
    FIELD( 10238, algorithm_control, u8,       masterSwitched, 0);     ///< for white balance
    FREE(  10239, 10240);
    FIELD( 10240, algorithm_control, sBTRect,  previewMasterFOVInRaw);
    FIELD( 10256, algorithm_control, u32,      reflowFrame);           ///< whose white balance it has got
    // What others ask for.
    FREE(  10260, 10262);
    FIELD( 10262, history,           u8,       orderSyncExempt);
    FREE(  10263, 10280);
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

#include "camera/records/rows_end.inc"
// clang-format on
