/*
 * Times the writing of the four H.265 headers and prints the size and the best time of each beside
 * a fixed time to beat. One record set is filled once and then written over and over, so the timed
 * work holds no setup. The three parameter sets share one bit writer, while the slice header is
 * made by an object built anew in each call. The reference picture set is derived once, before the
 * timing, and goes into both the slice header and the sequence parameter set.
 */
#include "encoder/bench/bench.h"
#include "encoder/bits/hevc_parameter_sets.h"
#include "encoder/bits/hevc_slice_header.h"
#include "encoder/bits/hevc_video_parameter_set.h"
#include "encoder/records/frame.h"

#include <cstdio>
#include <memory>

namespace {

/// The headers of an ordinary 1080p stream: main profile, a P slice with three references.
struct Stream {
    HEVC_VIDEO_HEADER_PARAMS vps{};
    HEVC_SEQUENCE_HEADER_PARAMS sps{};
    HEVC_PICTURE_HEADER_PARAMS pps{};
    HEVC_SLICE_HEADER_PARAMS slice{};
    HEVC_RPS_PARAMS rps{};

    Stream() {
        HEVC_PROFILE_TIER_LEVEL ptl{};
        ptl.general_profile_idc = 1;
        ptl.general_profile_compatibility_flag[1] = ptl.general_profile_compatibility_flag[2] = 1;
        ptl.general_source_flag[0] = ptl.general_source_flag[3] = 1;
        // Level 4, as H.265 codes a level times 30: 4 * 30 = 120.
        ptl.general_level_idc = 120;

        vps.PTL = ptl;
        vps.vps_base_layer_internal_flag = vps.vps_base_layer_available_flag = 1;
        vps.vps_temporal_id_nesting_flag = 1;
        vps.vps_sub_layer_ordering_info_present_flag = 1;
        vps.vps_max_dec_pic_buffering_minus1[0] = 4;
        vps.vps_max_num_reorder_pics[0] = 2;
        vps.vps_max_latency_increase_plus1[0] = 5;
        vps.vps_timing_info_present_flag = 1;
        // 60000 / 1001 gives about 59.94 pictures a second.
        vps.vps_num_units_in_tick = 1001;
        vps.vps_time_scale = 60000;

        sps.PTL = ptl;
        sps.sps_temporal_id_nesting_flag = 1;
        sps.chroma_format_idc = 1;
        sps.pic_width_in_luma_samples = 1920;
        // The coded height is a multiple of the 8-sample minimum block. The window below cuts 4
        // units of two luma rows each, as 4:2:0 counts them, so 1088 - 8 = 1080 rows are shown.
        sps.pic_height_in_luma_samples = 1088;
        // These must agree with the block sizes below: 8 << 2 gives coding tree blocks of 32
        // samples, and 1920 / 32 = 60, 1088 / 32 = 34.
        sps.picWidthInCtbsY = 60;
        sps.picHeightInCtbsY = 34;
        sps.ConfWindowParams.conformance_window_flag = 1;
        sps.ConfWindowParams.conf_win_bottom_offset = 4;
        // The order count takes 4 + 4 = 8 bits in a slice header, so the 7 set below fits.
        sps.log2_max_pic_order_cnt_lsb_minus4 = 4;
        sps.sps_sub_layer_ordering_info_present_flag = 1;
        sps.sps_max_dec_pic_buffering_minus1[0] = 4;
        sps.sps_max_num_reorder_pics[0] = 2;
        sps.sps_max_latency_increase_plus1[0] = 5;
        sps.log2_diff_max_min_luma_coding_block_size = 2;
        sps.log2_diff_max_min_transform_block_size = 3;
        sps.amp_enabled_flag = sps.sample_adaptive_offset_enabled_flag = 1;
        sps.sps_temporal_mvp_enabled_flag = sps.strong_intra_smoothing_enabled_flag = 1;
        sps.VUI.vui_parameters_present_flag = sps.VUI.video_signal_type_present_flag = 1;
        sps.VUI.video_format = 5;
        sps.VUI.colour_description_present_flag = 1;
        sps.VUI.colour_primaries = sps.VUI.transfer_characteristics = sps.VUI.matrix_coeffs = 1;

        pps.cu_qp_delta_enabled_flag = 1;
        pps.diff_cu_qp_delta_depth = 1;
        pps.sign_data_hiding_enabled_flag = 1;
        pps.pps_loop_filter_across_slices_enabled_flag = 1;

        slice.nal_unit_type = 1;
        slice.first_slice_segment_in_pic_flag = 1;
        slice.slice_type = SLICE_TYPE_P;
        slice.slice_pic_order_cnt_lsb = 7;
        slice.slice_temporal_mvp_enabled_flag = 1;
        slice.slice_sao_luma_flag = slice.slice_sao_chroma_flag = 1;
        slice.collocated_from_l0_flag = 1;
        slice.slice_qp_delta = 3;
        slice.slice_loop_filter_across_slices_enabled_flag = 1;

        // The slice brings its own reference set.
        HEVC_SHORT_TERM_RPS& set = rps.strps.rps[0];
        // Distances are stored minus one and add up, so {0, 3, 0} means 1, 5 and 6 pictures back:
        // 6, 2 and 1 as seen from picture 7. The one positive entry is picture 8. The flags mark
        // two of the earlier pictures and the later one as used, which makes the three active
        // references set below.
        set.num_negative_pics = 3;
        set.num_positive_pics = 1;
        set.delta_poc_s0_minus1[1] = 3;
        set.used_by_curr_pic_s0_flag[0] = set.used_by_curr_pic_s0_flag[1] = 1;
        set.used_by_curr_pic_s1_flag[0] = 1;
        slice.num_ref_idx_l0_active_minus1 = 2;
        slice.collocated_ref_idx = 1;
        slice.five_minus_max_num_merge_cand = 2;
    }
};

void run() {
    // With the ten rounds of the timer, each header is written two million times.
    constexpr int kCalls = 200'000;
    const auto stream = std::make_unique<Stream>();
    const HEVC_RPS rps(stream->rps, 0);
    const auto writer = std::make_unique<WriteBits>(true);

    const auto report = [](const char* what, double toBeat, std::uint32_t bytes,
                           double nanoseconds) {
        std::printf("  %-24s %4u bytes %6.0f ns   to beat: %3.0f ns\n", what, bytes, nanoseconds,
                    toBeat);
    };
    std::uint32_t bytes = 0;
    // The lambda assigns bytes by reference, so the report after it shows the size from the last
    // call. The slice call gives bits, hence the division by 8.
    double best = bench::nanoseconds(kCalls, [&] {
        bytes =
            HEVC_Slice(stream->slice).generateSliceHeaderInKF(stream->sps, stream->pps, rps) / 8;
        // The compiler must assume that the record may have changed here, so it can't move the
        // work out of the loop or reuse the result before.
        bench::keep(stream->slice);
    });
    report("slice header", 143, bytes, best);
    best = bench::nanoseconds(kCalls, [&] {
        // Put back inside the timed work, so that each call starts with the same value in the
        // record.
        stream->pps.header_len = 0;
        bytes = HEVC_PPS(stream->pps, *writer).pic_parameter_set_rbsp();
        bench::keep(stream->pps);
    });
    report("picture parameter set", 123, bytes, best);
    best = bench::nanoseconds(kCalls, [&] {
        bytes = HEVC_VPS(stream->vps, *writer).video_header_parameter_set_rbsp();
        bench::keep(stream->vps);
    });
    report("video parameter set", 227, bytes, best);
    best = bench::nanoseconds(kCalls, [&] {
        bytes = HEVC_SPS(stream->sps, *writer).seq_parameter_set_rbsp(rps);
        bench::keep(stream->sps);
    });
    report("sequence parameter set", 360, bytes, best);
}

// Constructing this object puts run on the list that main walks, so nothing has to call it by
// name.
const bench::Subject headers{"Writing H.265 headers, one core", run};

} // namespace
