/*
 * Fills parameter set and slice records with distinct values, has the writers turn them into NAL
 * units, and compares what the judge's trace reads back with the records. Both stream tests put an
 * ordinary picture first, then the parameter sets, a slice header and filler data, and look up the
 * last unit of a type to find their own. The values depend on each other across records:
 * identifiers, counts and enabling flags in the parameter sets decide which slice fields are
 * coded. The last test compares the video parameter set's extension with bits spelled out by hand.
 */
#include "encoder/bits/h264_parameter_sets.h"
#include "encoder/bits/h264_slice_header.h"
#include "encoder/bits/hevc_parameter_sets.h"
#include "encoder/bits/hevc_slice_header.h"
#include "encoder/bits/hevc_video_parameter_set.h"
#include "encoder/bits/test/traced_fields.h"
#include "encoder/records/frame.h"
#include "encoder/test/judge.h"

#include <gtest/gtest.h>
#include <memory>

// Encoders from outside leave much of the syntax unused. Here records use all that the standards
// allow together, and the judge must read back every value.

using namespace judge;

namespace {

/// Values for fields in a row, each different from its neighbours.
void number(auto& array, int first, int step = 1) {
    // A first value of -2 gives -2, -1, 0 and so on. Step 0 gives the whole array one value, which
    // suits flags.
    for (auto& element : array) {
        element = static_cast<std::remove_reference_t<decltype(element)>>(first);
        first += step;
    }
}

void appendUnit(Bytes& stream, const std::uint8_t* bytes, std::uint32_t count) {
    // A writer that fails returns 0. The assertion then leaves just this function, so the test
    // goes on without the unit and fails in its comparisons too.
    ASSERT_GT(count, 0u);
    stream.insert(stream.end(), bytes, bytes + count);
}

/// Slice data that nobody decodes.
void appendData(Bytes& stream) {
    // Neither byte is 0, so the data can't look like a start code. The top bit of 0x80 serves as
    // the stop bit.
    stream.insert(stream.end(), 16, 0xAA);
    stream.push_back(0x80);
}

/// The last unit of a type.
const Unit& find(const std::vector<Unit>& units, std::int64_t nal_unit_type) {
    // The search runs from the back because the ordinary picture in front brings parameter sets of
    // the same types.
    return *std::find_if(units.rbegin(), units.rend(), [&](const Unit& unit) {
        return unit.value("nal_unit_type") == nal_unit_type;
    });
}

/// The judge's tool wants to know a picture size, and its decoder doesn't support all that is used
/// here: an ordinary picture comes first.
Bytes ordinaryPicture(Codec codec) { return encode(codec, "testsrc2=size=64x64", 1); }

// One consistent set of H.265 records. Members are value-initialized, so whatever the setters
// leave out is 0.
struct HevcRecords {
    HEVC_VIDEO_HEADER_PARAMS vps{};
    HEVC_SEQUENCE_HEADER_PARAMS sps{};
    HEVC_PICTURE_HEADER_PARAMS pps{};
    HEVC_SLICE_HEADER_PARAMS slice{};
    HEVC_RPS_PARAMS rps{};

    // The sequence copies the profile and level from the video record, so setVideo has to run
    // before setSequence.
    HevcRecords() {
        setVideo();
        setSequence();
        setPicture();
        setReferences();
        setSlice();
    }

