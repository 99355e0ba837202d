// What the depth engine compares: pictures from memory, in the form that it needs.

#include "chip/devices/depth/depth_engine.h"
#include "chip/devices/isp/pixels.h"

#include <cmath>

namespace chip {

using namespace depth;

namespace {

/// How a picture's pixels lie in memory, by the low bits of its format.
constexpr std::uint32_t dot_codes = 0xD;
constexpr std::uint32_t bits_of_format[] = {10, 10, 0, 0, 12, 12, 13, 13, 14, 14, 15, 15};

} // namespace

Light DepthEngine::pixels(unsigned number) const {
    const RegisterWords registers(words_);
    const std::uint32_t channel = read_channel(number);
    const std::uint32_t width = registers.bits(read_sizes[number], 0, 16);
    const std::uint32_t height = registers.bits(read_sizes[number], 16, 16);
    const std::uint32_t format = registers.bits(formats[number], 0, 4);
    const std::uint32_t bits = format < std::size(bits_of_format) ? bits_of_format[format] : 0;
    if (bits == 0) refuse(name, formats[number], "no such format");
    const isp::PixelReader reader(coprocessor_,
                                  {.channel = channel,
                                   .bits = bits,
                                   .packed = registers.bits(channel + read_packing, 16, 1) == 0,
                                   .address = registers.word(channel + read_address) & address_bits,
                                   .stride = registers.word(channel + read_stride) & stride_bits,
                                   .width = width,
                                   .height = height,
                                   .right = width,
                                   .bottom = height});
    Light picture{static_cast<int>(width), static_cast<int>(height)};
    std::uint16_t* pixel = picture.samples.data();
    for (std::uint32_t y = 0; y < height; ++y)
        for (std::uint32_t x = 0; x < width; ++x)
            *pixel++ = reader.get(x, y);
    return picture;
}

Codes DepthEngine::picture(unsigned number) const {
    const RegisterWords registers(words_);
    const int width = static_cast<int>(registers.bits(read_sizes[number], 0, 16));
    const int height = static_cast<int>(registers.bits(read_sizes[number], 16, 16));
    if (width == 0 || height == 0) refuse(name, read_sizes[number], "the picture is empty");
    if (registers.bits(formats[number], 0, 4) == dot_codes) return codes(number, width, height);

    // Its phase is that of the first of four taps.
    const std::uint32_t scaler = scalers[number];
    const std::uint32_t out = scaler + 0x10, phase = scaler + 0x14, step = scaler + 0x1C;
    constexpr std::uint32_t bypass = 2;
    const int new_width = static_cast<int>(registers.bits(out, 0, 12)) + 1;
    const int new_height = static_cast<int>(registers.bits(out, 12, 12)) + 1;
    const Light picture = pixels(number);
    if (registers.bits(scaler, 29, 3) == bypass && new_width == width && new_height == height)
        return against_surroundings(picture);
    return against_surroundings(
        resampled(picture, new_width, new_height,
                  {.first_x = registers.number(phase, 30, 17) + 1,
                   .first_y = registers.number(phase + 4, 30, 17) + 1,
                   .step_x = std::ldexp(registers.bits(step, 0, 18), -17),
                   .step_y = std::ldexp(registers.bits(step + 4, 0, 18), -17)}));
}

/// A picture that is in the engine's own form: in rows, in tiles, or, as references are, without
/// gaps between its rows.
Codes DepthEngine::codes(unsigned number, int width, int height) const {
    const RegisterWords registers(words_);
    const std::uint32_t channel = read_channel(number);
    const std::uint32_t at = registers.word(channel + read_address) & address_bits;
    const std::uint32_t stride = registers.word(channel + read_stride) & stride_bits;
    if (number != 0 && registers.bits(formats[number], 7, 1) != 0)
        return from_tiles(reach(channel, at, tiled_size(width, height)), width, height);
    Codes codes{width, height};
    if (number != 0) {
        unpack(reach(channel, at, codes.samples.size() / 2), codes.samples.data());
        return codes;
    }
    for (int y = 0; y < height; ++y)
        unpack(reach(channel, at + y * stride, width / 2), codes.row(y));
    return codes;
}

/// The second picture, turned by a quarter: its camera lies on its side. Rows that fill no tile are
/// added on the left.
Codes DepthEngine::on_its_side() const {
    const Codes picture = against_surroundings(pixels(1));
    Codes turned{(picture.height + tile_size - 1) / tile_size * tile_size, picture.width};
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < picture.width; ++x)
            turned.row(x)[turned.width - 1 - y] = picture.row(y)[x];
    return turned;
}

} // namespace chip
