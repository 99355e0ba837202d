#pragma once

#include <cstdint>

/// Frame types as the frame-type decision gives them.
enum FrameType : std::uint32_t {
    FRAME_TYPE_I = 0,
    FRAME_TYPE_P = 1,
    FRAME_TYPE_B = 2,
    FRAME_TYPE_IDR = 3,
    FRAME_TYPE_DROPPED = 4,   ///< only in answers: dropped, flushed or stopped
    FRAME_TYPE_UNDECIDED = 5, ///< only in commands: the firmware chooses
    FRAME_TYPE_B_NON_REFERENCE = 11,
};

/// Whether a frame of this type can be coded.
constexpr bool isKnownType(std::uint32_t frameType) {
    return frameType <= FRAME_TYPE_IDR || frameType == FRAME_TYPE_B_NON_REFERENCE;
}

/// Slice types of the slice records, as H.264 codes them.
enum SliceType : std::uint32_t {
    SLICE_TYPE_P = 0,
    SLICE_TYPE_B = 1,
    SLICE_TYPE_I = 2,
    SLICE_TYPE_SP = 3,
    SLICE_TYPE_SI = 4,
};

/// What the host says of one frame, with the picture order count that the controller gave it.
struct _sMIRELFrameInfo {
    std::uint32_t frameNumber;
    std::uint32_t frameType; ///< FrameType
    std::uint64_t timeStamp;
    std::uint64_t timeScale;
    std::uint16_t temporalId;
    std::uint16_t hierarchyLevel;
    std::int32_t PicOrderCntVal;
    float
        limitSeconds[2]; ///< data-rate limits in force: at most limitBits[i] in any limitSeconds[i]
    float limitBits[2];
};

/// The buffers of one picture. A luma address of 0 stands for no picture.
struct PictureBuffers {
    std::uint64_t luma;
    std::uint64_t chroma;
    std::uint64_t third; ///< a quarter-size copy for the low-resolution search
};

struct ReferencePicture {
    PictureBuffers buffers;
    std::int32_t identifier; ///< H.264: frame number, H.265: picture order count
    std::uint32_t ordinal;   ///< how many references were marked before it since the last IDR frame
};

/// H.264 reordering of list 0.
struct ReferenceModification {
    std::uint32_t type; ///< 0 none, 1 short-term
    std::uint32_t abs_diff_pic_num_minus1;
};

/// What the decoded-picture-buffer manager chose for one frame.
struct ReferenceFrameInfoData {
    std::uint8_t nonReference;
    ReferencePicture l0[4];
    ReferencePicture l1[4];
    PictureBuffers reconstruction;
    std::uint64_t auxiliary[8];
    ReferenceModification l0Modification[2];
    std::uint32_t longTermReference;
    std::uint32_t adaptiveMarking;
};

/// What completes the slice record of one frame.
struct SlicePerFrameFields {
    std::uint32_t frameType; ///< FrameType
    std::uint32_t temporalId;
    std::uint8_t qp;
    std::int32_t frameNumber; ///< H.264 takes it as the picture order count
    std::uint8_t nonReference;
};
