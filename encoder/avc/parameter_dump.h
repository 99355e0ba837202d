#pragma once

#include <cstdint>

#include "encoder/records/h264_parameter_sets.h"
#include "encoder/records/video_params.h"

// What the host set up for an H.264 session, as far as the dump tells it.
struct H264DumpedSession {
    uint32_t verbose;
    uint32_t slices;
    uint32_t ui32RCFlag;
    uint32_t skip_mode;
    uint32_t qcoeff_cancel;
    uint32_t search_range;
    uint32_t enable_IPCM_in_IntraSlice;
    uint32_t p_apsCavlc[4][2];
    uint32_t p_apsSrcNbrInfo;
    uint32_t p_apsSrcNbrPixels;
    uint32_t p_apsSrcNbrData;
};

// Prints the groups that `verbose` selects: bit 1 parameter sets, bit 3 buffers, bit 4 options.
void DebugInit(const H264DumpedSession& session, const MIREL_VIDEO_PARAMS& video,
               const H264_SEQUENCE_HEADER_PARAMS& sps, const H264_PICTURE_HEADER_PARAMS& pps);
