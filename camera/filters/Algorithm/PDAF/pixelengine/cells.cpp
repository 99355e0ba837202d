/*
 * Turns the packed words of a row's records, one at a time, into pixels and into measures ready to
 * be added up. Pixels come from their own buffer if the row has one, or else from the fourth word
 * of the record. The measures then take slope, difference and weight from the first three words,
 * and the bin from the exponent and the two signs.
 */
#include "camera/filters/Algorithm/PDAF/pixelengine/cells.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace PDAF::PixelEngine {
namespace {

constexpr unsigned plain_cell = 1, only_steep = 2, skipped = 4; // bits of the first word

template <std::size_t count>
void read(const std::uint8_t* from, std::uint16_t (&words)[count]) {
    std::memcpy(words, from, sizeof(words));
}

void read_pair(const Row& row, int record, std::uint16_t& phase, std::uint16_t& mean) {
    std::uint16_t words[4];
    if (row.fpc != nullptr) {
        std::memcpy(words, row.fpc + 4 * record, 4);
        phase = words[0];
        mean = words[1];
        return;
    }
    read(row.afe + 8 * record, words);
    // Half the difference of the pair, above three bits of flags. With 25 here and a pixel of 1000
    // the mean is 1025 for the first pixel of a pair and 975 for the second.
    const int half = static_cast<std::int16_t>(words[0]) >> 3;
    const bool second = (row.phase_of(record) & 1) != 0;
    phase = words[3];
    mean = static_cast<std::uint16_t>(words[3] + (second ? -half : half));
}

void pixels(const Row& row, int first, int count, Pixels& to) {
    for (int i = 0; i < count; ++i)
        read_pair(row, first + i, to.phase[i], to.mean[i]);
    to.end_at(count);
}

void cells(const Row& row, int first, int count, int valueShift, Cells& to) {
    pixels(row, first, count, to);
    for (int i = 0; i < count; ++i) {
        std::uint16_t words[3];
        read(row.afe + (row.fpc != nullptr ? 6 : 8) * (first + i), words);
        const auto [b0, b1, b2] = words;
        if (row.fpc != nullptr) {
            to.phase[i] >>= 4;
            to.mean[i] >>= 4;
        }
        const int exponent = b1 & 7;
        const bool steep = exponent > 5, same_sign = ((b0 ^ b1) & 0x8000) == 0;
        const int slope = std::abs(static_cast<std::int16_t>(b1) >> 3);
        const int half = std::abs(static_cast<std::int16_t>(b0) >> 3);
        const int m1 = steep ? (slope & 0xFFF) * 4 : slope * 8 & 0x7FFF;
        const int m0 = (half & 0xFFF) * 8;
        const int pixels_behind = (b2 & 15) + 1;
        const int weight = (pixels_behind >> 1) * (b2 >> 4);
        // The weight is at most 8 * 4095 = 32760 and m1 at most 32760, so the product fits an int.
        const int value = std::min((weight * m1 >> 15) << valueShift, 32767);
        const bool counts = (b0 & skipped) == 0,
                   measured = counts && (b0 & plain_cell) == 0 && ((b0 & only_steep) == 0 || steep);
        const auto s1 = static_cast<std::uint64_t>(value * m1 >> 15),
                   s0 = static_cast<std::uint64_t>(value * m0 >> 15),
                   n = static_cast<std::uint64_t>(pixels_behind);
        // s1 and s0 stay below 32760 and n is at most 16, so 1023 measures can be added as whole
        // words: 1023 * 32759 is less than 2^25, and 1023 * 16 less than 2^14. As n is at least 1,
        // a measure is never 0.
        to.measure[i] = measured ? s1 | s0 << Packed::s0 | n << Packed::n : 0;
        // Exponents 5 and 6 share a bin, which leaves seven for each sign.
        to.bin[i] = static_cast<std::uint16_t>(exponent - steep + (same_sign ? NBINS / 2 : 0));
        to.plain[i] = counts && !measured;
    }
}

} // namespace

constexpr Decoder plain_decoder = {cells, pixels};

} // namespace PDAF::PixelEngine
