/*
 * Codes the header of a slice segment from its record and the parameter sets it refers to.
 * slice_header is the main path: it writes the common start, lets independent_segment go through
 * reference sets, prediction and filters, and ends with entry points, extension and alignment. The
 * steps share the record, ChromaArrayType_ and the writer, which keeps any failure until the end.
 * The record is written to as well: inferred fields, the override flag of the reference counts and
 * the entry point offsets. generateSliceHeaderInKF runs the same path on a writer of its own.
 */
#include "encoder/bits/hevc_slice_header.h"

#include "encoder/bits/hevc_parameter_sets.h"
#include "encoder/records/frame.h"

#include <bit>
#include <cstring>

namespace {

/// Ceil(Log2(count)): the bits that tell one of so many apart.
std::uint32_t indexBits(std::uint64_t count) {
    // Five values need bit_width(4) = 3 bits, four need 2 and a single one none. The guard also
    // keeps a count of 0 from wrapping around.
    return count < 2 ? 0 : std::uint32_t(std::bit_width(count - 1));
}

bool isIrap(std::uint32_t nal_unit_type) { return nal_unit_type >= 16 && nal_unit_type <= 23; }
bool isIdr(std::uint32_t nal_unit_type) { return nal_unit_type == 19 || nal_unit_type == 20; }

/// Whether the slice has a deblocking filter of its own.
bool overridesFilter(const HEVC_SLICE_HEADER_PARAMS& slice, const HEVC_PICTURE_HEADER_PARAMS& pps) {
    return pps.deblocking_filter_control_present_flag &&
           pps.deblocking_filter_override_enabled_flag && slice.deblocking_filter_override_flag;
}

} // namespace

struct HEVC_Slice::Sets {
    const HEVC_SEQUENCE_HEADER_PARAMS& sps;
    const HEVC_PICTURE_HEADER_PARAMS& pps;
    const HEVC_RPS& rps;
    std::uint32_t nal_unit_type;

    // Gives 4 to 16 bits once reference_sets has checked the field against 12; long_term_pictures
    // relies on that check.
    std::uint32_t pocLsbBits() const { return sps.log2_max_pic_order_cnt_lsb_minus4 + 4; }
};

void HEVC_Slice::inferAbsentFields(const HEVC_SEQUENCE_HEADER_PARAMS& sps,
                                   const HEVC_PICTURE_HEADER_PARAMS& pps) {
    const bool hasChroma = !hasSeparatePlanes(sps) && sps.chroma_format_idc != 0;
    if (!sps.sample_adaptive_offset_enabled_flag) record_.slice_sao_luma_flag = 0;
    if (!sps.sample_adaptive_offset_enabled_flag || !hasChroma) record_.slice_sao_chroma_flag = 0;
    if (!sps.sps_temporal_mvp_enabled_flag) record_.slice_temporal_mvp_enabled_flag = 0;
    if (!pps.cabac_init_present_flag) record_.cabac_init_flag = 0;
    // This has to come before the next step, which looks up the length of the list chosen here.
    if (record_.slice_type == SLICE_TYPE_P) record_.collocated_from_l0_flag = 1;
    if ((record_.collocated_from_l0_flag ? record_.num_ref_idx_l0_active_minus1
                                         : record_.num_ref_idx_l1_active_minus1) <= 0)
        record_.collocated_ref_idx = 0;
    if (!hasRangeExtension(pps) || !pps.chroma_qp_offset_list_enabled_flag)
        record_.cu_chroma_qp_offset_enabled_flag = 0;
    if (!pps.pps_loop_filter_across_slices_enabled_flag)
        record_.slice_loop_filter_across_slices_enabled_flag = 0;
    // With an override the slice's own filter values are coded and have to stay as they are.
    if (overridesFilter(record_, pps)) return;
    // Otherwise the slice filters as the picture parameter set says, or with the filter on and
    // offsets of 0 when that set has no filter control.
    const bool control = pps.deblocking_filter_control_present_flag;
    record_.slice_deblocking_filter_disabled_flag =
        control ? pps.pps_deblocking_filter_disabled_flag : 0;
    record_.slice_beta_offset_div2 = control ? pps.pps_beta_offset_div2 : 0;
    record_.slice_tc_offset_div2 = control ? pps.pps_tc_offset_div2 : 0;
}

