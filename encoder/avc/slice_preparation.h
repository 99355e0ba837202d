#pragma once

#include "encoder/records/common_params.h"
#include "encoder/records/h264_parameter_sets.h"
#include "encoder/records/h264_slice.h"

#include <cstdint>

// Completes the slice record of a frame whose references and QP the firmware manages.

/// From the context's frame record and the references that were chosen for it. noFrameNumAdvance
/// keeps frame_num for a frame that is prepared once more. Returns 1 without common parameters,
/// else 0.
int MIREL_H264_PrepareSliceHeader(sCommonParams* common, const H264_PICTURE_HEADER_PARAMS* pps,
                                  H264_SLICE_HEADER_PARAMS* slice, std::uint32_t context,
                                  bool noFrameNumAdvance);

/// The record stays as it is when something is missing or the frame type is unknown. Returns 0.
int prepareSliceHeaderForFW(sCommonParams& common, const H264_PICTURE_HEADER_PARAMS* pps,
                            H264_SLICE_HEADER_PARAMS* slice, const SlicePerFrameFields* s,
                            std::uint32_t context, bool noFrameNumAdvance);
