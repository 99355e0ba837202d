/*
 * Codes the profile, tier and level of a stream and of its lower temporal sub-layers.
 * ptl_parameters writes the general part, then the presence flags of all lower sub-layers, and
 * only then lets sub_layer write what those flags announce. writeConstraints serves both parts and
 * keeps their length the same for every profile.
 */
#include "encoder/bits/hevc_profile_tier_level.h"

#include <algorithm>

namespace {

/// What follows the source flags has 44 bits: constraints where the profile has them.
void writeConstraints(WriteBits& writer, bool present,
                      std::span<const std::uint8_t, 9> constraints) {
    // Both ways give 44 bits, 9 + 32 + 3 with the flags and 32 + 12 without, so the fields behind
    // them keep their place.
    if (present) writer.write_flags(constraints);
    writer.write_u(0, 32);
    writer.write_u(0, present ? 3 : 12);
}

} // namespace

void HEVC_PTL::ptl_parameters(WriteBits& writer, bool profilePresentFlag,
                              std::uint32_t maxNumSubLayersMinus1) const {
    if (profilePresentFlag) {
        writer.write_u(record_.general_profile_space, 2);
        writer.write_flag(record_.general_tier_flag);
        writer.write_u(record_.general_profile_idc, 5);
        writer.write_flags(record_.general_profile_compatibility_flag);
        writer.write_flags(record_.general_source_flag);
        writeConstraints(writer,
                         record_.general_profile_idc == 4 ||
                             record_.general_profile_compatibility_flag[4],
                         record_.general_constraint_flag);
    }
    writer.write_u(record_.general_level_idc, 8);

    // The record is read for at most six sub-layers below the highest; more fail the writer before
    // an array is touched.
    if (maxNumSubLayersMinus1 == 0 || !writer.within(maxNumSubLayersMinus1, 6)) return;
    for (std::uint32_t layer = 0; layer < maxNumSubLayersMinus1; ++layer) {
        writer.write_flag(record_.sub_layer_profile_present_flag[layer],
                          record_.sub_layer_level_present_flag[layer]);
    }
    // Flags and filling make 16 bits together: two sub-layers have 4 flags and 2 * (8 - 2) = 12
    // zeros.
    writer.write_u(0, 2 * (8 - maxNumSubLayersMinus1)); // the places of layers that don't exist
    for (std::uint32_t layer = 0; layer < maxNumSubLayersMinus1; ++layer)
        sub_layer(writer, layer);
}

void HEVC_PTL::sub_layer(WriteBits& writer, std::uint32_t layer) const {
    if (record_.sub_layer_profile_present_flag[layer]) {
        const std::uint32_t profile = record_.sub_layer_profile_idc[layer];
        const std::span<const std::uint8_t, 32> compatible =
            record_.sub_layer_profile_compatibility_flag[layer];
        writer.write_u(record_.sub_layer_profile_space[layer], 2);
        writer.write_flag(record_.sub_layer_tier_flag[layer]);
        writer.write_u(profile, 5);
        writer.write_flags(compatible);
        for (const auto& flags : record_.sub_layer_source_flag)
            writer.write_flag(flags[layer]);

        // The record orders these flags by constraint first and layer second, so one layer's are
        // gathered into a row.
        std::uint8_t constraints[9];
        for (std::uint32_t i = 0; i < 9; ++i)
            constraints[i] = record_.sub_layer_constraint_flag[i][layer];
        const bool present = (profile >= 4 && profile <= 7) || compatible[4] || compatible[5] ||
                             compatible[6] || compatible[7];
        writeConstraints(writer, present, constraints);
    }
    if (record_.sub_layer_level_present_flag[layer])
        writer.write_u(record_.sub_layer_level_idc[layer], 8);
}
