/*
 * Writes an uncompressed PNG into one growing vector: signature, header, a single data chunk, end
 * mark. A chunk's length comes before its data, so the sizes are worked out beforehand.
 * begin_chunk and end_chunk must alternate, because they share one start position for the
 * checksum.
 */
#include "chip/host/png.h"

#include <span>
#include <string_view>

namespace chip {

namespace {

class PngBytes {
  public:
    void add(std::initializer_list<unsigned> bytes) {
        for (const unsigned byte : bytes)
            all.push_back(static_cast<std::byte>(byte));
    }
    // Highest byte first; add keeps the low eight bits of each value, so 0x01020304 becomes 01 02
    // 03 04.
    void add_word(std::uint32_t word) { add({word >> 24, word >> 16, word >> 8, word}); }

    void begin_chunk(std::string_view type, std::size_t size) {
        add_word(static_cast<std::uint32_t>(size));
        // The checksum covers the type and the data but not the length, so the start is noted
        // after the length.
        chunk_ = all.size();
        for (const unsigned char letter : type)
            add({letter});
    }
    void end_chunk() {
        std::uint32_t crc = ~0u;
        for (const std::byte byte : std::span(all).subspan(chunk_))
            crc = crc_table[(crc ^ std::to_integer<unsigned>(byte)) & 0xFF] ^ crc >> 8;
        add_word(~crc);
    }

    std::vector<std::byte> all;

  private:
    static constexpr auto crc_table = [] {
        std::array<std::uint32_t, 256> table = {};
        for (std::uint32_t n = 0; n < table.size(); ++n) {
            table[n] = n;
            for (int bit = 0; bit < 8; ++bit)
                table[n] = (table[n] & 1 ? 0xEDB88320 : 0) ^ table[n] >> 1;
        }
        return table;
    }();
    std::size_t chunk_ = 0;
};

} // namespace

// Each row is a stored block of the zlib stream, and starts with the number of its filter: none.
std::vector<std::byte> png_of(std::uint32_t width, std::uint32_t height,
                              const std::function<Rgb8(std::uint32_t, std::uint32_t)>& pixel) {
    constexpr std::uint32_t adler_modulus = 65521, block_head = 5, zlib_frame = 6;
    const std::uint32_t row_bytes = 1 + 3 * width;
    const std::size_t stream_bytes = zlib_frame + std::size_t{height} * (block_head + row_bytes);
    PngBytes png;
    // Signature, header and the chunks' framing take 57 bytes, so 64 spare ones avoid a
    // reallocation.
    png.all.reserve(stream_bytes + 64);
    png.add({0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'});
    png.begin_chunk("IHDR", 13);
    png.add_word(width);
    png.add_word(height);
    png.add({8, 2, 0, 0, 0}); // eight bits each of red, green and blue
    png.end_chunk();

    png.begin_chunk("IDAT", stream_bytes);
    png.add({0x78, 0x01});
    std::uint64_t sum = 1, sum_of_sums = 0;
    const auto add_data = [&](std::uint8_t byte) {
        png.add({byte});
        sum += byte;
        sum_of_sums += sum;
    };
    for (std::uint32_t y = 0; y < height; ++y) {
        // The final-block flag, then the length and its complement, low byte first: a width of 2
        // gives 7, written 07 00 F8 FF. The length has 16 bits, so a row must stay below 65536
        // bytes. These bytes bypass add_data because Adler-32 covers only the unpacked data.
        png.add({y + 1 == height, row_bytes, row_bytes >> 8, ~row_bytes, ~row_bytes >> 8});
        add_data(0);
        for (std::uint32_t x = 0; x < width; ++x)
            for (const std::uint8_t component : pixel(x, y))
                add_data(component);
        sum %= adler_modulus;
        sum_of_sums %= adler_modulus;
    }
    png.add_word(static_cast<std::uint32_t>(sum_of_sums << 16 | sum));
    png.end_chunk();
    png.begin_chunk("IEND", 0);
    png.end_chunk();
    return std::move(png.all);
}

} // namespace chip