std::uint32_t HEVC_Slice::slice_header(WriteBits& writer, const HEVC_SEQUENCE_HEADER_PARAMS& sps,
                                       const HEVC_PICTURE_HEADER_PARAMS& pps, const HEVC_RPS& rps,
                                       std::uint32_t nal_unit_type, std::uint32_t temporalId) {
    const Sets sets{sps, pps, rps, nal_unit_type};
    // Set before any part is written, because the SAO flags and the weight table ask it whether
    // there is chroma.
    ChromaArrayType_ = hasSeparatePlanes(sps) ? 0 : std::uint16_t(sps.chroma_format_idc);

    writer.startUnit();
    // The unit header holds the number plus 1 in three bits, so 6 is the highest. The result isn't
    // needed here, as the writer keeps the failure.
    writer.within(temporalId, 6);
    writer.hevc_nal_header(nal_unit_type, 0, temporalId + 1);
    writer.write_flag(record_.first_slice_segment_in_pic_flag);
    if (isIrap(nal_unit_type)) writer.write_flag(record_.no_output_of_prior_pics_flag);
    writer.write_ue(record_.slice_pic_parameter_set_id);
    bool dependent = false;
    if (!record_.first_slice_segment_in_pic_flag) {
        dependent =
            pps.dependent_slice_segments_enabled_flag && record_.dependent_slice_segment_flag;
        if (pps.dependent_slice_segments_enabled_flag) writer.write_flag(dependent);
        // The address takes as many bits as tell the picture's blocks apart: 30 * 17 = 510 blocks
        // need 9. The product is formed in 64 bits so that it can't wrap.
        writer.write_u(record_.slice_segment_address,
                       indexBits(std::uint64_t(sps.picWidthInCtbsY) * sps.picHeightInCtbsY));
    }
    if (!dependent) independent_segment(writer, sets);
    if (pps.tiles_enabled_flag || pps.entropy_coding_sync_enabled_flag) entry_points(writer);
    if (pps.slice_segment_header_extension_present_flag) extension(writer);
    writer.write_flag(1);
    writer.align();
    return std::uint32_t(writer.totalBits());
}

void HEVC_Slice::independent_segment(WriteBits& writer, const Sets& sets) {
    const auto& [sps, pps, rps, nal_unit_type] = sets;
    constexpr std::uint8_t kCodedTypes[] = {1, 0, 2}; // P, B, I
    // The count has to fit its three-bit field in the picture parameter set, and the type is
    // checked before it picks one of the three codes above.
    if (!writer.within(pps.num_extra_slice_header_bits, 7) ||
        !writer.within(record_.slice_type, SLICE_TYPE_I))
        return;
    writer.write_u(0, pps.num_extra_slice_header_bits);
    writer.write_ue(kCodedTypes[record_.slice_type]);
    if (pps.output_flag_present_flag) writer.write_flag(record_.pic_output_flag);
    if (hasSeparatePlanes(sps)) writer.write_u(record_.colour_plane_id, 2);
    if (!isIdr(nal_unit_type)) reference_sets(writer, sets);
    if (sps.sample_adaptive_offset_enabled_flag) {
        writer.write_flag(record_.slice_sao_luma_flag);
        if (ChromaArrayType_ != 0) writer.write_flag(record_.slice_sao_chroma_flag);
    }
    if (record_.slice_type != SLICE_TYPE_I) prediction(writer, sets);
    quantisation_and_filters(writer, sets);
}

void HEVC_Slice::reference_sets(WriteBits& writer, const Sets& sets) {
    const HEVC_RPS_PARAMS& rps = sets.rps.params();
    const std::uint32_t count = rps.strps.num_short_term_ref_pic_sets;
    // The first limit guards the width of the order count, the second the place behind the
    // stream's sets, where the slice's own set lies.
    if (!writer.within(sets.sps.log2_max_pic_order_cnt_lsb_minus4, 12) ||
        !writer.within(count, HEVC_SPS_SHORT_TERM_RPS::kMaxSets))
        return;
    writer.write_u(record_.slice_pic_order_cnt_lsb, sets.pocLsbBits());
    writer.write_flag(rps.slice.strps.short_term_ref_pic_set_sps_flag);
    // The slice's own set has the index count and may be predicted from an earlier one: with 3
    // sets and delta_idx_minus1 = 0 the reference is 3 - 1 = 2. Otherwise only an index into the
    // stream's sets goes out, which takes no bits when there is just one.
    if (!rps.slice.strps.short_term_ref_pic_set_sps_flag)
        sets.rps.short_term_ref_pic_set(
            count, count, count - (rps.strps.rps[count].delta_idx_minus1 + 1), writer);
    else
        writer.write_u(rps.slice.strps.short_term_ref_pic_set_idx, indexBits(count));
    if (rps.ltrps.long_term_ref_pics_present_flag) long_term_pictures(writer, sets);
    if (sets.sps.sps_temporal_mvp_enabled_flag)
        writer.write_flag(record_.slice_temporal_mvp_enabled_flag);
}

