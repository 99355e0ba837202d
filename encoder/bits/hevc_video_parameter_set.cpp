/*
 * Writes the video parameter set as a whole NAL unit into the record's header_bytes.
 * video_header_parameter_set_rbsp codes the base part in the order of the bit stream, with
 * layer_sets and timing for its later fields, and calls vps_extension when the record asks for it.
 * In the extension the number of layer sets links the steps: the sets that
 * vps_encode_independent_layer_parameters adds to the stream's own determine how many output layer
 * sets follow. Values out of range fail the shared writer.
 */
#include "encoder/bits/hevc_video_parameter_set.h"

#include "encoder/print.h"

#include <algorithm>
#include <bit>

namespace {
constexpr std::uint32_t kNalVps = 32;
}

std::uint32_t HEVC_VPS::video_header_parameter_set_rbsp() {
    const std::uint32_t maxSubLayer = params_.vps_max_sub_layers_minus1;
    writer_.startUnit();
    writer_.hevc_nal_header(kNalVps, 0, 1);
    writer_.write_u(params_.vps_video_parameter_set_id, 4);
    writer_.write_flag(params_.vps_base_layer_internal_flag, params_.vps_base_layer_available_flag);
    writer_.write_u(params_.vps_max_layers_minus1, 6);
    writer_.write_u(maxSubLayer, 3);
    writer_.write_flag(params_.vps_temporal_id_nesting_flag);
    writer_.write_u(0xFFFF, 16);
    ptl_.ptl_parameters(writer_, true, maxSubLayer);

    writer_.write_flag(params_.vps_sub_layer_ordering_info_present_flag);
    // Without the flag only the highest sub-layer's values go out and hold for all: with
    // maxSubLayer = 2 that is entry 2 alone, otherwise entries 0, 1 and 2.
    if (writer_.within(maxSubLayer, 6))
        for (std::uint32_t i = params_.vps_sub_layer_ordering_info_present_flag ? 0 : maxSubLayer;
             i <= maxSubLayer; ++i) {
            writer_.write_ue(params_.vps_max_dec_pic_buffering_minus1[i]);
            writer_.write_ue(params_.vps_max_num_reorder_pics[i]);
            writer_.write_ue(params_.vps_max_latency_increase_plus1[i]);
        }
    layer_sets();
    timing();

    writer_.write_flag(params_.vps_extension_flag);
    if (params_.vps_extension_flag) {
        // The extension starts at a byte boundary, so the gap is filled up with 1 bits.
        while (!writer_.byte_aligned())
            writer_.write_flag(1);
        vps_extension();
        writer_.write_flag(0); // vps_extension2_flag
    }

    const std::uint32_t bytes = writer_.RbspTrailingBits(params_.header_bytes);
    // A unit that failed has 0 bytes, which makes header_len and epc 0 too.
    params_.header_len = bytes * 8;
    params_.epc = bytes ? 32 + writer_.emulationBits() : 0;
    return bytes;
}

void HEVC_VPS::layer_sets() {
    writer_.write_u(params_.vps_max_layer_id, 6);
    writer_.write_ue(params_.vps_num_layer_sets_minus1);
    // Checked before the loop, because both values bound what is read from layer_id_included_flag.
    if (!writer_.within(params_.vps_max_layer_id, 63) ||
        !writer_.within(params_.vps_num_layer_sets_minus1, 1023))
        return;
    // Set 0 isn't coded, as it holds the base layer alone. Each further set takes one flag per
    // layer identifier, so a highest identifier of 1 gives 2 flags.
    for (std::uint32_t set = 1; set <= params_.vps_num_layer_sets_minus1; ++set)
        writer_.write_flags(
            std::span(params_.layer_id_included_flag[set]).first(params_.vps_max_layer_id + 1));
}

