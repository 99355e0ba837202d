#pragma once

#include "encoder/records/hevc_parameter_sets.h"
#include "encoder/records/hevc_reference_sets.h"
#include "encoder/records/hevc_slice.h"
#include "encoder/records/video_params.h"

#include <cstdint>

/// Prints what the bits of `verbose` ask for: 0x10 the options and 0x02 the parameter sets of a
/// session, 0x04 the slice record and 0x200 the reference sets of a frame.
void DebugInit(const MIREL_VIDEO_PARAMS& video, const HEVC_SEQUENCE_HEADER_PARAMS& sps,
               const HEVC_PICTURE_HEADER_PARAMS& pps, const HEVC_RPS_PARAMS& rps);
void DebugEncode(std::uint32_t verbose, const HEVC_SLICE_HEADER_PARAMS& slice,
                 const HEVC_RPS_PARAMS& rps);
