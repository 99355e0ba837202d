/*
 * Describes two register blocks as constants: where their fields sit, what the registers hold at
 * reset, and which memory channels and tables each block uses. The split has one input channel and
 * five linear outputs; the merge mirrors these with five linear inputs of the same units, in the
 * same order, and one output. In the paired arrays index 0 is the split and index 1 the merge.
 */
#pragma once
// Section 23 splits a picture into bands and writes them; section 24 reads and merges them.

#include "camera/IspEngine/registers/stages.h"

namespace isp::multi_scale {

// Both halves are told the same.
inline constexpr Pair source_sizes[] = {{0x44000}, {0x48000}};
inline constexpr Field<> modes[] = {{0x44004, 0, 2}, {0x48004, 0, 2}};

// Each bypass is bit 0 of the first register of its stage, so these offsets must agree with the
// stage lists in the sections.
inline constexpr Flag pyramid_bypass = {0x44028, 0};
inline constexpr Flag split_bypass = {0x44468, 0};
inline constexpr Flag merge_bypass = {0x48018, 0};

namespace band_noise {
inline constexpr std::uint32_t band_count = 5;
inline constexpr Flag bypass = {0x440B0, 0};
// Shares a register with the bypass: the reset word 0xFC means bypass 0, options 30 and radius
// scale 3.
inline constexpr Field<> options = {0x440B0, 1, 5}, radius_scale = {0x440B0, 6, 3};
inline constexpr Field<> more_options = {0x440B0, 9, 6};
inline constexpr Signed first_matrix = {0x440C0, 0, 16}, second_matrix = {0x440FC, 0, 16};
inline constexpr Field<> luma_control = {0x4412C}, chroma_control = {0x44140}; ///< by band
// Five bands of nine words run from 0x44158 to 0x44208, right up to the port of table 93.
inline constexpr Pair kernels = {0x44158, 8}; ///< nine for each band: luma and chroma
inline constexpr Field<> scales = {0x44214};
inline constexpr Pair optical_centre = {0x44454, 14};
inline constexpr Pair pixel_pitch = {0x44458, 8}; ///< in 64ths, less 1
inline constexpr int inverse_deviation_table = 93, radial_gain_table = 94;
} // namespace band_noise

// The first four rows interleave into eight groups of four words, 16 bytes apart. In a matrix of 3
// x 3 words the same stride steps along the diagonal, so both matrices start as identity.
inline constexpr Reset split_resets[] = {
    {0x4402C, 0x1108, 8, 16},    {0x44030, 0x6FF, 8, 16}, {0x44034, 0x7C, 8, 16},
    {0x44038, 1, 8, 16},         {0x440B0, 0xFC},         {0x440C0, unit_gain, 3, 16},
    {0x440FC, unit_gain, 3, 16}, {0x44458, 0x3F003F},     {0x44468, 6}};
// Bit 0 is clear, so the merge is not bypassed after reset.
inline constexpr Reset merge_resets[] = {{0x48018, 2}};

inline constexpr Section split = {
    .id = 23,
    .pieces = Pieces()
                  .stages(0x44000, {0, 0x28, 0xB0, 0x468}, 0x48C)
                  .then({reads(98, 0x7C134), writes_linear(115, 0x7C5E8).companion().unit(3),
                         writes_linear(118, 0x7C624).companion(8).unit(2),
                         writes_linear(122, 0x7C668).companion().unit(2),
                         writes_linear(125, 0x7C6A4).companion().unit(2),
                         writes_linear(128, 0x7C6E0).companion().unit(2)}),
    .tables =
        {
            {93, 0x4420C, 65}, // inverse noise; the port is a placeholder
            {94, 0x4445C, 257, 1, false, curves::unit_gains},    // radial gains
            {95, 0x44484, 35, 1, false, BandWindow::reciprocal}, // reciprocals
        },
    .resets = split_resets,
};

inline constexpr Section merge = {
    .id = 24,
    .pieces = Pieces()
                  .stages(0x48000, {0, 0x18}, 0x34)
                  .then({reads_linear(99, 0x7C158).companion().unit(3),
                         reads_linear(102, 0x7C194).companion(4).unit(2),
                         reads_linear(106, 0x7C1D4).companion().unit(2),
                         reads_linear(109, 0x7C210).companion().unit(2),
                         reads_linear(112, 0x7C24C).companion().unit(2), writes(131, 0x7C71C)}),
    .tables = {{96, 0x4802C, 35, 1, false, BandWindow::reciprocal}},
    .resets = merge_resets,
};

} // namespace isp::multi_scale