void HEVC_Slice::long_term_pictures(WriteBits& writer, const Sets& sets) {
    const HEVC_SLICE_LONG_TERM_RPS& pictures = sets.rps.params().slice.ltrps;
    const std::uint32_t inSps = sets.rps.params().ltrps.num_long_term_ref_pics_sps;
    // Without candidates in the sequence parameter set the slice can't pick any, so the record's
    // count is dropped.
    const std::uint32_t fromSps = inSps > 0 ? pictures.num_long_term_sps : 0;
    constexpr std::uint32_t kPlaces = std::size(decltype(pictures.poc_lsb_lt){});
    // The order matters: kPlaces - fromSps can't wrap once fromSps has passed, and together both
    // counts then stay within the arrays.
    if (!writer.within(fromSps, kPlaces) ||
        !writer.within(pictures.num_long_term_pics, kPlaces - fromSps))
        return;
    if (inSps > 0) writer.write_ue(fromSps);
    writer.write_ue(pictures.num_long_term_pics);
    // Both kinds share the arrays: with fromSps = 2 and one more picture, entries 0 and 1 are
    // indices into the sequence's candidates, and entry 2 carries its own order count and used
    // flag.
    for (std::uint32_t i = 0; i < fromSps + pictures.num_long_term_pics; ++i) {
        if (i < fromSps) {
            writer.write_u(pictures.lt_idx_sps[i], indexBits(inSps));
        } else {
            writer.write_u(pictures.poc_lsb_lt[i], sets.pocLsbBits());
            writer.write_flag(pictures.used_by_curr_pic_lt_flag[i]);
        }
        writer.write_flag(pictures.delta_poc_msb_present_flag[i]);
        if (pictures.delta_poc_msb_present_flag[i])
            writer.write_ue(pictures.delta_poc_msb_cycle_lt[i]);
    }
}

void HEVC_Slice::prediction(WriteBits& writer, const Sets& sets) {
    const HEVC_PICTURE_HEADER_PARAMS& pps = sets.pps;
    const bool isB = record_.slice_type == SLICE_TYPE_B;
    // A list has at most 15 entries; without any, -1, the slice would be an I slice.
    if (!writer.within(std::uint32_t(record_.num_ref_idx_l0_active_minus1), 14) ||
        (isB && !writer.within(std::uint32_t(record_.num_ref_idx_l1_active_minus1), 14)))
        return;
    reference_counts(writer, sets);
    // The count is 0 until HEVC_RPS::updateNumPocTotalCurr has run, and the modification flags
    // would then be missing. One picture leaves nothing to reorder; with 3, each entry takes 2
    // bits.
    if (pps.lists_modification_present_flag && sets.rps.NumPicTotalCurr() > 1)
        list_modification(writer, indexBits(std::uint64_t(sets.rps.NumPicTotalCurr())));
    if (isB) writer.write_flag(record_.mvd_l1_zero_flag);
    if (pps.cabac_init_present_flag) writer.write_flag(record_.cabac_init_flag);
    if (sets.sps.sps_temporal_mvp_enabled_flag && record_.slice_temporal_mvp_enabled_flag) {
        if (isB) writer.write_flag(record_.collocated_from_l0_flag);
        const bool fromL0 = !isB || record_.collocated_from_l0_flag;
        if ((fromL0 ? record_.num_ref_idx_l0_active_minus1 : record_.num_ref_idx_l1_active_minus1) >
            0)
            writer.write_ue(record_.collocated_ref_idx);
    }
    if (isB ? pps.weighted_bipred_flag : pps.weighted_pred_flag) pred_weight_table(writer);
    writer.write_ue(record_.five_minus_max_num_merge_cand);
}

