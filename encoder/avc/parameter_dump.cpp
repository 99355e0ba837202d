/*
 * Prints an H.264 session's settings for debugging, in up to three sections chosen by bits of the
 * session's verbose word. Plain members of the parameter sets go through tables that pair a label
 * with an offset into the structure, while arrays and values from the session or video parameters
 * are printed one by one. It only reads what it is given.
 */
#include "encoder/avc/parameter_dump.h"

#include "encoder/print.h"
#include "encoder/print_fields.h"

namespace {

// These masks are independent and may be combined: a verbose word of 0x12 selects the parameter
// sets and the initial options, but not the buffers.
constexpr std::uint32_t kVerboseSpsPps = 1 << 1;
constexpr std::uint32_t kVerboseBuffers = 1 << 3;
constexpr std::uint32_t kVerboseInitParams = 1 << 4;

// Takes a member path, nested ones such as VUI.video_format included, so that a table entry needs
// no more than the member's name.
#define SPS_FIELD(name) FIELD_OF(H264_SEQUENCE_HEADER_PARAMS, name)
// The constraint flags are written out by hand because their labels differ from the member:
// constraint_set0_flag is element 0 of the array constraint_set_flag.
constexpr PrintedField kSpsFields[] = {
    SPS_FIELD(profile_idc),
    {"constraint_set0_flag", offsetof(H264_SEQUENCE_HEADER_PARAMS, constraint_set_flag[0]), 4},
    {"constraint_set1_flag", offsetof(H264_SEQUENCE_HEADER_PARAMS, constraint_set_flag[1]), 4},
    {"constraint_set2_flag", offsetof(H264_SEQUENCE_HEADER_PARAMS, constraint_set_flag[2]), 4},
    {"constraint_set3_flag", offsetof(H264_SEQUENCE_HEADER_PARAMS, constraint_set_flag[3]), 4},
    {"constraint_set4_flag", offsetof(H264_SEQUENCE_HEADER_PARAMS, constraint_set_flag[4]), 4},
    {"constraint_set5_flag", offsetof(H264_SEQUENCE_HEADER_PARAMS, constraint_set_flag[5]), 4},
    SPS_FIELD(level_idc),
    SPS_FIELD(seq_parameter_set_id),
    SPS_FIELD(chroma_format_idc),
    SPS_FIELD(separate_colour_plane_flag),
    SPS_FIELD(bit_depth_luma_minus8),
    SPS_FIELD(bit_depth_chroma_minus8),
    SPS_FIELD(qpprime_y_zero_transform_bypass_flag),
    SPS_FIELD(scaling_matrix),
    SPS_FIELD(seq_scaling_matrix_present_flag),
    SPS_FIELD(log2_max_frame_num_minus4),
    SPS_FIELD(pic_order_cnt_type),
    SPS_FIELD(log2_max_pic_order_cnt_lsb_minus4),
    SPS_FIELD(max_num_ref_frames),
    SPS_FIELD(gaps_in_frame_num_value_allowed_flag),
    SPS_FIELD(pic_width_in_mbs_minus1),
    SPS_FIELD(pic_height_in_map_units_minus1),
    SPS_FIELD(frame_mbs_only_flag),
    SPS_FIELD(direct_8x8_inference_flag),
};

// The offsets count from the start of the whole sequence header, not from its VUI part, so this
// table has to be printed with the address of the header itself. The same holds for the cropping
// table.
constexpr PrintedField kVuiFields[] = {
    SPS_FIELD(VUI.vui_parameters_present_flag),
    SPS_FIELD(VUI.aspect_ratio_info_present_flag),
    SPS_FIELD(VUI.overscan_info_present_flag),
    SPS_FIELD(VUI.video_signal_type_present_flag),
    SPS_FIELD(VUI.video_format),
    SPS_FIELD(VUI.video_full_range_flag),
    SPS_FIELD(VUI.colour_description_present_flag),
    SPS_FIELD(VUI.colour_primaries),
    SPS_FIELD(VUI.transfer_characteristics),
    SPS_FIELD(VUI.matrix_coefficients),
    SPS_FIELD(VUI.timing_info_present_flag),
    SPS_FIELD(VUI.nal_hrd_parameters_present_flag),
    SPS_FIELD(VUI.vcl_hrd_parameters_present_flag),
    SPS_FIELD(VUI.pic_struct_present_flag),
    SPS_FIELD(VUI.bitstream_restriction_flag),
};

constexpr PrintedField kCropFields[] = {
    SPS_FIELD(CropParams.frame_cropping_flag),      SPS_FIELD(CropParams.frame_crop_left_offset),
    SPS_FIELD(CropParams.frame_crop_right_offset),  SPS_FIELD(CropParams.frame_crop_top_offset),
    SPS_FIELD(CropParams.frame_crop_bottom_offset),
};

#define PPS_FIELD(name) FIELD_OF(H264_PICTURE_HEADER_PARAMS, name)
// The chroma QP offsets are missing here because they are arrays; printParameterSets prints them
// in a loop of its own.
constexpr PrintedField kPpsFields[] = {
    PPS_FIELD(pic_parameter_set_id),
    PPS_FIELD(seq_parameter_set_id),
    PPS_FIELD(entropy_coding_mode_flag),
    PPS_FIELD(bottom_field_pic_order_in_frame_present_flag),
    PPS_FIELD(num_slice_groups_minus1),
    PPS_FIELD(num_ref_idx_l0_default_active_minus1),
    PPS_FIELD(num_ref_idx_l1_default_active_minus1),
    PPS_FIELD(weighted_pred_flag),
    PPS_FIELD(weighted_bipred_idc),
    PPS_FIELD(pic_init_qp_minus26),
    PPS_FIELD(pic_init_qs_minus26),
    PPS_FIELD(deblocking_filter_control_present_flag),
    PPS_FIELD(constrained_intra_pred_flag),
    PPS_FIELD(redundant_pic_cnt_present_flag),
    PPS_FIELD(transform_8x8_mode_flag),
    PPS_FIELD(pic_scaling_matrix_present_flag),
};

// Width and height come from the video parameters, the rest from the session. Modes are printed as
// raw numbers with their meanings spelled out in the text, so a change to the values of a mode
// needs a change to its message.
void printOptions(const H264DumpedSession& session, const MIREL_VIDEO_PARAMS& video) {
    encoderPrint("----MIREL_VERBOSE_INIT_PARAMS----\n");
    encoderPrint("width: %d\n", video.ui32Width);
    encoderPrint("height: %d\n", video.ui32Height);
    encoderPrint("number of slices: %d\n", session.slices);
    encoderPrint("rate control flag: %d(0: MIREL_RC_OFF, 1: MIREL_RC_ON, 2: MIREL_RC_FIXQP)\n",
                 session.ui32RCFlag);
    encoderPrint("skip mode: %d (0: normal, 1: natural skip, 2: adaptive)\n", session.skip_mode);
    encoderPrint(
        "DCT coefficient cancellation mode: %d (0: normal, 1: natural skip, 2: adaptive)\n",
        session.qcoeff_cancel);
    encoderPrint("search range: %d(0 : +/-192H by +/-96V, 1 : +/-128H by +/-64V, 2 : +/-64H by "
                 "+/-32V)\n",
                 session.search_range);
    encoderPrint("Disable all intra modes in intra slices: %d(i.e., code macro-blocks in I slices "
                 "as I_PCM).\n",
                 session.enable_IPCM_in_IntraSlice);
}

// Prints the stored values as 32-bit hexadecimal words, not what the buffers contain. The loop
// bounds are literals and must not exceed the dimensions of the arrays they index.
void printBuffers(const H264DumpedSession& session, const MIREL_VIDEO_PARAMS& video) {
    encoderPrint("----MIREL_VERBOSE_BUFFERS----\n");
    for (int i = 0; i < 5; ++i) {
        encoderPrint("p_apsCoded[%d]:%08x\n", i, video.p_apsCoded[i]);
        encoderPrint("p_apsCodedSize[%d]:%08x\n", i, video.p_apsCodedSize[i]);
        encoderPrint("p_apscoded_dataHeader[%d]:%08x\n", i, video.p_apscoded_dataHeader[i]);
    }
    // Of the last dimension just element 0 is shown, for both sets of 16 pictures.
    for (int set = 0; set < 2; ++set)
        for (int i = 0; i < 16; ++i)
            encoderPrint("p_apsReconPictures[%d][%d][0]:%08x\n", set, i,
                         video.p_apsReconPictures[set][i][0]);
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 2; ++j)
            encoderPrint("p_apsCavlc[%d][%d]:%08x\n", i, j, session.p_apsCavlc[i][j]);
    encoderPrint("p_apsSrcNbrInfo:%08x\n", session.p_apsSrcNbrInfo);
    encoderPrint("p_apsSrcNbrPixels:%08x\n", session.p_apsSrcNbrPixels);
    encoderPrint("p_apsSrcNbrData:%08x\n", session.p_apsSrcNbrData);
}