void HEVC_VPS::timing() {
    writer_.write_flag(params_.vps_timing_info_present_flag);
    if (!params_.vps_timing_info_present_flag) return;
    writer_.write_u(params_.vps_num_units_in_tick, 32);
    writer_.write_u(params_.vps_time_scale, 32);
    writer_.write_flag(params_.vps_poc_proportional_to_timing_flag);
    if (params_.vps_poc_proportional_to_timing_flag)
        writer_.write_ue(params_.vps_num_ticks_poc_diff_one_minus1);

    // The record has no buffering parameters, so none are announced: a decoder would read on for
    // them.
    if (!writer_.within(params_.vps_num_hrd_parameters, std::size(params_.cprms_present_flag)))
        return;
    // A record that asks for buffering parameters is only reported, and the unit is written
    // without them.
    for (std::uint32_t i = 0; i < params_.vps_num_hrd_parameters; ++i)
        if (params_.cprms_present_flag[i] || params_.vps_max_sub_layers_minus1 != 0)
            encoderPrint("MIREL WARN: Possible wrong encode of VPS \n");
    writer_.write_ue(0); // vps_num_hrd_parameters
}

/// For a second layer that doesn't depend on the first this is the standard's whole extension.
/// Flags and counts whose contents the record doesn't have are written as 0.
void HEVC_VPS::vps_extension() {
    const HEVC_VPS_EXTENSION& extension = params_.extension;
    // More than two layers fail the writer, as the fields below are laid out for one layer above
    // the base.
    if (!writer_.within(params_.vps_max_layers_minus1, 1)) return;
    // Called without a profile, this writes only the level and the fields of the sub-layers.
    if (params_.vps_max_layers_minus1 > 0 && params_.vps_base_layer_internal_flag)
        ptl_.ptl_parameters(writer_, false, params_.vps_max_sub_layers_minus1);
    dimensions();
    writer_.write_u(0, 4); // view_id_len
    if (params_.vps_max_layers_minus1 > 0) {
        // A dependent layer takes other fields from here on, which the record doesn't have.
        writer_.within(extension.direct_dependency_flag[1][0], 0);
        writer_.write_flag(0);
    }

    // Stays 0 for the stream's own sets; only the added ones are counted.
    std::uint32_t numLayersInIdList[kMaxSets] = {};
    const std::uint32_t added = vps_encode_independent_layer_parameters(numLayersInIdList);
    writer_.write_flag(0); // vps_sub_layers_max_minus1_present_flag
    writer_.write_flag(0); // max_tid_ref_present_flag
    writer_.write_flag(extension.default_ref_layers_active_flag);
    // Beyond those written: the base layer's when it is in this stream, and the first above.
    const std::uint8_t written = params_.vps_base_layer_internal_flag ? 1 : 0;
    writer_.write_ue(std::min(extension.vps_num_profile_tier_level_minus1, written));

    // With vps_num_layer_sets_minus1 = 1 and one set added there are 3 layer sets, and
    // num_add_olss = 1 makes 4 output layer sets of them.
    const std::uint32_t numLayerSets = params_.vps_num_layer_sets_minus1 + 1 + added;
    std::uint32_t numOutputLayerSets = numLayerSets;
    if (numLayerSets > 1) {
        writer_.write_ue(extension.num_add_olss);
        writer_.write_u(extension.default_output_layer_idc, 2);
        numOutputLayerSets += extension.num_add_olss;
    }
    // The limit comes first, since output_layer_sets uses set numbers as indices into
    // numLayersInIdList with its kMaxSets places.
    if (!writer_.within(numOutputLayerSets, kMaxSets)) return;
    output_layer_sets(numLayerSets, numOutputLayerSets, numLayersInIdList);

    writer_.write_ue(0); // vps_num_rep_formats_minus1: the record has one, for all layers
    writer_.write_u(std::uint16_t(extension.pic_width_vps_in_luma_samples), 16);
    writer_.write_u(std::uint16_t(extension.pic_height_vps_in_luma_samples), 16);
    writer_.write_flag(0); // chroma_and_bit_depth_vps_present_flag
    writer_.write_flag(0); // conformance_window_vps_flag
    writer_.write_flag(extension.max_one_active_ref_layer_flag, extension.vps_poc_lsb_aligned_flag);
    writer_.write_flag(0); // poc_lsb_not_present_flag of the second layer
    // Set 0 is left out. The others all take the buffer values of entry 0.
    for (std::uint32_t set = 1; set < numOutputLayerSets; ++set) {
        writer_.write_flag(0); // sub_layer_flag_info_present_flag
        writer_.write_ue(params_.vps_max_dec_pic_buffering_minus1[0]);
        writer_.write_ue(params_.vps_max_num_reorder_pics[0]);
        writer_.write_ue(params_.vps_max_latency_increase_plus1[0]);
    }
    writer_.write_ue(extension.direct_dep_type_len_minus2);
    writer_.write_flag(0); // direct_dependency_all_layers_flag
    writer_.write_ue(0);   // vps_non_vui_extension_length
    writer_.write_flag(0); // vps_vui_present_flag
}