    void setVideo() {
        HEVC_PROFILE_TIER_LEVEL& ptl = vps.PTL;
        ptl.general_tier_flag = 1;
        ptl.general_profile_idc = 4;
        // The compatibility flag at the profile's own index goes with the profile: index 4 here,
        // and index 2 for the sub-layer with profile 2 below.
        ptl.general_profile_compatibility_flag[4] = 1;
        ptl.general_source_flag[1] = ptl.general_source_flag[3] = 1;
        number(ptl.general_constraint_flag, 1, 0);
        ptl.general_constraint_flag[4] = 0;
        ptl.general_level_idc = 153;
        // Sub-layer 0 has just a level, sub-layer 1 a profile and a level, so both forms of an
        // entry are written.
        ptl.sub_layer_profile_present_flag[1] = ptl.sub_layer_level_present_flag[0] = 1;
        ptl.sub_layer_level_present_flag[1] = 1;
        ptl.sub_layer_profile_idc[1] = 2;
        ptl.sub_layer_profile_compatibility_flag[1][2] = 1;
        ptl.sub_layer_level_idc[0] = 60;
        ptl.sub_layer_level_idc[1] = 90;
        vps.vps_video_parameter_set_id = 5;
        vps.vps_base_layer_internal_flag = vps.vps_base_layer_available_flag = 1;
        // Three sub-layers. The highest is described by the general fields, which leaves the two
        // entries above for the others.
        vps.vps_max_sub_layers_minus1 = 2;
        vps.vps_sub_layer_ordering_info_present_flag = 1;
        // The three sub-layers get 3, 4, 5 here, then 1, 2, 3 pictures to reorder. The reordering
        // must not exceed the buffering, and neither may shrink towards higher sub-layers.
        number(vps.vps_max_dec_pic_buffering_minus1, 3);
        number(vps.vps_max_num_reorder_pics, 1);
        number(vps.vps_max_latency_increase_plus1, 7);
        vps.vps_timing_info_present_flag = 1;
        vps.vps_num_units_in_tick = 1001;
        // Both the highest and the lowest of the 32 bits are set, so a field cut at either end or
        // treated as signed is noticed.
        vps.vps_time_scale = 0x80000001;
        vps.vps_poc_proportional_to_timing_flag = 1;
        // Coded only because the flag before it is set.
        vps.vps_num_ticks_poc_diff_one_minus1 = 6;
    }

    void setSequence() {
        sps.PTL = vps.PTL;
        // The identifiers form a chain: the slice names picture set 7, that names sequence set 3,
        // and this names video set 5.
        sps.sps_video_parameter_set_id = 5;
        sps.sps_max_sub_layers_minus1 = 2;
        sps.sps_seq_parameter_set_id = 3;
        sps.chroma_format_idc = 3;
        sps.pic_width_in_luma_samples = 1920;
        sps.pic_height_in_luma_samples = 1088;
        // The counts follow from the size and 64-sample tree blocks: 1920 / 64 = 30 and 1088 / 64
        // = 17. The block size is 8 doubled three times, as set below.
        sps.picWidthInCtbsY = 30;
        sps.picHeightInCtbsY = 17;
        sps.ConfWindowParams = {1, 1, 2, 3, 4};
        sps.bit_depth_luma_minus8 = 2;
        sps.bit_depth_chroma_minus8 = 2;
        // The order count's low part gets 5 + 4 = 9 bits, so it stays below 512. The slice's 300
        // and the long-term pictures' 200 need that.
        sps.log2_max_pic_order_cnt_lsb_minus4 = 5;
        number(sps.sps_max_dec_pic_buffering_minus1, 3);
        number(sps.sps_max_num_reorder_pics, 1);
        number(sps.sps_max_latency_increase_plus1, 7);
        sps.log2_diff_max_min_luma_coding_block_size = 3;
        sps.log2_diff_max_min_transform_block_size = 3;
        sps.max_transform_hierarchy_depth_inter = 1;
        sps.max_transform_hierarchy_depth_intra = 2;
        sps.scaling_list_enabled_flag = sps.sps_scaling_list_data_present_flag = 1;
        // With prediction mode 0 a list is taken from another one. Delta 1 means the matrix
        // before, such as matrix 3 from matrix 2; delta 0, left for matrix 0, means the default
        // list.
        for (int size = 0; size < 4; ++size)
            for (int matrix = 1; matrix < 6; ++matrix)
                if (size < 3) sps.scaling_list.scaling_list_pred_matrix_id_delta[size][matrix] = 1;
        // The one list that is spelled out, of the largest size.
        sps.scaling_list.scaling_list_pred_mode_flag[3][3] = 1;
        // The DC arrays start at the third size, so index 1 belongs to size 3, the same list as
        // above. The coefficient is 8 - 5 = 3.
        sps.scaling_list.scaling_list_dc_coef_minus8[1][3] = -5;
        // The list's 64 differences run from -31 through 0 to 32, which covers both signs and
        // zero.
        number(sps.scaling_list.scaling_list_delta_coef[3][3], -31);
        sps.amp_enabled_flag = sps.sample_adaptive_offset_enabled_flag = 1;
        sps.pcm_enabled_flag = 1;
        // PCM samples of 8 and 7 bits stay within the 10-bit sample depth. Two doublings give
        // block sizes from 8 to 32, the largest that PCM may have.
        sps.pcm_sample_bit_depth_luma_minus1 = 7;
        sps.pcm_sample_bit_depth_chroma_minus1 = 6;
        sps.log2_diff_max_min_pcm_luma_coding_block_size = 2;
        sps.pcm_loop_filter_disabled_flag = 1;
        sps.sps_temporal_mvp_enabled_flag = 1;
        HEVC_VUI_PARAMS& vui = sps.VUI;
        vui.vui_parameters_present_flag = vui.aspect_ratio_info_present_flag = 1;
        // 255 means that the ratio is spelled out, and so brings the width and height into the
        // stream.
        vui.aspect_ratio_idc = 255;
        vui.sar_width = 40;
        vui.sar_height = 33;
        vui.video_signal_type_present_flag = vui.colour_description_present_flag = 1;
        vui.video_format = 2;
        vui.video_full_range_flag = 1;
        vui.colour_primaries = 9;
        vui.transfer_characteristics = 16;
        vui.matrix_coeffs = 10;
        // Stays off because the location of chroma samples is meant for 4:2:0, and this is 4:4:4.
        vui.chroma_loc_info_present_flag = 0;
        vui.field_seq_flag = vui.frame_field_info_present_flag = 1;
        vui.default_display_window_flag = 1;
        // Four different offsets show up a swap of sides.
        vui.def_disp_win_left_offset = 5;
        vui.def_disp_win_right_offset = 6;
        vui.def_disp_win_top_offset = 7;
        vui.def_disp_win_bottom_offset = 8;
        vui.bitstream_restriction_flag = vui.motion_vectors_over_pic_boundaries_flag = 1;
        vui.min_spatial_segmentation_idc = 9;
        vui.max_bytes_per_pic_denom = 2;
        vui.max_bits_per_min_cu_denom = 1;
        vui.log2_max_mv_length_horizontal = 15;
        vui.log2_max_mv_length_vertical = 14;
    }

