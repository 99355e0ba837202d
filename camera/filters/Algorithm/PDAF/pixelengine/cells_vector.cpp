/*
 * Decodes eight records at once, with 16-bit lanes in place of the plain code's ints, so every
 * step has to stay within 16 bits and still give the same result. The reading loop hands each
 * position to a function that loads, computes and stores one vector. Rows too short for a whole
 * vector go to the plain decoder.
 */
#include "camera/filters/Algorithm/PDAF/pixelengine/cells.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/vectors.h"

#include <algorithm>

namespace PDAF::PixelEngine {
namespace {

void pair_of(const Row& row, int first, const Words* records, Words& phase, Words& mean) {
    if (row.fpc != nullptr) {
        Words pair[2];
        load_records(row.fpc + 4 * first, pair);
        phase = pair[0];
        mean = pair[1];
        return;
    }
    constexpr Words lanes = {0, 1, 2, 3, 4, 5, 6, 7};
    // If the phase turns along the row, its lowest bit changes with each record. Only that bit is
    // used, so cutting the index to 16 bits does no harm.
    const Words turns = row.turns ? lanes + static_cast<std::uint16_t>(first) : Words{};
    const Words is_second = (turns + static_cast<std::uint16_t>(row.phase)) & 1;
    const Words half = Words(Shorts(records[0]) >> 3);
    phase = records[3];
    mean = records[3] + (is_second != 0 ? -half : half);
}

/// Eight at a time. The last ones of a row are read together with some before them.
template <typename Read>
bool read_all(const Row& row, int first, int count, Read&& read) {
    // The last place from which a whole vector still lies in the row. With 20 records the loop
    // reads at 0, 8 and 12: records 12 to 15 are stored twice, with the same values, and nothing
    // behind the row is read.
    const int last = row.records - first - LANES;
    if (last < 0) return false;
    for (int i = 0; i < count; i += LANES)
        read(std::min(i, last));
    return true;
}

void pixels(const Row& row, int first, int count, Pixels& to) {
    const auto read = [&](int i) {
        Words records[4] = {}, phase, mean;
        if (row.fpc == nullptr) load_records(row.afe + 8 * (first + i), records);
        pair_of(row, first + i, records, phase, mean);
        store(to.phase + i, phase);
        store(to.mean + i, mean);
    };
    if (!read_all(row, first, count, read)) return plain_decoder.pixels(row, first, count, to);
    // Has to come after the reading, since the last vector may have stored pixels beyond count.
    to.end_at(count);
}

void read_cells(const Row& row, int first, int valueShift, int i, Cells& to) {
    Words records[4] = {}, phase, mean;
    if (row.fpc != nullptr) {
        Words three[3];
        load_records(row.afe + 6 * first, three);
        records[0] = three[0], records[1] = three[1], records[2] = three[2];
    } else {
        load_records(row.afe + 8 * first, records);
    }
    pair_of(row, first, records, phase, mean);
    const int fraction = row.fpc != nullptr ? 4 : 0;
    store(to.phase + i, phase >> fraction);
    store(to.mean + i, mean >> fraction);

    const Shorts b0 = Shorts(records[0]), b1 = Shorts(records[1]);
    const Shorts exponent = b1 & 7;
    const Shorts steep = exponent > 5; // all ones, which is -1
    const Shorts slope = magnitude(b1 >> 3), half = magnitude(b0 >> 3);
    const Shorts m1 = steep != 0 ? (slope & 0xFFF) << 2 : (slope << 3) & 0x7FFF;
    const Shorts m0 = (half & 0xFFF) << 3;
    const Shorts pixels_behind = Shorts(records[2] & 15) + 1;
    const Shorts weight = (pixels_behind >> 1) * Shorts(records[2] >> 4);
    const Shorts unshifted = multiply_high(weight, m1);
    // The limit is tested before the shift, which could overflow a lane. With a shift of 2 it is
    // 8191: that becomes 32764, and 8192 becomes 32767, as in the plain code.
    const auto most = static_cast<std::int16_t>(32767 >> valueShift);
    const Shorts value = unshifted > most ? Shorts{} + 32767 : unshifted << valueShift;

    const Words counts = Words((b0 & 4) == 0);
    const Words measured = counts & Words(((b0 & 1) == 0) & (((b0 & 2) == 0) | steep));
    const Words s1 = Words(multiply_high(value, m1)) & measured,
                s0 = Words(multiply_high(value, m0)) & measured,
                n = Words(pixels_behind) & measured;
    // The word is put together from four 16-bit parts, lowest first, and s0 lies across two of
    // them. An s0 of 300 leaves its low 7 bits, 44, in the second part as 44 << 9, and 300 >> 7 =
    // 2 in the third.
    static_assert(Packed::s0 == 16 + 9 && Packed::n == 48 + 2);
    store_in_turn(reinterpret_cast<std::uint16_t*>(to.measure + i), {s1, s0 << 9, s0 >> 7, n << 2});
    store(to.bin + i, Words(exponent + steep + ((b0 ^ b1) >= 0 ? Shorts{} + NBINS / 2 : Shorts{})));
    // Measured lanes are a subset of those that count, so the difference of the masks is what
    // counts without a measure.
    store(to.plain + i, (counts ^ measured) & 1);
}

void cells(const Row& row, int first, int count, int valueShift, Cells& to) {
    const auto read = [&](int i) { read_cells(row, first + i, valueShift, i, to); };
    if (!read_all(row, first, count, read))
        return plain_decoder.cells(row, first, count, valueShift, to);
    to.end_at(count);
}

} // namespace

constexpr Decoder vector_decoder = {cells, pixels};

} // namespace PDAF::PixelEngine
