/*
 * Lays out a module's stabiliser data in two blocks whose contents depend on their revisions. The
 * two public functions write a first byte that tells the revision and which optional parts follow,
 * then put the fields at fixed offsets; the helpers write the parts that occur in more than one
 * place or form. Bytes that no field covers keep what they had, and the module's fields end up as
 * the blocks hold them.
 */
#include "chip/devices/calibration/blocks.h"

namespace chip::calibration {

namespace {

void write_stops(const Sheet& table, Stabiliser::AtStops& stops) {
    table.put(0, i16, stops[0], stops[1], stops[2], stops[3]);
}

// The pair's second element comes first for `across`, unlike for angle and gain. Six numbers of
// three bytes take 18 bytes, so in the extension bytes 18 to 23 stay unwritten before the second
// pair at 24.
void write_fine(const Sheet& part, Stabiliser::FineElement (&pair)[2]) {
    part.put(0, f24, pair[0].angle, pair[0].gain, pair[1].angle, pair[1].gain, pair[1].across,
             pair[0].across);
}

void write_extension(const Sheet& extension, Stabiliser& it) {
    write_fine(extension, it.fine_coil);
    write_fine(extension.from(24), it.fine_hall);
}

// A term takes 16 bytes, so the temperature follows at 16 behind one term. With two terms, the
// frequencies and qualities at 32 come before it.
void write_gel(const Sheet& part, Stabiliser& it, unsigned terms) {
    auto& [x, y] = it.gel;
    for (unsigned term = 0; term < terms; ++term)
        part.put(16 * term, f32, x.tau[term], x.rho[term], y.tau[term], y.rho[term]);
    if (terms == 1)
        part.put(16, f16, it.gel_temperature);
    else
        part.put(32, f16, x.hertz, y.hertz, x.quality, y.quality, it.gel_temperature);
}

} // namespace

void write_stabiliser(const Sheet& block, Module& module, const Revisions& revisions) {
    Stabiliser& it = module.stabiliser;
    const unsigned revision = revisions.stabiliser;
    const bool extended = it.is_fine && revision >= 4;
    // The top bit announces the extension at 86: revision 4 with it reads 0x84.
    block.set(0, u8, revision | (extended ? 0x80 : 0));
    block.put(2, u16be, it.bias);
    block.put(4, u8, it.trim);
    block.put(6, f16, it.fudge_factor, it.coil[0].gain, it.coil[1].gain);
    block.put(12, f32, it.coil[0].angle, it.coil[1].angle);
    block.put(24, f16, it.centre, it.hall[0].gain, it.hall[1].gain, it.resonance_quality);
    block.put(36, f32, it.hall[0].angle, it.hall[1].angle);
    block.put(48, f16, it.ratio[0], it.ratio[1], it.resonance_hertz);
    write_stops(block.from(60), it.at_stops);
    block.put(77, u8, it.spin_mode);
    block.put(78, f16, it.focus_coupling[0], it.focus_coupling[1]);
    if (extended) write_extension(block.from(86), it);
    if (revision <= 4) return;

    const bool later = revisions.header > 1;
    const bool has_more_terms = later && is_among(revision, {8, 9, 10, 17});
    if (has_more_terms) block.put(134, f24, it.fine_hall[1].along, it.fine_hall[0].along);
    // The additional terms push all that follows back by 12 bytes, so the gel part starts at 178
    // instead of 166.
    const Sheet contacts = block.from(has_more_terms ? 146 : 134);
    write_stops(contacts, it.contact_drives);
    write_stops(contacts.from(16), it.at_contacts);
    if (later && revision >= 7) write_gel(contacts.from(32), it, revision <= 8 ? 1 : 2);
}

void write_later_stabiliser(const Sheet& block, Module& module, const Revisions& revisions) {
    Stabiliser& it = module.stabiliser;
    // The revision sits in the high four bits. The flags below tell which optional numbers are
    // there; a missing one leaves its gap, and the other keeps its offset.
    block.set(0, u8,
              revisions.later_stabiliser << 4 | (it.later_fudge_factor ? 4 : 0) |
                  (it.later_centre ? 2 : 0));
    if (it.later_fudge_factor) block.put(2, f16, *it.later_fudge_factor);
    if (it.later_centre) block.put(4, f16, *it.later_centre);
    if (it.is_fine && revisions.later_stabiliser == 3) write_extension(block.from(12), it);
}

} // namespace chip::calibration