    void setPicture() {
        pps.pps_pic_parameter_set_id = 7;
        pps.pps_seq_parameter_set_id = 3;
        pps.dependent_slice_segments_enabled_flag = pps.output_flag_present_flag = 1;
        // The slice header then carries two reserved flags ahead of its type.
        pps.num_extra_slice_header_bits = 2;
        pps.cabac_init_present_flag = 1;
        pps.num_ref_idx_l0_default_active_minus1 = 2;
        pps.init_qp_minus26 = -4;
        // Transform skipping also brings the largest skipped block size into the range extension
        // below.
        pps.transform_skip_enabled_flag = pps.cu_qp_delta_enabled_flag = 1;
        pps.diff_cu_qp_delta_depth = 2;
        pps.pps_cb_qp_offset[0] = -3;
        pps.pps_cr_qp_offset[0] = 5;
        pps.pps_slice_chroma_qp_offsets_present_flag = pps.weighted_bipred_flag = 1;
        pps.tiles_enabled_flag = 1;
        // Three columns and two rows make six tiles, which allows the slice up to five entry
        // points.
        pps.num_tile_columns_minus1 = 2;
        pps.num_tile_rows_minus1 = 1;
        // Just the first two columns are coded, 8 + 1 = 9 and 9 + 1 = 10 blocks wide; the last
        // gets 30 - 19 = 11. The one coded row is 7 high and leaves 17 - 7 = 10.
        number(pps.column_width_minus1, 8);
        number(pps.row_height_minus1, 6);
        pps.pps_loop_filter_across_slices_enabled_flag = 1;
        pps.deblocking_filter_control_present_flag = 1;
        // Lets the slice replace the two deblocking offsets below with its own.
        pps.deblocking_filter_override_enabled_flag = 1;
        pps.pps_beta_offset_div2 = 2;
        pps.pps_tc_offset_div2 = -1;
        pps.lists_modification_present_flag = 1;
        pps.log2_parallel_merge_level_minus2 = 1;
        pps.slice_segment_header_extension_present_flag = 1;
        pps.pps_extension_flag = pps.pps_range_extension_flag = 1;
        pps.log2_max_transform_skip_block_size_minus2 = 1;
        // Allowed only with 4:4:4, which the sequence record chooses.
        pps.cross_component_prediction_enabled_flag = 1;
        pps.chroma_qp_offset_list_enabled_flag = 1;
        pps.diff_cu_chroma_qp_offset_depth = 1;
        pps.chroma_qp_offset_list_len_minus1 = 3;
        // Length 3 + 1 means four entries: -2, -1, 0, 1 for Cb and 4, 1, -2, -5 for Cr.
        number(pps.cb_qp_offset_list, -2);
        number(pps.cr_qp_offset_list, 4, -3);
    }