void HEVC_Slice::reference_counts(WriteBits& writer, const Sets& sets) {
    const bool isB = record_.slice_type == SLICE_TYPE_B;
    const std::uint32_t l0 = std::uint32_t(record_.num_ref_idx_l0_active_minus1);
    const std::uint32_t l1 = std::uint32_t(record_.num_ref_idx_l1_active_minus1);
    // A length that differs from the default has to be coded, so the record's flag is raised: 2
    // against a default of 0 sets it and writes 2. A flag that is already set stays, and equal
    // lengths are then repeated.
    if (l0 != sets.pps.num_ref_idx_l0_default_active_minus1 ||
        (isB && l1 != sets.pps.num_ref_idx_l1_default_active_minus1))
        record_.num_ref_idx_active_override_flag = 1;
    writer.write_flag(record_.num_ref_idx_active_override_flag);
    if (!record_.num_ref_idx_active_override_flag) return;
    writer.write_ue(l0);
    if (isB) writer.write_ue(l1);
}

void HEVC_Slice::list_modification(WriteBits& writer, std::uint32_t bits) {
    const HEVC_REF_PIC_LIST_MOD& lists = record_.ref_pic_list_mod;
    const auto write = [&](std::uint8_t flag, const std::uint32_t(&entries)[15],
                           std::int32_t last) {
        writer.write_flag(flag);
        // prediction has limited last to 14, so the 15 entries suffice. With the flag at 0 nothing
        // follows it.
        for (std::int32_t i = 0; flag && i <= last; ++i)
            writer.write_u(entries[i], bits);
    };
    write(lists.ref_pic_list_modification_flag_l0, lists.list_entry_l0,
          record_.num_ref_idx_l0_active_minus1);
    if (record_.slice_type == SLICE_TYPE_B)
        write(lists.ref_pic_list_modification_flag_l1, lists.list_entry_l1,
              record_.num_ref_idx_l1_active_minus1);
}

std::uint32_t HEVC_Slice::pred_weight_table(WriteBits& writer) {
    const MIREL_PRED_WEIGHT_TABLE& wp = record_.wp;
    const bool chroma = ChromaArrayType_ != 0;
    const std::uint64_t total = writer.totalBits();
    const std::uint8_t emulation = writer.emulationBits();

    const auto write = [&](std::int32_t last, const std::uint8_t(&lumaFlag)[16],
                           const std::uint8_t(&chromaFlag)[16], const std::int8_t(&lumaWeight)[16],
                           const std::int8_t(&lumaOffset)[16],
                           const std::int8_t(&chromaWeight)[16][2],
                           const std::int16_t(&chromaOffset)[16][2]) {
        if (last >= 0 && !writer.within(std::uint32_t(last), 15)) return;
        const std::size_t count = std::size_t(last + 1);
        // The flags of the whole list come before its first weight, luma and then chroma.
        writer.write_flags(std::span(lumaFlag).first(count));
        if (chroma) writer.write_flags(std::span(chromaFlag).first(count));
        for (std::size_t i = 0; i < count; ++i) {
            if (lumaFlag[i]) {
                writer.write_se(lumaWeight[i]);
                writer.write_se(lumaOffset[i]);
            }
            if (chroma && chromaFlag[i])
                for (std::uint32_t component = 0; component < 2; ++component) {
                    writer.write_se(chromaWeight[i][component]);
                    writer.write_se(chromaOffset[i][component]);
                }
        }
    };

    writer.write_ue(wp.luma_log2_weight_denom);
    if (chroma) writer.write_se(wp.delta_chroma_log2_weight_denom);
    write(record_.num_ref_idx_l0_active_minus1, wp.luma_weight_l0_flag, wp.chroma_weight_l0_flag,
          wp.delta_luma_weight_l0, wp.luma_offset_l0, wp.delta_chroma_weight_l0,
          wp.delta_chroma_offset_l0);
    if (record_.slice_type == SLICE_TYPE_B)
        write(record_.num_ref_idx_l1_active_minus1, wp.luma_weight_l1_flag,
              wp.chroma_weight_l1_flag, wp.delta_luma_weight_l1, wp.luma_offset_l1,
              wp.delta_chroma_weight_l1, wp.delta_chroma_offset_l1);
    // The total includes the bits of inserted emulation prevention bytes, which are taken off
    // again. Their difference is cut to 8 bits, so it stays right when the counter wraps: 8 - 248
    // gives 16.
    return std::uint32_t(writer.totalBits() - total) -
           std::uint8_t(writer.emulationBits() - emulation);
}