void HEVC_VPS::dimensions() {
    const HEVC_VPS_EXTENSION& extension = params_.extension;
    // Each bit set in the mask is a kind of scalability with a length and identifiers of its own.
    const std::uint32_t types = std::uint32_t(std::popcount(extension.scalability_mask));
    writer_.write_flag(extension.splitting_flag);
    for (std::uint32_t i = 0; i < 16; ++i)
        writer_.write_flag(extension.scalability_mask >> i & 1);
    // The last length is implied when the layer's identifier is split up.
    const std::uint32_t lengths = extension.splitting_flag && types > 0 ? types - 1 : types;
    // Three types give 2 lengths with splitting and 3 without.
    for (std::uint32_t i = 0; i < lengths; ++i)
        writer_.write_u(extension.dimension_id_len_minus1[i], 3);

    writer_.write_flag(extension.vps_nuh_layer_id_present_flag);
    for (std::uint32_t layer = 1; layer <= params_.vps_max_layers_minus1; ++layer) {
        if (extension.vps_nuh_layer_id_present_flag)
            writer_.write_u(extension.layer_id_in_nuh[layer], 6);
        // With splitting, a decoder takes the dimensions out of the layer identifier's bits, so
        // nothing is written for them.
        if (!extension.splitting_flag)
            for (std::uint32_t i = 0; i < types; ++i)
                writer_.write_u(extension.dimension_id[layer][i],
                                extension.dimension_id_len_minus1[i] + 1u);
    }
}

/// Returns how many layer sets are added and counts their layers.
std::uint32_t
HEVC_VPS::vps_encode_independent_layer_parameters(std::uint32_t (&numLayersInIdList)[kMaxSets]) {
    const HEVC_VPS_EXTENSION& extension = params_.extension;
    if (params_.vps_max_layers_minus1 == 0) return 0;
    writer_.write_ue(extension.num_add_layer_sets);
    const std::uint32_t first = params_.vps_num_layer_sets_minus1 + 1;
    // The first check keeps the sum in the second from wrapping.
    if (!writer_.within(extension.num_add_layer_sets, kMaxSets) ||
        !writer_.within(first + extension.num_add_layer_sets, kMaxSets))
        return 0;
    for (std::uint32_t set = 0; set < extension.num_add_layer_sets; ++set) {
        // An independent layer is a tree of its own: one bit tells whether it belongs to the set.
        const std::uint32_t included = extension.highest_layer_idx_plus1[set][1] & 1;
        writer_.write_flag(included);
        // Added sets lie behind the stream's own: with 2 of those, the first added one is at index
        // 2.
        numLayersInIdList[first + set] = included;
    }
    return extension.num_add_layer_sets;
}

void HEVC_VPS::output_layer_sets(std::uint32_t numLayerSets, std::uint32_t numOutputLayerSets,
                                 const std::uint32_t (&numLayersInIdList)[kMaxSets]) {
    for (std::uint32_t set = 1; set < numOutputLayerSets; ++set) {
        // Output sets beyond the layer sets are built on layer set 1: with numLayerSets = 3, set 3
        // uses it, while sets 1 and 2 use their own.
        const std::uint32_t layerSet = set < numLayerSets ? set : 1;
        if (set > params_.vps_num_layer_sets_minus1 ||
            params_.extension.default_output_layer_idc == 2)
            for (std::uint32_t layer = 0; layer < numLayersInIdList[layerSet]; ++layer)
                writer_.write_flag(1); // output_layer_flag
        writer_.write_flag(0);
    }
}