    void setReferences() {
        rps.ltrps.long_term_ref_pics_present_flag = 1;
        rps.ltrps.num_long_term_ref_pics_sps = 3;
        // The three candidates get 100, 101 and 102. The slice picks the last by its index 2, the
        // one that is marked as used.
        number(rps.ltrps.lt_ref_pic_poc_lsb_sps, 100);
        rps.ltrps.used_by_curr_pic_lt_sps_flag[2] = 1;
        HEVC_SHORT_TERM_RPS& own = rps.strps.rps[0];
        // Each count and flag is set twice, as the coded field and as the derived value beside it.
        // The two must agree.
        own.num_negative_pics = own.NumNegativePics = 2;
        own.num_positive_pics = own.NumPositivePics = 1;
        // The differences 1 and 2 put the earlier pictures at -2 and -2 - 3 = -5. Only the second
        // of them is used, along with the one later picture.
        number(own.delta_poc_s0_minus1, 1);
        own.used_by_curr_pic_s0_flag[1] = own.UsedByCurrPicS0[1] = 1;
        own.used_by_curr_pic_s1_flag[0] = own.UsedByCurrPicS1[0] = 1;
        HEVC_SLICE_LONG_TERM_RPS& longTerm = rps.slice.ltrps;
        // One long-term picture comes from the sequence's candidates and one from the slice. They
        // share an index range, with the candidates first, so the slice's own fields stand at
        // index 1.
        longTerm.num_long_term_sps = longTerm.num_long_term_pics = 1;
        longTerm.lt_idx_sps[0] = 2;
        longTerm.poc_lsb_lt[1] = 200;
        longTerm.used_by_curr_pic_lt_flag[1] = longTerm.delta_poc_msb_present_flag[1] = 1;
        longTerm.delta_poc_msb_cycle_lt[1] = 4;
        number(longTerm.UsedByCurrPicLt, 1, 0);
    }

