/*
 * Puts together the video, sequence and picture parameter sets of an H.265 session and lists them
 * in headers_, in that order. The host's two flags decide whether the sets are written here from
 * the records or taken as the bytes the host supplied. Writing changes the records as it goes:
 * ids, flags and lengths are overwritten, and the picture record ends up describing the last set
 * written. headers_ is filled from the records and from ppsBytes_, so both have to outlive its
 * use.
 */
#include "encoder/hevc/parameter_sets.h"

#include "encoder/bits/hevc_parameter_sets.h"
#include "encoder/bits/hevc_video_parameter_set.h"
#include "encoder/hevc/scaling_lists.h"
#include "encoder/print.h"

namespace {

/// The pipe is told of the chroma offsets only, and codes as if the range extension's other fields
/// were absent. Older profiles have none of them.
void leaveOutUnknownTools(const HEVC_SEQUENCE_HEADER_PARAMS& sps, HEVC_PICTURE_HEADER_PARAMS& pps) {
    // H.265 numbers the range extension profile 4, so a Main 10 stream, profile 2, loses the
    // extension flag here.
    constexpr std::uint32_t rangeExtensions = 4;
    if (sps.PTL.general_profile_idc < rangeExtensions) pps.pps_range_extension_flag = 0;
    if (!hasRangeExtension(pps)) pps.chroma_qp_offset_list_enabled_flag = 0;
    pps.cross_component_prediction_enabled_flag = 0;
    pps.log2_max_transform_skip_block_size_minus2 = 0;
    pps.log2_sao_offset_scale_luma = pps.log2_sao_offset_scale_chroma = 0;
}

} // namespace

MirelStatus HevcParameterSets::prepare(HEVC_VIDEO_HEADER_PARAMS& vps,
                                       HEVC_SEQUENCE_HEADER_PARAMS& sps,
                                       HEVC_PICTURE_HEADER_PARAMS& pps, const HEVC_RPS_PARAMS& rps,
                                       const std::uint32_t (&pps_ids)[kMaxPps],
                                       std::uint32_t num_pps, bool sharesOffsets) {
    // Emptied first, so after a failure it holds nothing or just the areas added before the one
    // that failed.
    headers_.clear();
    // Both flags are reduced to true or false before they are compared, so 1 and 2 agree. A
    // mixture is refused because write() makes all three sets together.
    if (!sps.bFWCreatesHeader != !pps.bFWCreatesHeader) return MIREL_STATUS_INVALID_PARAMETERS;
    const bool ownHeaders = sps.bFWCreatesHeader;
    if (ownHeaders)
        if (const MirelStatus status = write(vps, sps, pps, rps, pps_ids, num_pps, sharesOffsets);
            status != MIREL_STATUS_SUCCESS)
            return status;

    // Only the picture sets change their place: the video and sequence sets are read from their
    // records in both cases.
    const std::span<const std::uint8_t> ppsArea =
        ownHeaders ? std::span<const std::uint8_t>(ppsBytes_)
                   : std::span<const std::uint8_t>(pps.header_bytes);
    for (const auto& [area, length] :
         {std::pair(std::span<const std::uint8_t>(vps.header_bytes), vps.header_len),
          std::pair(std::span<const std::uint8_t>(sps.header_bytes), sps.header_len),
          std::pair(ppsArea, pps.header_len)})
        if (const MirelStatus status = headers_.add(area, length); status != MIREL_STATUS_SUCCESS)
            return status;
    return MIREL_STATUS_SUCCESS;
}

MirelStatus HevcParameterSets::write(HEVC_VIDEO_HEADER_PARAMS& vps,
                                     HEVC_SEQUENCE_HEADER_PARAMS& sps,
                                     HEVC_PICTURE_HEADER_PARAMS& pps, const HEVC_RPS_PARAMS& rps,
                                     const std::uint32_t (&pps_ids)[kMaxPps], std::uint32_t num_pps,
                                     bool sharesOffsets) {
    // Checked before pps_ids is indexed. A count of 0 gives the same as 1, since the first set is
    // written outside the loop.
    if (num_pps > kMaxPps) return MIREL_STATUS_INVALID_PARAMETERS;
    WriteBits writer(true);
    HEVC_VPS(vps, writer).video_header_parameter_set_rbsp();
    sps.sps_video_parameter_set_id = vps.vps_video_parameter_set_id;
    HEVC_SPS(sps, writer).seq_parameter_set_rbsp(HEVC_RPS(rps, 0));

    leaveOutUnknownTools(sps, pps);
    // Cleared once and not for each set: prepare() hands over all picture sets as one area with
    // this one length.
    pps.header_len = 0;
    pps.pps_seq_parameter_set_id = sps.sps_seq_parameter_set_id;
    pps.pps_pic_parameter_set_id = pps_ids[0];
    pps.pps_scaling_list_data_present_flag = 0;
    HEVC_PPS ppsWriter(pps, writer, ppsBytes_);
    ppsWriter.pic_parameter_set_rbsp();
    // With three ids the first set goes out without lists and the other two with them. The
    // argument chooses the entry of the chroma offsets: i for a set's own, 0 for the first one's.
    for (std::uint32_t i = 1; i < num_pps; ++i) {
        pps.pps_pic_parameter_set_id = pps_ids[i];
        // Where the sequence has no scaling lists, a picture can't have any.
        pps.pps_scaling_list_data_present_flag = sps.scaling_list_enabled_flag != 0;
        GenerateScalingListDataPPS(pps);
        ppsWriter.pic_parameter_set_rbsp(sharesOffsets ? 0 : i);
        encoderDebug("pps 2 header_len bits = %d bytes = %d pps_pic_parameter_set_id = %d\n",
                     pps.header_len, pps.header_len / 8, pps.pps_pic_parameter_set_id);
    }
    return writer.status();
}
