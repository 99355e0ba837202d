#include "pellum/memory/stored_data.h"

#include <array>
#include <bit>
#include <limits>

namespace {

constexpr auto crc_table = [] {
    std::array<std::uint32_t, 256> table{};
    for (std::uint32_t i = 0; i < table.size(); ++i) {
        std::uint32_t crc = i << 24;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc << 1 ^ (crc >> 31 != 0 ? 0x04c11db7 : 0);
        table[i] = crc;
    }
    return table;
}();

// Every bit has a position from 1 on. The powers of two are the check bits', the others the data
// bits', in order. The check bits are what the positions of all ones in the data add up to, without
// carry.
template <typename Word>
struct Code {
    static constexpr int checks = std::numeric_limits<Word>::digits - 1;
    static constexpr Word parity_bit = Word{1} << checks;

    static std::int32_t check(const std::uint8_t* data, std::size_t length, Word stored) {
        const std::uint32_t check_bits = stored & (parity_bit - 1u);
        std::uint32_t syndrome = check_bits;
        bool odd = (stored & parity_bit) != 0;
        std::uint32_t position = 1;
        for (std::size_t bit = 0; bit < length * 8; ++bit, ++position) {
            for (; std::has_single_bit(position); ++position)
                odd ^= (check_bits & position) != 0;
            if ((data[bit / 8] >> bit % 8 & 1) == 0) continue;
            syndrome ^= position;
            odd = !odd;
        }
        if (syndrome == 0) return 0;
        return odd ? static_cast<std::int32_t>(syndrome) : -1;
    }

    static int fix(std::uint8_t* data, std::size_t length, Word* check, std::int32_t at) {
        if (at <= 0) return 0;
        const auto position = static_cast<std::uint32_t>(at);
        // Data bits before it: all positions but the powers of two.
        const std::size_t bit = position - static_cast<std::uint32_t>(std::bit_width(position)) -
                                (std::has_single_bit(position) ? 0 : 1);
        if (bit >= length * 8) return 0;
        if (!std::has_single_bit(position)) {
            data[bit / 8] ^= static_cast<std::uint8_t>(1u << bit % 8);
            return 1;
        }
        if (position >= parity_bit) return 0; // the word has no such check bit
        *check ^= static_cast<Word>(position);
        return 1;
    }
};

} // namespace

std::uint32_t CRC32(const std::uint8_t* data, std::size_t length) {
    std::uint32_t crc = 0xffffffff;
    for (std::size_t i = 0; i < length; ++i)
        crc = crc_table[(crc >> 24) ^ data[i]] ^ crc << 8;
    return ~crc;
}

std::int32_t eccCheck8(const std::uint8_t* data, std::size_t length, std::uint8_t check) {
    return Code<std::uint8_t>::check(data, length, check);
}
std::int32_t eccCheck16(const std::uint8_t* data, std::size_t length, std::uint16_t check) {
    return Code<std::uint16_t>::check(data, length, check);
}
int eccFix8(std::uint8_t* data, std::size_t length, std::uint8_t* check, std::int32_t position) {
    return Code<std::uint8_t>::fix(data, length, check, position);
}
int eccFix16(std::uint8_t* data, std::size_t length, std::uint16_t* check, std::int32_t position) {
    return Code<std::uint16_t>::fix(data, length, check, position);
}

std::int32_t stringDecodeBase34(const std::uint8_t* bytes, std::size_t count, char* text,
                                std::size_t capacity) {
    unsigned __int128 number = 0;
    if (count > sizeof(number)) return -2;
    while (count > 0)
        number = number << 8 | bytes[--count];
    std::int32_t written = 0;
    constexpr unsigned base = sizeof(base34_digits) - 1;
    for (std::size_t i = 0; i < capacity && number != 0; ++i, number /= base, ++written)
        text[i] = base34_digits[static_cast<unsigned>(number % base)];
    return written;
}
