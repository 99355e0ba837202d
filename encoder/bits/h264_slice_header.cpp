#include "encoder/bits/h264_slice_header.h"

#include "encoder/bits/h264_parameter_sets.h"
#include "encoder/records/frame.h"

#include <cstring>

namespace {

/// Types 5 to 9 mean the same, and that the picture's other slices are of that type too.
std::uint32_t kind(const H264_SLICE_HEADER_PARAMS& record) { return record.slice_type % 5; }

bool isP(std::uint32_t type) { return type == SLICE_TYPE_P || type == SLICE_TYPE_SP; }

/// Runs a part of the header and counts its bits, without the bytes that prevent emulation.
template <typename Part>
std::uint32_t countBits(WriteBits& writer, Part part) {
    const std::uint64_t total = writer.totalBits();
    const std::uint8_t emulation = writer.emulationBits();
    part();
    return std::uint32_t(writer.totalBits() - total) -
           std::uint8_t(writer.emulationBits() - emulation);
}

void modify(WriteBits& writer, const H264_REF_PIC_LIST_MODIFICATION& list) {
    writer.write_flag(list.ref_pic_list_modification_flag);
    if (!list.ref_pic_list_modification_flag) return;
    for (std::uint32_t i = 0; i < std::size(list.modification_of_pic_nums_idc); ++i) {
        const std::uint32_t operation = list.modification_of_pic_nums_idc[i];
        if (!writer.within(operation, 3)) return;
        writer.write_ue(operation);
        if (operation == 3) return;
        writer.write_ue(operation == 2 ? list.long_term_pic_num[i]
                                       : list.abs_diff_pic_num_minus1[i]);
    }
    writer.fail(MIREL_STATUS_INVALID_PARAMETERS); // without an end
}

struct ListWeights {
    const std::uint8_t* lumaFlag;
    const std::uint8_t* chromaFlag;
    const std::int8_t* lumaWeight;
    const std::int8_t* lumaOffset;
    const std::int8_t (*chromaWeight)[2];
    const std::int16_t (*chromaOffset)[2];
};

void writeWeights(WriteBits& writer, const ListWeights& list, std::int32_t lastIndex, bool chroma) {
    // The table holds 16 references a list.
    if (lastIndex >= 0 && !writer.within(std::uint32_t(lastIndex), 15)) return;
    for (std::int32_t i = 0; i <= lastIndex; ++i) {
        writer.write_flag(list.lumaFlag[i]);
        if (list.lumaFlag[i]) {
            writer.write_se(list.lumaWeight[i]);
            writer.write_se(list.lumaOffset[i]);
        }
        if (!chroma) continue;
        writer.write_flag(list.chromaFlag[i]);
        if (list.chromaFlag[i])
            for (std::uint32_t component = 0; component < 2; ++component) {
                writer.write_se(list.chromaWeight[i][component]);
                writer.write_se(list.chromaOffset[i][component]);
            }
    }
}

} // namespace

std::uint32_t Slice::slice_header(WriteBits& writer, const H264_SEQUENCE_HEADER_PARAMS& sps,
                                  const H264_PICTURE_HEADER_PARAMS& pps, bool omitFirstMb) {
    const std::uint32_t type = kind(*record_);
    const bool separatePlanes = hasSeparatePlanes(sps);
    ChromaArrayType_ = separatePlanes                   ? 0
                       : isHighProfile(sps.profile_idc) ? std::uint16_t(sps.chroma_format_idc)
                                                        : 1;

    return countBits(writer, [&] {
        // With these maps a header needs a change cycle, which nothing here counts.
        if (pps.num_slice_groups_minus1 > 0) writer.within(pps.slice_group_map_type, 2);
        if (!omitFirstMb) writer.write_ue(record_->first_mb_in_slice);
        writer.write_ue(record_->slice_type);
        writer.write_ue(record_->pic_parameter_set_id);
        if (separatePlanes) writer.write_u(record_->colour_plane_id, 2);
        if (writer.within(sps.log2_max_frame_num_minus4, 12))
            writer.write_u(record_->frame_num, sps.log2_max_frame_num_minus4 + 4);
        if (!sps.frame_mbs_only_flag) {
            writer.write_flag(record_->field_pic_flag);
            if (record_->field_pic_flag) writer.write_flag(record_->bottom_field_flag);
        }
        if (record_->IdrPicFlag) writer.write_ue(record_->idr_pic_id);
        picture_order_count(writer, sps, pps);
        if (pps.redundant_pic_cnt_present_flag) writer.write_ue(record_->redundant_pic_cnt);
        if (type == SLICE_TYPE_B) writer.write_flag(record_->direct_spatial_mv_pred_flag);
        if (isP(type) || type == SLICE_TYPE_B) reference_counts(writer, pps);
        ref_pic_list_modification(writer);
        if ((pps.weighted_pred_flag && isP(type)) ||
            (pps.weighted_bipred_idc == 1 && type == SLICE_TYPE_B))
            pred_weight_table(writer);
        if (record_->nal_ref_idc != 0) dec_ref_pic_marking(writer);
        if (pps.entropy_coding_mode_flag && type != SLICE_TYPE_I && type != SLICE_TYPE_SI)
            writer.write_ue(record_->cabac_init_idc);
        writer.write_se(record_->slice_qp_delta);
        if (type == SLICE_TYPE_SP) writer.write_flag(record_->sp_for_switch_flag);
        if (type == SLICE_TYPE_SP || type == SLICE_TYPE_SI)
            writer.write_se(record_->slice_qs_delta);
        if (pps.deblocking_filter_control_present_flag) {
            writer.write_ue(record_->disable_deblocking_filter_idc);
            if (record_->disable_deblocking_filter_idc != 1) {
                writer.write_se(record_->slice_alpha_c0_offset_div2);
                writer.write_se(record_->slice_beta_offset_div2);
            }
        } else {
            // The pipe filters by the record, and a decoder as if these were 0.
            record_->disable_deblocking_filter_idc = 0;
            record_->slice_alpha_c0_offset_div2 = record_->slice_beta_offset_div2 = 0;
        }
    });
}

