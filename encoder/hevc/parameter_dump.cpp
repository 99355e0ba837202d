/*
 * Prints the encoder's settings and H.265 headers as text, one value to a line, in groups chosen
 * by bits of a verbosity word. Constant tables hold the name, offset and size of fields, and the
 * printing helpers read the values out of a record through an untyped pointer. Nothing checks that
 * a table belongs to the record it is used with, so each call must pair them correctly. DebugInit
 * handles the settings and parameter sets, DebugEncode the slice header and reference sets. The
 * order of tables and calls is the order of the output.
 */
#include "encoder/hevc/parameter_dump.h"

#include "encoder/print.h"
#include "encoder/print_fields.h"

#include <algorithm>

namespace {

// Independent bits that can be combined: 0x14 asks for the initial settings and the slices. The
// first and third are tested in DebugInit, the other two in DebugEncode.
constexpr std::uint32_t kVerboseSpsPps = 0x02, kVerboseSlice = 0x04, kVerboseInitParams = 0x10,
                        kVerboseRps = 0x200;

// A field that is printed under another name.
#define NAMED(record, name, field)                                                                 \
    PrintedField { name, offsetof(record, field), sizeof(record::field) }
// An array, by its first element.
#define EACH(record, field)                                                                        \
    PrintedField { #field, offsetof(record, field), sizeof(record::field[0]) }

// The colon is part of the printed name, which is why these two tables need no prefix.
#define OPTION(name) NAMED(MIREL_VIDEO_PARAMS, #name ":", name)
// Offsets count from the rate control record and not from the video parameters around it, so its
// table must be used with &video.rc.
#define RC(name) NAMED(MIREL_FW_RC_PARAMS, #name ":", name)
// This macro and those below tie a table to one record type. A path such as PTL.general_level_idc
// works as well, with the offset counted from the outer record.
#define SPS(name) FIELD_OF(HEVC_SEQUENCE_HEADER_PARAMS, name)
#define PPS(name) FIELD_OF(HEVC_PICTURE_HEADER_PARAMS, name)
#define SH(name) FIELD_OF(HEVC_SLICE_HEADER_PARAMS, name)
#define SET(name) FIELD_OF(HEVC_SHORT_TERM_RPS, name)
#define VUI(name) FIELD_OF(HEVC_VUI_PARAMS, name)
#define LONG_TERM(name) FIELD_OF(HEVC_SPS_LONG_TERM_RPS, name)

// clang-format off
constexpr PrintedField kOptions[] = {
    OPTION(ui32Width), OPTION(ui32Height), OPTION(EnableSelStatsFlags), OPTION(bEnableFwOverride),
    OPTION(bEnableMBInputCtrl), OPTION(bEnableContextSwitchInTheMiddleOfAFrame),
    OPTION(bDisableBinCountsInNALunitCheck), OPTION(MaxMvsPer2Mb), OPTION(MaxSubMbRectSize),
    OPTION(BFrames), OPTION(LowDelay), OPTION(verbose), OPTION(bDisableIntra4x4),
    OPTION(bDisableIntra8x8), OPTION(bDisableIntra16x16), OPTION(bRestrictInter4x4),
    OPTION(search_range), OPTION(disable_skip_mode), OPTION(disable_intra_mode),
    OPTION(enable_IPCM_in_IntraSlice), OPTION(bSkipThrdEn), OPTION(no_bipred), OPTION(pix_pck),
    OPTION(mode_8x8_transform), OPTION(skip_mode), OPTION(qcoeff_cancel), OPTION(numFPCPUCand),
    OPTION(visible_offx), OPTION(visible_offy), OPTION(visible_width), OPTION(visible_height),
    OPTION(sao_enb_config), OPTION(sao_rdd_off_offset_luma), OPTION(sao_rdd_off_offset_chroma),
    OPTION(sao_eo_bo_offset_config), OPTION(input_bitdepth), OPTION(ltr_refidx),
    OPTION(long_term_ref), OPTION(max_num_ref_frames)};
// Separate from the options above because one table can serve just one base address.
constexpr PrintedField kRateOptions[] = {
    RC(ui32Bitrate), RC(ui32IdrPeriod), RC(bAllowFrameReordering), RC(TotalNumberOfFrames),
    RC(ui32AverageNonDroppableFrameRate), RC(ui32ExpectedFrameRate), RC(ui32RCFlag),
    RC(bEnableQPMod), RC(bEnableQPModChroma), RC(bEnableLamdaMod), RC(bEnableQPModRefresh),
    RC(bUseCAVLCBits), RC(bUseFrameDrop), RC(eStaticAreasLowQpSel), RC(RealTimeClient),
    RC(SoftMinQP), RC(ME_FullPelLambda), RC(ME_SubPelLambda), RC(ME_LowResLambda),
    RC(MD_InterLambda), RC(MD_IntraLambda), RC(MD_IntraOffset), RC(usageMode), RC(ui32InitialQpI),
    RC(ui32InitialQpP), RC(ui32InitialQpB)};

// The sequence header is split into four tables, as the per-layer arrays and the long-term
// pictures, which need other calls, are printed in between.
constexpr PrintedField kSpsHead[] = {
    SPS(SizeOfStructure), SPS(sps_video_parameter_set_id), SPS(sps_max_sub_layers_minus1),
    SPS(sps_seq_parameter_set_id), SPS(chroma_format_idc), SPS(PTL.general_profile_idc),
    SPS(PTL.general_level_idc), SPS(separate_colour_plane_flag), SPS(pic_width_in_luma_samples),
    SPS(pic_height_in_luma_samples), SPS(picWidthInCtbsY), SPS(picHeightInCtbsY),
    NAMED(HEVC_SEQUENCE_HEADER_PARAMS, "ConfWindowParamsconformance_window_flag", ConfWindowParams.conformance_window_flag),
    SPS(ConfWindowParams.conf_win_left_offset), SPS(ConfWindowParams.conf_win_right_offset),
    SPS(ConfWindowParams.conf_win_top_offset), SPS(ConfWindowParams.conf_win_bottom_offset),
    SPS(bit_depth_luma_minus8), SPS(bit_depth_chroma_minus8),
    SPS(log2_max_pic_order_cnt_lsb_minus4), SPS(sps_sub_layer_ordering_info_present_flag),
    SPS(log2_min_luma_coding_block_size_minus3)};
// EACH stores the offset of the whole array but the size of one element, so that the index given
// at printing can step through it. The table doesn't hold the length; the caller supplies it.
constexpr PrintedField kSpsLayers[] = {
    EACH(HEVC_SEQUENCE_HEADER_PARAMS, sps_max_dec_pic_buffering_minus1),
    EACH(HEVC_SEQUENCE_HEADER_PARAMS, sps_max_num_reorder_pics),
    EACH(HEVC_SEQUENCE_HEADER_PARAMS, sps_max_latency_increase_plus1)};
constexpr PrintedField kSpsTools[] = {
    SPS(log2_diff_max_min_luma_coding_block_size), SPS(log2_min_transform_block_size_minus2),
    SPS(log2_diff_max_min_transform_block_size), SPS(max_transform_hierarchy_depth_inter),
    SPS(max_transform_hierarchy_depth_intra), SPS(scaling_list_enabled_flag),
    SPS(sps_scaling_list_data_present_flag), SPS(amp_enabled_flag),
    SPS(sample_adaptive_offset_enabled_flag), SPS(pcm_enabled_flag),
    SPS(pcm_sample_bit_depth_luma_minus1), SPS(pcm_sample_bit_depth_chroma_minus1),
    SPS(log2_min_pcm_luma_coding_block_size_minus3),
    SPS(log2_diff_max_min_pcm_luma_coding_block_size), SPS(pcm_loop_filter_disabled_flag)};
// Comes after the long-term pictures, as these fields do in the H.265 sequence parameter set.
constexpr PrintedField kSpsTail[] = {
    SPS(sps_temporal_mvp_enabled_flag), SPS(strong_intra_smoothing_enabled_flag),
    SPS(sps_extension_flag), SPS(bFWCreatesHeader), SPS(header_len), SPS(epc)};
// These fields live in the long-term record and not in the sequence header, although they are
// printed under the same prefix.
constexpr PrintedField kLongTerm[] = {
    LONG_TERM(long_term_ref_pics_present_flag), LONG_TERM(num_long_term_ref_pics_sps)};
// Used twice: with the parameter sets for all 16 entries, and with the reference sets for as many
// as are in use.
constexpr PrintedField kLongTermEntries[] = {
    EACH(HEVC_SPS_LONG_TERM_RPS, lt_ref_pic_poc_lsb_sps),
    EACH(HEVC_SPS_LONG_TERM_RPS, used_by_curr_pic_lt_sps_flag)};
// Offsets are relative to the VUI record, so the call passes &sps.VUI.
constexpr PrintedField kVui[] = {
    VUI(vui_parameters_present_flag), VUI(aspect_ratio_info_present_flag), VUI(aspect_ratio_idc),
    VUI(sar_width), VUI(sar_height), VUI(overscan_info_present_flag),
    VUI(video_signal_type_present_flag), VUI(video_format), VUI(video_full_range_flag),
    VUI(colour_description_present_flag), VUI(colour_primaries), VUI(transfer_characteristics),
    VUI(matrix_coeffs), VUI(chroma_loc_info_present_flag), VUI(chroma_sample_loc_type_top_field),
    VUI(chroma_sample_loc_type_bottom_field), VUI(neutral_chroma_indication_flag),
    NAMED(HEVC_VUI_PARAMS, "field_seq_flagg", field_seq_flag), VUI(frame_field_info_present_flag),
    VUI(default_display_window_flag), VUI(def_disp_win_bottom_offset), VUI(def_disp_win_top_offset),
    VUI(def_disp_win_right_offset), VUI(def_disp_win_left_offset),
    VUI(vui_timing_info_present_flag), VUI(bitstream_restriction_flag),
    VUI(tiles_fixed_structure_flag), VUI(motion_vectors_over_pic_boundaries_flag),
    VUI(restricted_ref_pic_lists_flag), VUI(min_spatial_segmentation_idc),
    VUI(max_bytes_per_pic_denom), VUI(max_bits_per_min_cu_denom),
    VUI(log2_max_mv_length_horizontal), VUI(log2_max_mv_length_vertical)};

// Printed ahead of the scalar fields of the picture header, since arrays take a call of their own.
constexpr PrintedField kPpsOffsets[] = {
    EACH(HEVC_PICTURE_HEADER_PARAMS, pps_cb_qp_offset),
    EACH(HEVC_PICTURE_HEADER_PARAMS, pps_cr_qp_offset)};
constexpr PrintedField kPps[] = {
    PPS(SizeOfStructure), PPS(pps_pic_parameter_set_id), PPS(pps_seq_parameter_set_id),
    PPS(dependent_slice_segments_enabled_flag), PPS(output_flag_present_flag),
    PPS(num_extra_slice_header_bits), PPS(sign_data_hiding_enabled_flag),
    PPS(cabac_init_present_flag), PPS(num_ref_idx_l0_default_active_minus1),
    PPS(num_ref_idx_l1_default_active_minus1), PPS(init_qp_minus26),
    PPS(constrained_intra_pred_flag), PPS(transform_skip_enabled_flag),
    PPS(cu_qp_delta_enabled_flag), PPS(diff_cu_qp_delta_depth),
    PPS(pps_slice_chroma_qp_offsets_present_flag), PPS(weighted_pred_flag),
    PPS(weighted_bipred_flag), PPS(transquant_bypass_enabled_flag), PPS(tiles_enabled_flag),
    PPS(entropy_coding_sync_enabled_flag), PPS(num_tile_columns_minus1), PPS(num_tile_rows_minus1),
    PPS(uniform_spacing_flag), PPS(loop_filter_across_tiles_enabled_flag),
    PPS(pps_loop_filter_across_slices_enabled_flag), PPS(deblocking_filter_control_present_flag),
    PPS(deblocking_filter_override_enabled_flag), PPS(pps_deblocking_filter_disabled_flag),
    PPS(pps_beta_offset_div2), PPS(pps_tc_offset_div2), PPS(pps_scaling_list_data_present_flag),
    PPS(lists_modification_present_flag), PPS(log2_parallel_merge_level_minus2),
    PPS(slice_segment_header_extension_present_flag), PPS(pps_extension_flag),
    PPS(pps_range_extension_flag), PPS(pps_multilayer_extension_flag), PPS(pps_extension_6bits),
    PPS(log2_max_transform_skip_block_size_minus2), PPS(cross_component_prediction_enabled_flag),
    PPS(chroma_qp_offset_list_enabled_flag), PPS(diff_cu_chroma_qp_offset_depth),
    PPS(chroma_qp_offset_list_len_minus1), PPS(log2_sao_offset_scale_luma),
    PPS(log2_sao_offset_scale_chroma), PPS(bFWCreatesHeader), PPS(header_len), PPS(epc)};
// Columns and rows share one count, so both arrays are listed to the same index.
constexpr PrintedField kTiles[] = {
    EACH(HEVC_PICTURE_HEADER_PARAMS, column_width_minus1),
    EACH(HEVC_PICTURE_HEADER_PARAMS, row_height_minus1)};

constexpr PrintedField kSliceHead[] = {
    SH(SizeOfStructure), SH(nal_unit_type), SH(first_slice_segment_in_pic_flag),
    SH(no_output_of_prior_pics_flag), SH(slice_pic_parameter_set_id),
    SH(dependent_slice_segment_flag), SH(slice_segment_address), SH(slice_type),
    SH(pic_output_flag), SH(colour_plane_id), SH(slice_pic_order_cnt_lsb),
    SH(short_term_ref_pic_set_sps_flag), SH(short_term_ref_pic_set_idx), SH(num_long_term_sps),
    SH(num_long_term_pics)};
// Five arrays that describe the same long-term picture at the same index, which is why they are
// printed side by side.
constexpr PrintedField kSliceLongTerm[] = {
    EACH(HEVC_SLICE_HEADER_PARAMS, lt_idx_sps), EACH(HEVC_SLICE_HEADER_PARAMS, poc_lsb_lt),
    EACH(HEVC_SLICE_HEADER_PARAMS, used_by_curr_pic_lt_flag),
    EACH(HEVC_SLICE_HEADER_PARAMS, delta_poc_msb_present_flag),
    EACH(HEVC_SLICE_HEADER_PARAMS, delta_poc_msb_cycle_lt)};
constexpr PrintedField kSliceTools[] = {
    SH(slice_temporal_mvp_enabled_flag), SH(slice_sao_luma_flag), SH(slice_sao_chroma_flag),
    SH(num_ref_idx_active_override_flag), SH(num_ref_idx_l0_active_minus1),
    SH(num_ref_idx_l1_active_minus1)};
// Follows the list modifications in the output, so it can't be joined to the table above without
// changing the order of lines.
constexpr PrintedField kSliceTail[] = {
    SH(mvd_l1_zero_flag), SH(cabac_init_flag), SH(collocated_from_l0_flag), SH(collocated_ref_idx),
    SH(wp.luma_log2_weight_denom), SH(wp.chroma_log2_weight_denom)};

// The prefix of these lines contains the number of the set, so printReferenceSets walks the table
// itself and does not use printFields.
constexpr PrintedField kSet[] = {
    SET(inter_ref_pic_set_prediction_flag), SET(delta_idx_minus1), SET(delta_rps_sign),
    SET(abs_delta_rps_minus1), SET(num_negative_pics), SET(num_positive_pics), SET(NumNegativePics),
    SET(NumPositivePics), SET(NumDeltaPocs)};
// Ten arrays, printed for 16 indices each, which makes 160 lines for one set.
constexpr PrintedField kSetEntries[] = {
    EACH(HEVC_SHORT_TERM_RPS, used_by_curr_pic_flag), EACH(HEVC_SHORT_TERM_RPS, use_delta_flag),
    EACH(HEVC_SHORT_TERM_RPS, delta_poc_s0_minus1),
    EACH(HEVC_SHORT_TERM_RPS, used_by_curr_pic_s0_flag),
    EACH(HEVC_SHORT_TERM_RPS, delta_poc_s1_minus1),
    EACH(HEVC_SHORT_TERM_RPS, used_by_curr_pic_s1_flag), EACH(HEVC_SHORT_TERM_RPS, UsedByCurrPicS0),
    EACH(HEVC_SHORT_TERM_RPS, UsedByCurrPicS1), EACH(HEVC_SHORT_TERM_RPS, DeltaPocS0),
    EACH(HEVC_SHORT_TERM_RPS, DeltaPocS1)};
// clang-format on

#undef NAMED
#undef EACH
#undef OPTION
#undef RC
#undef SPS
#undef PPS
#undef SH
#undef SET
#undef VUI
#undef LONG_TERM

/// Arrays side by side: all of them for each index.
void printArrays(const char* prefix, const void* record, std::span<const PrintedField> arrays,
                 std::uint32_t count) {
    // The index is the outer loop: arrays a and b come out as a[0], b[0], a[1], b[1]. No length is
    // checked, so count must not exceed the shortest array of the table.
    for (std::uint32_t i = 0; i < count; ++i)
        for (const PrintedField& array : arrays)
            encoderPrint("%s%s[%d] %d\n", prefix, array.name, i, array.ValueIn(record, i));
}

// The long-term pictures come as a separate record but are printed inside the sequence header's
// part.
void printParameterSets(const HEVC_SEQUENCE_HEADER_PARAMS& sps,
                        const HEVC_PICTURE_HEADER_PARAMS& pps,
                        const HEVC_SPS_LONG_TERM_RPS& longTerm) {
    encoderPrint("----MIREL_VERBOSE_SPS_PPS----\n");
    encoderPrint("----SPS----\n");
    printFields("SPSparams.", &sps, kSpsHead);
    // H.265 allows at most 7 temporal sub-layers. All are printed, also those above
    // sps_max_sub_layers_minus1.
    printArrays("SPSparams.", &sps, kSpsLayers, 7);
    printFields("SPSparams.", &sps, kSpsTools);
    // The record changes here while the prefix stays; passing &sps with this table would read
    // unrelated fields at these offsets.
    printFields("SPSparams.", &longTerm, kLongTerm);
    // Prints all 16 entries whatever the count says, unlike printReferenceSets, which stops at the
    // number in use.
    printArrays("SPSparams.", &longTerm, kLongTermEntries, 16);
    printFields("SPSparams.", &sps, kSpsTail);
    encoderPrint("\n");
    encoderPrint("----VUI----\n");
    printFields("SPSparams.VUI.", &sps.VUI, kVui);
    encoderPrint("\n");
    encoderPrint("----PPS----\n");
    printArrays("PPSParams.", &pps, kPpsOffsets, 8);
    printFields("PPSParams.", &pps, kPps);
    // Gives 512 lines, two for each index, however many tiles the picture has.
    printArrays("PPSParams.", &pps, kTiles, 256);
}

// Tables cover most of the header; the list modifications and the last weight are printed by hand
// between and after them.
void printSlice(const HEVC_SLICE_HEADER_PARAMS& slice) {
    // The list number becomes part of the printed name, so one lambda serves both lists. Entries
    // are printed even if the flag is 0 and they have no effect on the stream.
    const auto printList = [](int list, std::uint8_t flag, std::span<const std::uint32_t> entries) {
        encoderPrint("SHParams.ref_pic_list_mod.ref_pic_list_modification_flag_l%d %d\n", list,
                     flag);
        // The counter belongs to the loop and is raised within the call, where it is used once, so
        // the order in which arguments are evaluated doesn't matter.
        for (int i = 0; const std::uint32_t entry : entries)
            encoderPrint("SHParams.ref_pic_list_mod.list_entry_l%d[%d] %d\n", list, i++, entry);
    };
    const HEVC_REF_PIC_LIST_MOD& lists = slice.ref_pic_list_mod;
    encoderPrint("----MIREL_VERBOSE_SLICE----\n");
    printFields("SHParams.", &slice, kSliceHead);
    // All 16 indices are shown, not just those that num_long_term_sps and num_long_term_pics
    // cover.
    printArrays("SHParams.", &slice, kSliceLongTerm, 16);
    printFields("SHParams.", &slice, kSliceTools);
    printList(0, lists.ref_pic_list_modification_flag_l0, lists.list_entry_l0);
    printList(1, lists.ref_pic_list_modification_flag_l1, lists.list_entry_l1);
    printFields("SHParams.", &slice, kSliceTail);
    encoderPrint("SHParams.wp.delta_chroma_log2_weight_denom %d\n",
                 slice.wp.delta_chroma_log2_weight_denom);
}

// Short-term sets come first, each with its fields and then its arrays, and the long-term pictures
// last.
void printReferenceSets(const HEVC_RPS_PARAMS& rps) {
    const std::uint32_t sets = rps.strps.num_short_term_ref_pic_sets;
    encoderPrint("----MIREL_VERBOSE_RPS----\n");
    encoderPrint("----RPS----\n");
    encoderPrint("----RPS SHORT TERM----\n");
    encoderPrint("RPSparams.strps.num_short_term_ref_pic_sets  %d\n", sets);
    // The count is printed as it stands, but the loop stops at kMaxSets, so a count that is too
    // large can't lead past the array. The output then shows fewer sets than the number above it.
    for (std::uint32_t i = 0; i < std::min(sets, rps.strps.kMaxSets); ++i) {
        const HEVC_SHORT_TERM_RPS* const set = &rps.strps.rps[i];
        // Nine fields a set; with the 160 array lines, three sets come to 507 lines.
        for (const PrintedField& field : kSet)
            encoderPrint("RPSparams.strps.rps[%d].%s  %d\n", i, field.name, field.ValueIn(set));
        // Runs over all 16 places, so entries beyond num_negative_pics or num_positive_pics appear
        // too and may mean nothing.
        for (std::uint32_t j = 0; j < 16; ++j)
            for (const PrintedField& array : kSetEntries)
                encoderPrint("RPSparams.strps.rps[%d].%s[%d]  %d\n", i, array.name, j,
                             array.ValueIn(set, j));
    }
    // The raw count is printed, while the arrays below are limited to 16: a count of 20 is shown
    // as 20 but followed by entries 0 to 15.
    const std::uint32_t entries = rps.ltrps.num_long_term_ref_pics_sps;
    encoderPrint("----RPS LONG TERM----\n");
    encoderPrint("RPSparams.ltrpslong_term_ref_pics_present_flag  %d\n",
                 rps.ltrps.long_term_ref_pics_present_flag);
    encoderPrint("RPSparams.num_long_term_ref_pics_sps  %d\n", entries);
    printArrays("RPSparams.ltrps.", &rps.ltrps, kLongTermEntries, std::min(entries, 16u));
}

} // namespace

// Both groups may be printed in one call, settings first. Of the reference sets just the long-term
// part is passed on; the short-term sets belong to DebugEncode.
void DebugInit(const MIREL_VIDEO_PARAMS& video, const HEVC_SEQUENCE_HEADER_PARAMS& sps,
               const HEVC_PICTURE_HEADER_PARAMS& pps, const HEVC_RPS_PARAMS& rps) {
    if (video.verbose & kVerboseInitParams) {
        encoderPrint("----MIREL_VERBOSE_INIT_PARAMS----\n");
        printFields("", &video, kOptions);
        // Needs the address of the inner record, because the table's offsets start there.
        printFields("", &video.rc, kRateOptions);
    }
    if (video.verbose & kVerboseSpsPps) printParameterSets(sps, pps, rps.ltrps);
}

// Takes the verbosity word as a plain value, not the video parameters. With neither of its two
// bits set it prints nothing.
void DebugEncode(std::uint32_t verbose, const HEVC_SLICE_HEADER_PARAMS& slice,
                 const HEVC_RPS_PARAMS& rps) {
    if (verbose & kVerboseSlice) printSlice(slice);
    if (verbose & kVerboseRps) printReferenceSets(rps);
}
