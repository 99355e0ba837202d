/*
 * Moves macroblock rows, output bytes and packed records to and from memory, all through
 * Plane::line, which turns a line number into a span of bytes. A Fault travels with the calls:
 * once it is set, line returns an empty span and the callers copy nothing. The pictures work out
 * positions from the row number alone, while Output and the entropy buffers also keep a fill
 * level, so their calls must come in stream order.
 */
#include "chip/devices/encoder/channels.h"

#include <algorithm>

namespace chip::video {

Plane::Plane(Fabric& registers, std::uint32_t control, std::uint32_t address_word,
             std::uint32_t stride_word)
    : fabric(&registers), channel(control), is_on(reg::dma::on.of(registers[control])),
      address(registers[control + address_word]), stride(registers[control + stride_word]) {}

Plane Plane::source(Fabric& fabric, std::uint32_t channel, unsigned bytes_per_sample,
                    Fault& fault) {
    namespace words = reg::dma::source;
    fault.require(!words::compressed.of(fabric[channel + words::compression]),
                  channel + words::compression);
    Plane plane(fabric, channel, words::address, words::stride);
    const std::uint32_t origin = fabric[channel + words::origin];
    // Address 0 means no memory to line(), so the origin must not be added to it. With y 2, x 8,
    // stride 1024 and 2 bytes per sample the address moves by 2 * 1024 + 16 = 2064.
    if (plane.address != 0)
        plane.address += std::uint64_t{words::y.of(origin)} * plane.stride +
                         words::x.of(origin) * bytes_per_sample;
    return plane;
}

std::span<std::uint8_t> Plane::line(std::uint32_t number, std::size_t size, Fault& fault) const {
    fault.require(is_on && address != 0, channel, reg::transcode::noMemory);
    if (fault) return {};
    return fabric->memory(address + std::uint64_t{number} * stride, size, fault, channel);
}

void SourcePicture::read(std::uint32_t number, Row& row, Fault& fault) const {
    for (int y = 0; y < 16; ++y) {
        const auto line = luma.line(16 * number + y, 16 * row.size(), fault);
        if (fault) return;
        for (std::size_t x = 0; x < row.size(); ++x)
            std::memcpy(&row[x].at(0, 0, y), &line[16 * x], 16);
    }
    for (int y = 0; y < 8; ++y) {
        const auto line = chroma.line(8 * number + y, 16 * row.size(), fault);
        if (fault) return;
        // Byte 21 goes to macroblock 1, plane 2, column 2.
        for (std::size_t i = 0; i < line.size(); ++i)
            row[i / 16].at(1 + i % 2, i % 16 / 2, y) = line[i];
    }
}

void TiledPicture::read(std::uint32_t number, Row& row, Fault& fault) const {
    // The stride spans a whole row of macroblocks here, so the row number is the line number.
    const auto lumas = luma.line(number, 256 * row.size(), fault);
    const auto chromas = chroma.line(number, 128 * row.size(), fault);
    if (fault) return;
    for (std::size_t x = 0; x < row.size(); ++x) {
        std::memcpy(row[x].all.data(), &lumas[256 * x], 256);
        // Memory alternates the two chroma planes, all keeps them apart: byte 5 becomes sample 2
        // of plane 2.
        for (int i = 0; i < 128; ++i)
            row[x].all[Samples::start(1 + i % 2) + i / 2] = chromas[128 * x + i];
    }
}

void TiledPicture::write(std::uint32_t number, const Row& row, Fault& fault) const {
    const auto lumas = luma.line(number, 256 * row.size(), fault);
    const auto chromas = chroma.line(number, 128 * row.size(), fault);
    if (fault) return;
    for (std::size_t x = 0; x < row.size(); ++x) {
        std::memcpy(&lumas[256 * x], row[x].all.data(), 256);
        for (int i = 0; i < 128; ++i)
            chromas[128 * x + i] = row[x].all[Samples::start(1 + i % 2) + i / 2];
    }
}

Output::Output(Fabric& fabric, std::uint32_t channel) : buffer_(Plane::plain(fabric, channel)) {}

void Output::write(std::span<const std::uint8_t> bytes, Fault& fault) {
    const std::uint32_t size = buffer_.stride, at = count_;
    fault.require(buffer_.address % 64 == 0, buffer_.channel + reg::dma::address);
    // Counted before the size check, so count() shows how much was wanted even after the buffer is
    // full. With 90 of 100 bytes used, 20 more bring the count to 110 and only 10 are copied.
    count_ += bytes.size();
    if (at >= size || bytes.empty()) return;
    const auto place = buffer_.line(0, std::min(count_, size), fault);
    if (!fault) std::memcpy(&place[at], bytes.data(), place.size() - at);
}

EntropyBuffers::EntropyBuffers(Fabric& fabric, reg::Array channels) {
    for (std::uint32_t i = 0; i < channels.count; ++i)
        buffers_.push_back({Plane::plain(fabric, channels[i])});
}

std::span<std::uint8_t> EntropyBuffers::advance(Buffer& buffer, std::size_t size, Fault& fault) {
    // used never passes the stride, so this subtraction can't wrap. A failed call leaves used as
    // it was.
    fault.require(size <= buffer.plane.stride - buffer.used, buffer.plane.channel,
                  reg::transcode::entropyOverflow);
    const auto so_far = buffer.plane.line(0, buffer.used + size, fault);
    if (fault) return {};
    buffer.used += size;
    return so_far.last(size);
}

void EntropyBuffers::put_words(Buffer& buffer, std::span<const std::uint16_t> words, Fault& fault) {
    // The masks of all groups come first.
    std::array<std::uint16_t, reg::dma::entropyBytesPerMacroblock / 2> packed{};
    // Values start behind the masks: 40 words need 3 masks, so the first nonzero word goes to
    // packed[3]. The array must have room for the masks and all the words.
    std::size_t count = (words.size() + 15) / 16;
    for (std::size_t i = 0; i < words.size(); ++i) {
        if (words[i] == 0) continue;
        packed[i / 16] |= 1 << i % 16;
        packed[count++] = words[i];
    }
    const auto place = advance(buffer, 2 * count, fault);
    if (!fault) std::memcpy(place.data(), packed.data(), place.size());
}

void EntropyBuffers::get_words(Buffer& buffer, std::span<std::uint16_t> words, Fault& fault) {
    // Masks are read by byte, which matches the 16-bit ones only in little-endian order. The words
    // must arrive zeroed, as get does, since only those with a set bit are written.
    const auto masks = advance(buffer, 2 * ((words.size() + 15) / 16), fault);
    std::size_t count = 0;
    for (const std::uint8_t mask : masks)
        count += std::popcount(mask);
    if (count == 0) return;
    const auto values = advance(buffer, 2 * count, fault);
    for (std::size_t i = 0, at = 0; i < words.size() && at < values.size(); ++i) {
        if (!(masks[i / 8] >> i % 8 & 1)) continue;
        std::memcpy(&words[i], &values[at], 2);
        at += 2;
    }
}

} // namespace chip::video