    void setSlice() {
        slice.nal_unit_type = 1;
        slice.temporal_id = 1;
        slice.slice_pic_parameter_set_id = 7;
        // Not 0, so this isn't the picture's first slice segment and the address is coded. It has
        // to be below 30 * 17 = 510.
        slice.slice_segment_address = 333;
        slice.slice_type = SLICE_TYPE_B;
        slice.pic_output_flag = 1;
        slice.slice_pic_order_cnt_lsb = 300;
        slice.slice_temporal_mvp_enabled_flag = slice.slice_sao_chroma_flag = 1;
        // Two active pictures in L0 and three in L1 differ from the picture set's defaults of
        // three and one. The writer must therefore code an override.
        slice.num_ref_idx_l0_active_minus1 = 1;
        slice.num_ref_idx_l1_active_minus1 = 2;
        slice.ref_pic_list_mod.ref_pic_list_modification_flag_l0 = 1;
        slice.ref_pic_list_mod.ref_pic_list_modification_flag_l1 = 1;
        // The entries in use are 2, 3 for L0 and 1, 2, 3 for L1. They index the four usable
        // reference pictures, so they must stay below 4.
        number(slice.ref_pic_list_mod.list_entry_l0, 2);
        number(slice.ref_pic_list_mod.list_entry_l1, 1);
        slice.mvd_l1_zero_flag = slice.cabac_init_flag = 1;
        // Index 2 exists only in L1, which has three active pictures.
        slice.collocated_ref_idx = 2;
        MIREL_PRED_WEIGHT_TABLE& wp = slice.wp;
        wp.luma_log2_weight_denom = 6;
        // The denominator for chroma is relative to luma: 6 - 1 = 5.
        wp.delta_chroma_log2_weight_denom = -1;
        // The flags select which weights are coded, at other indices for luma and chroma and for
        // each list. L0's luma takes -19 and offset 11 from index 1, L1's takes 32 and -10 from
        // index 2.
        wp.luma_weight_l0_flag[1] = wp.chroma_weight_l0_flag[0] = 1;
        wp.luma_weight_l1_flag[2] = wp.chroma_weight_l1_flag[1] = 1;
        number(wp.delta_luma_weight_l0, -20);
        number(wp.delta_luma_weight_l1, 30);
        number(wp.luma_offset_l0, 10);
        number(wp.luma_offset_l1, -12);
        // Weights without a flag are filled too, but aren't coded. L0's chroma uses index 0 with
        // offsets 100 and 101, L1's index 1 with -399 and -398.
        for (int i = 0; i < 16; ++i) {
            number(wp.delta_chroma_weight_l0[i], i);
            number(wp.delta_chroma_weight_l1[i], -i);
            number(wp.delta_chroma_offset_l0[i], 100 + i);
            number(wp.delta_chroma_offset_l1[i], -400 + i);
        }
        slice.five_minus_max_num_merge_cand = 3;
        // The slice's QP becomes 26 - 4 - 7 = 15.
        slice.slice_qp_delta = -7;
        slice.slice_cb_qp_offset = 3;
        slice.slice_cr_qp_offset = -2;
        // Both flags are coded only because the picture set enables them.
        slice.cu_chroma_qp_offset_enabled_flag = slice.deblocking_filter_override_flag = 1;
        slice.slice_beta_offset_div2 = -3;
        slice.slice_tc_offset_div2 = 4;
        slice.slice_loop_filter_across_slices_enabled_flag = 1;
        slice.num_entry_point_offsets = 5;
        // Offsets of 12 bits hold up to 4095, enough for the sizes 3001 to 3005, which are coded
        // less one.
        slice.offset_len_minus1 = 11;
        number(slice.entry_point_size, 3001);
        slice.slice_segment_header_extension_length = 3;
        // The three bytes in use are 0xFD, 0xFE and 0xFF.
        number(slice.slice_segment_header_extension_data_byte, 0xFD);
    }
};

} // namespace

TEST(EveryField, ofH265HeadersIsReadBack) {
    const auto records = std::make_unique<HevcRecords>();
    // The names bind by position, so they have to follow the order of the struct's members.
    auto& [vps, sps, pps, slice, rps] = *records;
    HEVC_RPS sets(rps, 0);
    // Counts the pictures that the current one may refer to: one earlier, one later and two
    // long-term make 4.
    sets.updateNumPocTotalCurr();
    EXPECT_EQ(sets.NumPicTotalCurr(), 4);

    WriteBits writer(true);
    Bytes stream = ordinaryPicture(Codec::H265);
    // The call fills the array that the pointer before it refers to. This is done before
    // appendUnit reads the bytes, whatever order the arguments are evaluated in.
    appendUnit(stream, vps.header_bytes, HEVC_VPS(vps, writer).video_header_parameter_set_rbsp());
    appendUnit(stream, sps.header_bytes, HEVC_SPS(sps, writer).seq_parameter_set_rbsp(sets));
    appendUnit(stream, pps.header_bytes, HEVC_PPS(pps, writer).pic_parameter_set_rbsp());
    const std::uint32_t bits = HEVC_Slice(slice).generateSliceHeaderInKF(sps, pps, sets);
    // The length comes in bits. The header ends on a whole byte, so the division loses nothing.
    appendUnit(stream, slice.header_bytes, bits / 8);
    appendData(stream);

    const std::vector<Unit> units = trace(Codec::H265, stream);
    std::size_t compared = 0;
    traced::hevcVps(traced::Compare{find(units, 32), compared}, vps);
    traced::hevcSps(traced::Compare{find(units, 33), compared}, sps, rps);
    traced::hevcPps(traced::Compare{find(units, 34), compared}, pps);
    traced::hevcSlice(traced::Compare{find(units, 1), compared}, slice, rps);
    // The sequence doesn't hold this set; it is coded in the slice header, hence the slice's unit.
    traced::hevcShortTermSet(traced::Compare{find(units, 1), compared}, rps.strps.rps[0]);
    // The records leave these two fields alone: the writer derives them. The last entry point's
    // size 3005 is stored as 3004.
    EXPECT_EQ(slice.num_ref_idx_active_override_flag, 1);
    EXPECT_EQ(slice.entry_point_offset_minus1[4], 3004u);
    // Guards against a comparison that passes because it found hardly any fields.
    EXPECT_GT(compared, 400u);
}

