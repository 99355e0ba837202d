#pragma once

#include <cstdint>

#include "encoder/records/frame.h"

// State that H.264 slice headers carry from frame to frame.
struct H264SliceState {
    // Look-ahead and final pass code the same pictures, each with its own count.
    struct Pass {
        uint32_t frame_num;
        int32_t idrPicOrderCnt;
        uint8_t previousNonReference;
    } pass[2];
    uint32_t frame_num; // of the previous record, put back into the next one
    uint32_t idr_pic_id;
};

// One frame is prepared while the other is in the hardware.
struct EncodingContext {
    _sMIRELFrameInfo frame;
    ReferenceFrameInfoData references;
};

// A session's common encoding parameters: the part that reference pictures and slice headers need.
struct sCommonParams {
    uint32_t codecType; // 0 H.264, 1 H.265
    uint32_t clientId;
    uint32_t ui32RCFlag; // 0 off, 1 rate control, 2 fixed QP
    uint32_t ui32InitialQpI;
    uint32_t ui32InitialQpP;
    uint32_t ui32InitialQpB;
    uint32_t dpbPassIndex;
    uint32_t lookAheadPassRcIndex;
    uint8_t currentQp[2]; // by lookAheadPassRcIndex
    EncodingContext contexts[2];
    H264SliceState h264;
};
