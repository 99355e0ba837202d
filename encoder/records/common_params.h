#pragma once

#include "encoder/records/frame.h"

#include <cstdint>

/// State that H.264 slice headers carry from frame to frame.
struct H264SliceState {
    /// Look-ahead and final pass code the same pictures, each with its own count.
    struct Pass {
        std::uint32_t frame_num;
        std::uint32_t idr_pic_id; ///< of the last IDR frame
        std::int32_t idrPicOrderCnt;
        std::uint8_t previousNonReference;
    } pass[2];
};

/// What H.265 slice records tell the hardware of earlier frames. References bear numbers of two
/// bits there, new ones in every frame.
struct HevcSliceState {
    struct Reference {
        std::int32_t poc;
        std::uint32_t id;
    };
    struct Picture {
        std::int32_t poc = -1; ///< no picture
        std::uint32_t l0Count = 0;
        std::uint32_t l1Count = 0;
        Reference l0[4] = {};
        Reference l1[4] = {};
    };
    /// Look-ahead and final pass code the same pictures, each with its own memory. A picture lies
    /// at its picture order count modulo 16. Those further back have no motion to take over.
    struct Pass {
        std::uint32_t idrBase; ///< frame number of the last IDR frame
        Picture pictures[16];
    } pass[2];
    std::uint32_t sliceKind; ///< 0 intra, 1 P, 2 B
    std::uint8_t nonReference;
    std::uint8_t
        plainFirstLayer; ///< P frames of the first temporal layer are plain trailing pictures
};

/// One frame is prepared while the other is in the hardware.
struct EncodingContext {
    _sMIRELFrameInfo frame;
    ReferenceFrameInfoData references;
};

/// A session's common encoding parameters: the part that reference pictures and slice headers need.
struct sCommonParams {
    std::uint32_t codecType; ///< 0 H.264, 1 H.265
    std::uint32_t clientId;
    std::uint32_t ui32RCFlag; ///< 0 off, 1 rate control, 2 fixed QP
    std::uint32_t ui32InitialQpI;
    std::uint32_t ui32InitialQpP;
    std::uint32_t ui32InitialQpB;
    std::uint32_t dpbPassIndex;
    std::uint32_t lookAheadPassRcIndex;
    std::uint8_t currentQp[2]; ///< by lookAheadPassRcIndex
    EncodingContext contexts[2];
    H264SliceState h264;
    HevcSliceState hevc;
};
