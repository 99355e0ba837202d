#pragma once

#include "encoder/records/h264_parameter_sets.h"
#include "encoder/records/video_params.h"

#include <cstdint>

/// What the host set up for an H.264 session, as far as the dump tells it.
struct H264DumpedSession {
    std::uint32_t verbose;
    std::uint32_t slices;
    std::uint32_t ui32RCFlag;
    std::uint32_t skip_mode;
    std::uint32_t qcoeff_cancel;
    std::uint32_t search_range;
    std::uint32_t enable_IPCM_in_IntraSlice;
    std::uint32_t p_apsCavlc[4][2];
    std::uint32_t p_apsSrcNbrInfo;
    std::uint32_t p_apsSrcNbrPixels;
    std::uint32_t p_apsSrcNbrData;
};

/// Prints the groups that `verbose` selects: bit 1 parameter sets, bit 3 buffers, bit 4 options.
void DebugInit(const H264DumpedSession& session, const MIREL_VIDEO_PARAMS& video,
               const H264_SEQUENCE_HEADER_PARAMS& sps, const H264_PICTURE_HEADER_PARAMS& pps);