TEST(EveryField, ofH264HeadersIsReadBack) {
    auto sps = std::make_unique<H264_SEQUENCE_HEADER_PARAMS>();
    auto pps = std::make_unique<H264_PICTURE_HEADER_PARAMS>();
    auto slice = std::make_unique<H264_SLICE_HEADER_PARAMS>();
    WriteBits writer(true);
    SPS spsWriter(*sps, writer);
    PPS ppsWriter(*pps, writer);

    sps->profile_idc = 244;
    number(sps->constraint_set_flag, 1, 0);
    sps->constraint_set_flag[4] = 0;
    sps->level_idc = 51;
    sps->seq_parameter_set_id = 2;
    sps->chroma_format_idc = 3;
    // The colour planes are coded apart, so a slice names its plane, and its weight table has luma
    // weights only.
    sps->separate_colour_plane_flag = 1;
    sps->bit_depth_luma_minus8 = 2;
    sps->bit_depth_chroma_minus8 = 1;
    // Frame numbers get 3 + 4 = 7 bits, enough for the slice's 77.
    sps->log2_max_frame_num_minus4 = 3;
    sps->pic_order_cnt_type = 1;
    // The writer itself holds some fields that the record has no place for. Type 1 of the order
    // count needs these.
    spsWriter.offset_for_non_ref_pic = -5;
    spsWriter.offset_for_top_to_bottom_field = 1;
    spsWriter.num_ref_frames_in_pic_order_cnt_cycle = 3;
    // The cycle's three offsets are -1, 1 and 3.
    number(spsWriter.offset_for_ref_frame, -1, 2);
    sps->max_num_ref_frames = 4;
    sps->gaps_in_frame_num_value_allowed_flag = 1;
    sps->pic_width_in_mbs_minus1 = 119;
    // Map units are pairs of rows here, as the stream may hold fields: 34 * 2 * 16 = 1088 lines.
    // Field coding also requires the direct inference flag below.
    sps->pic_height_in_map_units_minus1 = 33;
    sps->direct_8x8_inference_flag = 1;
    spsWriter.mb_adaptive_frame_field_flag = 1;
    sps->CropParams = {1, 1, 2, 3, 4};
    H264_VUI_PARAMS& vui = sps->VUI;
    vui.vui_parameters_present_flag = vui.video_signal_type_present_flag = 1;
    vui.aspect_ratio_info_present_flag = vui.overscan_info_present_flag = 2;
    vui.timing_info_present_flag = vui.nal_hrd_parameters_present_flag = 1;
    vui.vcl_hrd_parameters_present_flag = 1;
    vui.video_format = 3;
    vui.colour_description_present_flag = 1;
    vui.colour_primaries = 9;
    vui.transfer_characteristics = 14;
    vui.matrix_coefficients = 8;
    vui.chroma_loc_info_present_flag = 1;
    vui.chroma_sample_loc_type_top_field = 2;
    vui.chroma_sample_loc_type_bottom_field = 3;
    vui.pic_struct_present_flag = vui.bitstream_restriction_flag = 1;
    vui.max_bytes_per_pic_denom = 2;
    vui.max_bits_per_mb_denom = 1;
    vui.log2_max_mv_length_horizontal = 11;
    vui.log2_max_mv_length_vertical = 10;
    vui.max_num_reorder_frames = 2;
    // Must be no less than the reordered frames and the 4 reference frames.
    vui.max_dec_frame_buffering = 4;

    pps->pic_parameter_set_id = 6;
    pps->seq_parameter_set_id = 2;
    pps->entropy_coding_mode_flag = 1;
    // Brings the second order count difference into the slice header.
    pps->bottom_field_pic_order_in_frame_present_flag = 1;
    pps->num_ref_idx_l0_default_active_minus1 = 1;
    pps->weighted_bipred_idc = 1;
    pps->pic_init_qp_minus26 = -9;
    pps->pic_init_qs_minus26 = 3;
    pps->chroma_qp_index_offset[0] = -2;
    pps->deblocking_filter_control_present_flag = 1;
    pps->redundant_pic_cnt_present_flag = 1;
    pps->transform_8x8_mode_flag = 1;
    pps->second_chroma_qp_index_offset[0] = 4;

    slice->nal_ref_idc = 2;
    slice->nal_unit_type = 1;
    slice->slice_type = 6; // B, as all slices of the picture
    slice->pic_parameter_set_id = 6;
    slice->colour_plane_id = 2;
    slice->frame_num = 77;
    slice->delta_pic_order_cnt[0] = -4;
    slice->delta_pic_order_cnt[1] = 5;
    slice->redundant_pic_cnt = 1;
    slice->direct_spatial_mv_pred_flag = 1;
    // Three and two active pictures, against defaults of two and one, force an override.
    slice->num_ref_idx_l0_active_minus1 = 2;
    slice->num_ref_idx_l1_active_minus1 = 1;
    slice->wp.luma_log2_weight_denom = 5;
    // The weights coded are index 2 of L0, 32 with offset 9, and index 0 of L1, -30 with offset
    // -8.
    slice->wp.luma_weight_l0_flag[2] = slice->wp.luma_weight_l1_flag[0] = 1;
    number(slice->wp.LumaWeightL0, 30);
    number(slice->wp.LumaWeightL1, -30);
    number(slice->wp.luma_offset_l0, 7);
    number(slice->wp.luma_offset_l1, -8);
    slice->dec_ref_pic_marking.adaptive_ref_pic_marking_mode_flag = 1;
    // Runs through the marking operations once; 0 ends the list. An operation finds its operands
    // at its own position in the arrays below.
    const std::uint32_t operations[] = {1, 2, 3, 4, 5, 6, 0};
    std::ranges::copy(operations, slice->dec_ref_pic_marking.memory_management_control_operation);
    number(slice->dec_ref_pic_marking.difference_of_pic_nums_minus1, 10);
    number(slice->dec_ref_pic_marking.long_term_pic_num, 2);
    number(slice->dec_ref_pic_marking.long_term_frame_idx, -2);
    number(slice->dec_ref_pic_marking.max_long_term_frame_idx_plus1, 0);
    slice->cabac_init_idc = 2;
    slice->slice_qp_delta = 12;
    // With 2, unlike 1, the two offsets are still coded. They take the ends of their range, -6 and
    // 6.
    slice->disable_deblocking_filter_idc = 2;
    slice->slice_alpha_c0_offset_div2 = -6;
    slice->slice_beta_offset_div2 = 6;

    Bytes stream = ordinaryPicture(Codec::H264);
    appendUnit(stream, sps->header_bytes, spsWriter.seq_parameter_set_rbsp());
    appendUnit(stream, pps->header_bytes, ppsWriter.pic_parameter_set_rbsp(spsWriter));
    WriteBits sliceWriter(true);
    sliceWriter.nal_header(slice->nal_ref_idc, slice->nal_unit_type);
    EXPECT_GT(Slice(*slice).slice_header(sliceWriter, *sps, *pps, false), 100u);
    // CABAC slice data start on a whole byte, and the gap is filled with ones.
    while (!sliceWriter.byte_aligned())
        sliceWriter.write_flag(1);
    ASSERT_TRUE(sliceWriter.ok());
    appendUnit(stream, sliceWriter.bytes().data(), std::uint32_t(sliceWriter.bytes().size()));
    appendData(stream);

    const std::vector<Unit> units = trace(Codec::H264, stream);
    std::size_t compared = 0;
    traced::h264Sps(traced::Compare{find(units, 7), compared}, *sps, spsWriter);
    traced::h264Pps(traced::Compare{find(units, 8), compared}, *pps, ppsWriter);
    traced::h264Slice(traced::Compare{find(units, 1), compared}, *slice);
    EXPECT_GT(compared, 100u);
    std::vector<std::int64_t> marking;
    for (const Element& element : find(units, 1).elements)
        if (element.name.starts_with("memory_") || element.name.starts_with("difference_") ||
            element.name.find("long_term_") == 0 || element.name.starts_with("max_long_"))
            marking.push_back(element.value);
    // Operation 2 at index 1 takes picture 2 + 1 = 3. Operation 3 at index 2 takes 10 + 2 = 12 and
    // -2 + 2 = 0, and 6 at index 5 takes -2 + 5 = 3. Operation 5 has no operand.
    EXPECT_EQ(marking, (std::vector<std::int64_t>{1, 10, 2, 3, 3, 12, 0, 4, 3, 5, 6, 3, 0}));
}