void Slice::picture_order_count(WriteBits& writer, const H264_SEQUENCE_HEADER_PARAMS& sps,
                                const H264_PICTURE_HEADER_PARAMS& pps) {
    const bool frameHasBottom = pps.bottom_field_pic_order_in_frame_present_flag &&
                                (sps.frame_mbs_only_flag || !record_->field_pic_flag);
    if (sps.pic_order_cnt_type == 0) {
        if (writer.within(sps.log2_max_pic_order_cnt_lsb_minus4, 12))
            writer.write_u(record_->pic_order_cnt_lsb, sps.log2_max_pic_order_cnt_lsb_minus4 + 4);
        if (frameHasBottom) writer.write_se(record_->delta_pic_order_cnt_bottom);
    }
    if (sps.pic_order_cnt_type == 1 && !sps.delta_pic_order_always_zero_flag) {
        writer.write_se(record_->delta_pic_order_cnt[0]);
        if (frameHasBottom) writer.write_se(record_->delta_pic_order_cnt[1]);
    }
}

void Slice::reference_counts(WriteBits& writer, const H264_PICTURE_HEADER_PARAMS& pps) {
    const bool isB = kind(*record_) == SLICE_TYPE_B;
    const std::uint32_t l0 = std::uint32_t(record_->num_ref_idx_l0_active_minus1);
    const std::uint32_t l1 = std::uint32_t(record_->num_ref_idx_l1_active_minus1);
    record_->num_ref_idx_active_override_flag =
        l0 != pps.num_ref_idx_l0_default_active_minus1 ||
        (isB && l1 != pps.num_ref_idx_l1_default_active_minus1);
    writer.write_flag(record_->num_ref_idx_active_override_flag);
    if (!record_->num_ref_idx_active_override_flag) return;
    writer.write_ue(l0);
    if (isB) writer.write_ue(l1);
}

std::uint32_t Slice::ref_pic_list_modification(WriteBits& writer) {
    const std::uint32_t type = kind(*record_);
    return countBits(writer, [&] {
        if (type != SLICE_TYPE_I && type != SLICE_TYPE_SI)
            modify(writer, record_->ref_pic_list_modification_l0);
        if (type == SLICE_TYPE_B) modify(writer, record_->ref_pic_list_modification_l1);
    });
}

std::uint32_t Slice::pred_weight_table(WriteBits& writer) {
    const MIREL_PRED_WEIGHT_TABLE& wp = record_->wp;
    const bool chroma = ChromaArrayType_ != 0;
    return countBits(writer, [&] {
        writer.write_ue(wp.luma_log2_weight_denom);
        if (chroma) writer.write_ue(wp.chroma_log2_weight_denom);
        writeWeights(writer,
                     {wp.luma_weight_l0_flag, wp.chroma_weight_l0_flag, wp.LumaWeightL0,
                      wp.luma_offset_l0, wp.ChromaWeightL0, wp.ChromaOffsetL0},
                     record_->num_ref_idx_l0_active_minus1, chroma);
        if (kind(*record_) == SLICE_TYPE_B)
            writeWeights(writer,
                         {wp.luma_weight_l1_flag, wp.chroma_weight_l1_flag, wp.LumaWeightL1,
                          wp.luma_offset_l1, wp.ChromaWeightL1, wp.ChromaOffsetL1},
                         record_->num_ref_idx_l1_active_minus1, chroma);
    });
}

std::uint32_t Slice::dec_ref_pic_marking(WriteBits& writer) {
    const H264_DEC_REF_PIC_MARKING& marking = record_->dec_ref_pic_marking;
    return countBits(writer, [&] {
        if (record_->IdrPicFlag) {
            writer.write_flag(marking.no_output_of_prior_pics_flag,
                              marking.long_term_reference_flag);
            return;
        }
        writer.write_flag(marking.adaptive_ref_pic_marking_mode_flag);
        if (!marking.adaptive_ref_pic_marking_mode_flag) return;
        for (std::uint32_t i = 0; i < std::size(marking.memory_management_control_operation); ++i) {
            const std::uint32_t operation = marking.memory_management_control_operation[i];
            if (!writer.within(operation, 6)) return;
            writer.write_ue(operation);
            if (operation == 0) return;
            if (operation == 1 || operation == 3)
                writer.write_ue(marking.difference_of_pic_nums_minus1[i]);
            if (operation == 2) writer.write_ue(marking.long_term_pic_num[i]);
            if (operation == 3 || operation == 6) writer.write_ue(marking.long_term_frame_idx[i]);
            if (operation == 4) writer.write_ue(marking.max_long_term_frame_idx_plus1[i]);
        }
        writer.fail(MIREL_STATUS_INVALID_PARAMETERS); // without an end
    });
}

std::uint32_t Slice::generateSliceHeaderInKF(const H264_SEQUENCE_HEADER_PARAMS& sps,
                                             const H264_PICTURE_HEADER_PARAMS& pps) {
    WriteBits writer;
    const std::uint32_t bits = slice_header(writer, sps, pps, true);
    writer.align();
    if (writer.bytes().size() > sizeof(record_->header_bytes))
        writer.fail(MIREL_STATUS_HEADER_BUFFER_TOO_SMALL);
    if (!writer.ok()) return 0;
    std::memcpy(record_->header_bytes, writer.bytes().data(), writer.bytes().size());
    return bits;
}
