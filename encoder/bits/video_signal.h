/*
 * Writes the colour and chroma location fields through the given writer, each group only if the
 * presence flag written before it is set.
 */
#pragma once

#include <cstdint>

/// What both codecs' sequence parameter sets say of the colours.
void write_video_signal(auto& writer, const auto& vui, std::uint32_t matrix) {
    writer.write_flag(vui.video_signal_type_present_flag);
    if (vui.video_signal_type_present_flag) {
        writer.write_u(vui.video_format, 3);
        // One call writes both flags, in the order of the arguments.
        writer.write_flag(vui.video_full_range_flag, vui.colour_description_present_flag);
        if (vui.colour_description_present_flag) {
            writer.write_u(vui.colour_primaries, 8);
            writer.write_u(vui.transfer_characteristics, 8);
            // Comes from the caller, not from vui like its neighbours.
            writer.write_u(matrix, 8);
        }
    }
    writer.write_flag(vui.chroma_loc_info_present_flag);
    if (vui.chroma_loc_info_present_flag) {
        writer.write_ue(vui.chroma_sample_loc_type_top_field);
        writer.write_ue(vui.chroma_sample_loc_type_bottom_field);
    }
}
