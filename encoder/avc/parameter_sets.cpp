#include "encoder/avc/parameter_sets.h"

#include "encoder/bits/h264_parameter_sets.h"

MirelStatus prepareH264ParameterSets(H264_SEQUENCE_HEADER_PARAMS& sps,
                                     H264_PICTURE_HEADER_PARAMS& pps, SessionHeaders& headers) {
    headers.clear();
    if (!sps.bFWCreatesHeader != !pps.bFWCreatesHeader) return MIREL_STATUS_INVALID_PARAMETERS;
    if (sps.bFWCreatesHeader) {
        pps.pic_scaling_matrix_present_flag = 0; // the record has no lists for it
        // The pipe weights by what the slice says, or not at all, but never by distance.
        if (pps.weighted_bipred_idc == 2) pps.weighted_bipred_idc = 0;
        WriteBits writer(true);
        SPS spsWriter(sps, writer);
        PPS ppsWriter(pps, writer);
        spsWriter.seq_parameter_set_rbsp();
        ppsWriter.pic_parameter_set_rbsp(spsWriter);
        if (!writer.ok()) return writer.status();
    }
    if (const MirelStatus status = headers.add(sps.header_bytes, sps.header_len);
        status != MIREL_STATUS_SUCCESS)
        return status;
    return headers.add(pps.header_bytes, pps.header_len);
}