void HEVC_Slice::quantisation_and_filters(WriteBits& writer, const Sets& sets) {
    const HEVC_PICTURE_HEADER_PARAMS& pps = sets.pps;
    const bool control = pps.deblocking_filter_control_present_flag;
    // Has to run before the rest: the filter flags read below are then the ones in effect, be they
    // the slice's own, the picture's or 0.
    inferAbsentFields(sets.sps, pps);
    writer.write_se(record_.slice_qp_delta);
    if (pps.pps_slice_chroma_qp_offsets_present_flag) {
        writer.write_se(record_.slice_cb_qp_offset);
        writer.write_se(record_.slice_cr_qp_offset);
    }
    if (hasRangeExtension(pps) && pps.chroma_qp_offset_list_enabled_flag)
        writer.write_flag(record_.cu_chroma_qp_offset_enabled_flag);

    if (control && pps.deblocking_filter_override_enabled_flag)
        writer.write_flag(record_.deblocking_filter_override_flag);
    if (overridesFilter(record_, pps)) {
        writer.write_flag(record_.slice_deblocking_filter_disabled_flag);
        if (!record_.slice_deblocking_filter_disabled_flag) {
            writer.write_se(record_.slice_beta_offset_div2);
            writer.write_se(record_.slice_tc_offset_div2);
        }
    }

    const bool sao = record_.slice_sao_luma_flag || record_.slice_sao_chroma_flag;
    // The flag matters only when a filter runs. With SAO off and deblocking disabled it is left
    // out, and a decoder wouldn't expect it.
    if (pps.pps_loop_filter_across_slices_enabled_flag &&
        (sao || !record_.slice_deblocking_filter_disabled_flag))
        writer.write_flag(record_.slice_loop_filter_across_slices_enabled_flag);
}

void HEVC_Slice::entry_points(WriteBits& writer) {
    const std::uint32_t count = std::uint32_t(record_.num_entry_point_offsets);
    writer.write_ue(count);
    if (count == 0 || !writer.within(count, std::size(record_.entry_point_size)) ||
        !writer.within(std::uint32_t(record_.offset_len_minus1), 31))
        return;
    writer.write_ue(std::uint32_t(record_.offset_len_minus1));
    for (std::uint32_t i = 0; i < count; ++i) {
        // Offsets are coded less 1: a size of 100 goes out as 99, which needs 7 bits and so an
        // offset_len_minus1 of at least 6.
        record_.entry_point_offset_minus1[i] = std::uint32_t(record_.entry_point_size[i]) - 1;
        writer.write_u(record_.entry_point_offset_minus1[i],
                       std::uint32_t(record_.offset_len_minus1) + 1);
    }
}

void HEVC_Slice::extension(WriteBits& writer) {
    const std::uint32_t length = std::uint32_t(record_.slice_segment_header_extension_length);
    writer.write_ue(length);
    if (writer.within(length, std::size(record_.slice_segment_header_extension_data_byte)))
        for (std::uint32_t i = 0; i < length; ++i)
            writer.write_u(record_.slice_segment_header_extension_data_byte[i], 8);
}

std::uint32_t HEVC_Slice::generateSliceHeaderInKF(const HEVC_SEQUENCE_HEADER_PARAMS& sps,
                                                  const HEVC_PICTURE_HEADER_PARAMS& pps,
                                                  const HEVC_RPS& rps) {
    constexpr std::uint32_t kStartCodeBits = 32;
    WriteBits writer(true);
    const std::uint32_t bits =
        slice_header(writer, sps, pps, rps, record_.nal_unit_type, record_.temporal_id);
    // The size is known only after writing, and the check must precede the copy into the fixed
    // array.
    if (writer.bytes().size() > sizeof(record_.header_bytes))
        writer.fail(MIREL_STATUS_HEADER_BUFFER_TOO_SMALL);
    // On failure header_bytes keeps its old content, though other fields of the record may have
    // changed already.
    if (!writer.ok()) return 0;
    std::memcpy(record_.header_bytes, writer.bytes().data(), writer.bytes().size());
    // The writer's total leaves out the start code, which the copied bytes do contain.
    return bits + kStartCodeBits;
}