/// The judge doesn't read extensions. This one announces an alpha layer that stands beside the
/// first.
TEST(EveryField, ofTheVideoParameterSetsSecondLayerStandsInOrder) {
    auto vps = std::make_unique<HEVC_VIDEO_HEADER_PARAMS>();
    WriteBits writer(true);
    // Writes the record as it is at the time of the call and gives the unit as a text of zeros and
    // ones, or an empty text if the writer refuses.
    const auto bits = [&] {
        const std::uint32_t bytes = HEVC_VPS(*vps, writer).video_header_parameter_set_rbsp();
        return bytes ? toBits(split({vps->header_bytes, vps->header_bytes + bytes}).at(0)) : "";
    };
    vps->vps_base_layer_internal_flag = 1;
    vps->vps_max_layers_minus1 = 1;
    vps->vps_max_layer_id = 1;
    vps->vps_num_layer_sets_minus1 = 1;
    // The second layer set contains both layers.
    number(vps->layer_id_included_flag[1], 1, 0);
    vps->PTL.general_level_idc = 93;
    const std::string plain = bits();

    vps->vps_extension_flag = 1;
    HEVC_VPS_EXTENSION& extension = vps->extension;
    extension.scalability_mask = 1 << 3;
    extension.vps_nuh_layer_id_present_flag = 1;
    extension.layer_id_in_nuh[1] = 1;
    extension.dimension_id[1][0] = 1;
    // Written as 010 below, the code for 1, and the format count as the code for 0: these counts
    // don't come from the record.
    extension.vps_num_profile_tier_level_minus1 = 9;
    extension.vps_num_rep_formats_minus1 = extension.direct_dependency_all_layers_flag = 1;
    extension.sub_layer_flag_info = 1 << 1;
    extension.pic_width_vps_in_luma_samples = 640;
    extension.pic_height_vps_in_luma_samples = 480;
    std::string expected = R"(
        01011101                                   level
        0 0001000000000000 000                     splitting, dimensions, length of the one
        1 000001 1                                 layer identifier and dimension
        0000 0                                     views, dependency
        1 0 0 0 010                                added sets, flags, profiles
        1 00 0                                     output layer sets
        1 0000001010000000 0000000111100000 0 0    format
        0 0 0                                      references
        0 1 1 1                                    buffering
        1 0 1 0                                    dependency types, further parts
        0                                          second extension
    )";
    // Drops blanks and labels, so a label must not contain the digits 0 or 1.
    std::erase_if(expected, [](char c) { return c != '0' && c != '1'; });
    const std::string extended = bits();
    // The flag is the last bit before the stop bit; ones lead to the next whole byte.
    const std::size_t flag = plain.rfind('1') - 1;
    // A flag at bit 133 gives 136, so three ones stand there, the flag itself among them. A flag
    // in a byte's last bit leaves just itself.
    const std::size_t begin = (flag / 8 + 1) * 8;
    EXPECT_EQ(extended.substr(0, begin), plain.substr(0, flag) + std::string(begin - flag, '1'));
    // The one added here is the stop bit.
    EXPECT_EQ(extended.substr(begin, expected.size() + 1), expected + "1");

    extension.direct_dependency_flag[1][0] = 1; // takes fields that the record doesn't have
    EXPECT_EQ(bits(), "");
    EXPECT_EQ(writer.status(), MIREL_STATUS_INVALID_PARAMETERS);
}