void printParameterSets(const H264_SEQUENCE_HEADER_PARAMS& sps,
                        const H264_PICTURE_HEADER_PARAMS& pps) {
    encoderPrint("----MIREL_VERBOSE_SPS_PPS----\n");
    encoderPrint("----SPS----\n");
    encoderPrint("SPS header length:%d\n", sps.header_len);
    printFields("SPSparams.", &sps, kSpsFields);
    // H.264 has twelve of these flags only for 4:4:4 and eight for the other chroma formats, but
    // all twelve are printed whatever chroma_format_idc says.
    for (int i = 0; i < 12; ++i)
        encoderPrint("SPSparams.seq_scaling_list_present_flag[%d] %d\n", i,
                     sps.seq_scaling_list_present_flag[i]);
    encoderPrint("\n");
    encoderPrint("----VUI----\n");
    printFields("SPSparams.", &sps, kVuiFields);
    encoderPrint("----CropParams----\n");
    printFields("SPSparams.", &sps, kCropFields);
    encoderPrint("----PPS----\n");
    encoderPrint("PPS header length:%d\n", pps.header_len);
    printFields("PPSParams.", &pps, kPpsFields);
    // The two offsets of an index are printed next to each other, so a pair can be compared line
    // by line.
    for (int i = 0; i < 8; ++i) {
        encoderPrint("PPSParams.chroma_qp_index_offset[%d] %d\n", i, pps.chroma_qp_index_offset[i]);
        encoderPrint("PPSParams.second_chroma_qp_index_offset[%d] %d\n", i,
                     pps.second_chroma_qp_index_offset[i]);
    }
}

} // namespace

// The order of the sections is fixed by these tests, not by the bits' positions: 0x0A prints the
// buffers first and the parameter sets after them, though the latter have the lower bit. With none
// of the three bits set nothing is printed.
void DebugInit(const H264DumpedSession& session, const MIREL_VIDEO_PARAMS& video,
               const H264_SEQUENCE_HEADER_PARAMS& sps, const H264_PICTURE_HEADER_PARAMS& pps) {
    if (session.verbose & kVerboseInitParams) printOptions(session, video);
    if (session.verbose & kVerboseBuffers) printBuffers(session, video);
    if (session.verbose & kVerboseSpsPps) printParameterSets(sps, pps);
}
