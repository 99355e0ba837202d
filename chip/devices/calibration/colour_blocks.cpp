/*
 * Writes a module's colour, focus, shading and defect blocks into its image, at places that depend
 * on the revisions of the header and of the block itself. Ratios share one encoding and start at
 * byte 2 of the colour and override blocks. Checksums are computed from what the image already
 * holds, so sealing comes last in a block.
 */
#include "chip/devices/calibration/blocks.h"

#include <numeric>

namespace chip::calibration {

namespace {

constexpr Code ratio = scaled(u16, 8);

void write_ratios(const Sheet& block, Colours& colours) {
    block.put(2, ratio, colours.a.red, colours.a.blue, colours.d50.red, colours.d50.blue);
}

/// Some projects count their actuator's codes from the middle of its range.
Code focus_code(const Module& module, const Revisions& revisions) {
    // The header's revision picks the list: project 44 is centred under either, 23 only with
    // header 1, and 54 only with another.
    const unsigned project = module.identity.project;
    const bool centred = revisions.header == 1 ? is_among(project, {23, 24, 25, 35, 36, 44})
                                               : is_among(project, {44, 54});
    return centred ? scaled(i16, 1, 1024) : u16;
}

// Sits in the two bits below the revision of a shading block, so revision 3 gives 3 << 2 | 3 = 15.
constexpr unsigned has_checksum = 3;

} // namespace

void seal(const Sheet& block, std::size_t covered) {
    unsigned crc = 0;
    // Works from the highest bit down, starting at 0. Where the bit shifted out differs from the
    // data bit, 0xD5 is mixed in; a lone byte 0x01 therefore gives 0xD5.
    for (const std::uint8_t byte : block.part(2, covered))
        for (unsigned bit = 0x80; bit != 0; bit >>= 1)
            crc = (crc << 1 & 0xFF) ^ (((crc & 0x80) != 0) != ((byte & bit) != 0) ? 0xD5 : 0);
    block.set(1, u8, crc);
}

void write_complement(const Sheet& block, std::size_t covered) {
    const auto bytes = block.part(0, covered);
    // Bytes 200 and 100 add up to 300, so 212 is stored and the total is 512, which is 0 in eight
    // bits.
    block.set(covered, u8, -std::accumulate(bytes.begin(), bytes.end(), 0) & 0xFF);
}

void write_colour(const Sheet& block, Module& module, const Revisions& revisions) {
    FocusLimits& focus = module.focus;
    const Code code = focus_code(module, revisions);
    block.set(0, u8, revisions.colour);
    write_ratios(block, module.colours);
    // Four ratios of 16 bits fill bytes 2 to 9, so with header 1 the focus ends can follow at 10.
    // That header has room for two peaks only, and its colour revisions below 3 end there, without
    // resonances or sag.
    if (revisions.header == 1) {
        block.put(10, code, focus.ends);
        block.put(16, code, some(focus.peaks.data(), 2));
        if (revisions.colour < 3) return;
    } else {
        // Later headers keep the ends in revision 1 only, but the peaks in every revision.
        if (revisions.colour == 1) block.put(14, code, focus.ends);
        block.put(20, code, focus.peaks);
    }
    block.put(revisions.header == 1 ? 52 : 56, f16, focus.resonance_hertz[0],
              focus.resonance_quality[0], focus.resonance_hertz[1], focus.resonance_quality[1],
              focus.sag);
}

void write_first_override(const Sheet& block, Module& module, const Revisions& revisions) {
    // Bit 0 announces the ratios and bit 1 the focus ends, so 3 means both. A part that is absent
    // leaves its bytes untouched.
    block.set(0, u8, (module.colour_override ? 1 : 0) | (module.focus_override ? 2 : 0));
    if (module.colour_override) write_ratios(block, *module.colour_override);
    if (module.focus_override) block.put(10, focus_code(module, revisions), *module.focus_override);
}

void write_colour_override(const Sheet& block, Module& module, const Revisions& revisions) {
    constexpr unsigned blank = 1, active = 2; // older readers go by the one, newer by the other
    // Revision 2 gives 10 with an override and 9 without one.
    block.set(0, u8, revisions.colour_override << 2 | (module.colour_override ? active : blank));
    if (module.colour_override) write_ratios(block, *module.colour_override);
}

void write_colour_match(const Sheet& block, Module& module, const Revisions& revisions) {
    const auto write = [&](ColourMatch& match, std::size_t ratios, std::size_t exposure) {
        block.put(ratios, ratio, match.ratios.red, match.ratios.blue);
        block.put(exposure, f16, match.exposure);
    };
    block.set(0, u8, revisions.colour_match);
    // Later headers leave room between ratios and exposure. With header 1, revision 3 holds the
    // D50 match alone, while the others put the second match first and D50 six bytes behind it.
    if (revisions.header > 1) return write(module.match_d50, 2, 10);
    if (revisions.colour_match == 3) return write(module.match_d50, 2, 6);
    write(module.match_second, 2, 6);
    write(module.match_d50, 8, 12);
}

void write_shading(const Sheet& block, Module& module, const Revisions& revisions) {
    Shading& shading = module.shading;
    block.set(0, u8, revisions.shading << 2 | has_checksum);
    block.set(2, u8, shading.columns);
    block.set(3, u8, shading.rows);
    block.put(4, u8, shading.grid);
    // For this one build the checksum also covers 640 bytes behind the grid. They are not written
    // here, so they must be in the image before this call.
    const bool covers_more = revisions.header > 1 && revisions.shading == 3 &&
                             module.identity.project == 0x35 && module.identity.build == 0x50;
    seal(block, 2 + shading.grid.size() + (covers_more ? 640 : 0));
}

void write_summed_shading(const Sheet& block, Shading& shading, unsigned revision) {
    constexpr std::size_t head = 3;
    block.set(0, u8, revision << 2 | has_checksum);
    block.put(head, u8, shading.grid);
    // The sum starts at the revision byte, so all three head bytes count.
    write_complement(block, head + shading.grid.size());
}

void write_focus_pixel_correction(const Sheet& block, Module& module, const Revisions& revisions) {
    block.set(0, u8, revisions.focus_pixel_correction);
    block.put(2, f32, module.focus_pixel_correction);
    // Covers bytes 2 to 57, the room of fourteen 32-bit numbers, however many the module holds.
    seal(block, 56);
}

void write_defects(const Sheet& block, Module& module, const Revisions& revisions) {
    block.set(0, u8, revisions.defects);
    // Count and list must fit into 22 bytes, or the dark defects at 26 would overwrite their end.
    block.put(4, u8, module.defects_d50.count, module.defects_d50.packed);
    block.put(26, u8, module.defects_dark.count, module.defects_dark.packed);
}

} // namespace chip::calibration
