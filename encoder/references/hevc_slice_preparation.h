#pragma once

#include "encoder/records/common_params.h"
#include "encoder/records/hevc_parameter_sets.h"
#include "encoder/records/hevc_slice.h"
#include "encoder/records/rate_control.h"

#include <cstdint>

// Completes an H.265 frame's slice record before the pipe is programmed: what the slice header says
// of the frame's kind and references, and what the hardware needs to scale motion vectors.

/// Sets slice type and picture order count from the frame that waits in `context`. In a hierarchy
/// the frame brings its picture order count, otherwise frames are counted from the last IDR frame.
void MIREL_HEVC_Update_POClsb_SliceType(const sCommonParams& common,
                                        HEVC_SLICE_HEADER_PARAMS& slice, std::uint32_t context,
                                        HierarchicalMode hierarchicalMode, std::uint32_t maxPocLsb);

/// Answers 0, or 1 when the common parameters are missing. `lastCraPoc` tells the frames that are
/// shown before the last intra frame but coded after it.
int MIREL_HEVC_PrepareSliceHeader(sCommonParams* common, const HEVC_PICTURE_HEADER_PARAMS* pps,
                                  HEVC_SLICE_HEADER_PARAMS* slice, std::uint32_t context,
                                  bool bIntraAsTrailing, std::int32_t lastCraPoc);

/// The same for the low-resolution search, which may be a frame ahead of the pipe: what the session
/// remembers of earlier frames stays as it is.
int PrepareHevcSliceHeaderForSearch(sCommonParams& common, const HEVC_PICTURE_HEADER_PARAMS* pps,
                                    HEVC_SLICE_HEADER_PARAMS* slice, std::uint32_t context,
                                    bool bIntraAsTrailing);

int prepareHevcSliceHeaderForFW(sCommonParams& common, const HEVC_PICTURE_HEADER_PARAMS* pps,
                                HEVC_SLICE_HEADER_PARAMS* slice, const SlicePerFrameFields* s,
                                std::uint32_t context, bool bIntraAsTrailing,
                                std::int32_t lastCraPoc);

/// Gives references numbers below 4: those above take the free ones, in list order. False when
/// there are more than four references.
bool constrain_mb_ref_id_map_bitdepth_bslice(std::uint32_t (&l0)[4], std::uint32_t l0Count,
                                             std::uint32_t (&l1)[4], std::uint32_t l1Count);

/// The standard's scale factor for a motion vector that spans `td` pictures and shall span `tb`.
std::int32_t MotionVectorScale(std::int32_t tb, std::int32_t td);
