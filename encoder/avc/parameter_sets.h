#pragma once

#include "encoder/bits/session_headers.h"
#include "encoder/records/h264_parameter_sets.h"

/// The parameter sets of an H.264 session: written here when both records ask for it, otherwise the
/// host's own. The headers stand in the records.
MirelStatus prepareH264ParameterSets(H264_SEQUENCE_HEADER_PARAMS& sps,
                                     H264_PICTURE_HEADER_PARAMS& pps, SessionHeaders& headers);
