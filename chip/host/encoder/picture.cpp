/*
 * Draws artificial test pictures and measures how far two pictures differ. Every sample follows
 * from size, number and clip alone, so a test can draw the source again instead of keeping it. The
 * picture's number is painted over the finished landscape, in luma only.
 */
#include "chip/host/encoder/picture.h"

#include <algorithm>
#include <cmath>

namespace chip {
namespace {

// From 0 to 255, the same for the same place.
int speckle(unsigned x, unsigned y, unsigned seed) {
    std::uint32_t mixed = x * 0x9E3779B1u ^ y * 0x85EBCA77u ^ seed * 0xC2B2AE3Du;
    mixed = (mixed ^ mixed >> 15) * 0x2C1B3C6Du;
    // The top byte is taken because multiplication carries changes upwards, which mixes the high
    // bits best.
    return mixed >> 24;
}

// Up and down between 0 and `top`.
int zigzag_wave(unsigned position, int top) { return std::abs(int(position % (2 * top)) - top); }

void draw_number(VideoPicture& picture, unsigned number) {
    // Three dots wide and five high, an octal digit for each line.
    constexpr unsigned digits[] = {075557, 026227, 071747, 071717, 055711,
                                   074717, 074757, 071111, 075757, 075717};
    constexpr unsigned places = 3, margin = 4;
    const unsigned dot = std::max(std::min(picture.width, picture.height) / 32, 1u);
    // Runs from the last digit to the first, and digits beyond three are lost: 1234 shows as 234.
    for (unsigned place = places; place-- > 0; number /= 10)
        for (unsigned y = 0; y < 5 * dot && margin + y < picture.height; ++y)
            for (unsigned x = 0; x < 3 * dot; ++x) {
                const unsigned column = margin + 4 * dot * place + x;
                // Bit 14 is the top left dot. Row 1, column 2 is bit 14 - 3 - 2 = 9, the lowest of
                // the second octal digit. Dots beyond the right edge are left out.
                if (column < picture.width &&
                    digits[number % 10] >> (14 - y / dot * 3 - x / dot) & 1)
                    picture.line(0, margin + y)[column] = 235;
            }
}

} // namespace

VideoPicture numbered_picture(unsigned width, unsigned height, unsigned number, unsigned clip) {
    VideoPicture picture(width, height);
    for (unsigned plane = 0; plane < 3; ++plane) {
        const unsigned scale = plane == 0 ? 1 : 2;
        for (unsigned y = 0; y < picture.height_of(plane); ++y) {
            const bool is_sky = y * scale < height / 3;
            for (unsigned x = 0; std::uint8_t & sample : picture.line(plane, y)) {
                // Coordinates are in luma samples for all planes, so chroma moves along with luma:
                // one sample to the left for each picture, while the sky stays.
                const unsigned u = x++ * scale + (is_sky ? 0 : number), v = y * scale;
                const int ridges = zigzag_wave(u + zigzag_wave(v, 24), 32 + 8 * plane);
                const int colour = int(plane == 1) == int(is_sky) ? 132 : 88;
                const int value = plane > 0 ? colour + ridges / 2 + speckle(plane, 0, clip) / 16
                                  : is_sky  ? 90 + 96 * v / height + speckle(u, v, clip) / 32
                                            : 40 + 2 * ridges + speckle(u / 4, v / 4, clip) / 5 +
                                                 speckle(u, v, clip) / 16;
                // The sums stay at 171 or below, so the cast loses nothing and digits at 235 stand
                // out.
                sample = static_cast<std::uint8_t>(value);
            }
        }
    }
    draw_number(picture, number);
    return picture;
}

// Both must have the same size, as the samples of `a` set the count. Two empty pictures give 0 /
// 0, which is not a number.
double rms_error(const VideoPicture& a, const VideoPicture& b) {
    std::uint64_t squares = 0;
    for (std::size_t i = 0; i < a.samples.size(); ++i)
        squares += (a.samples[i] - b.samples[i]) * (a.samples[i] - b.samples[i]);
    return std::sqrt(double(squares) / double(a.samples.size()));
}

} // namespace chip
