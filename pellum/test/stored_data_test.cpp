/*
 * Checks a checksum, an error-correcting code and a decoder for serial numbers against known
 * results. For the code, protect computes the check word on its own; the typed test then flips
 * bits and hands the position that the check function reports to the fix function. One wrong bit,
 * in data or check word, gives its position and is repaired; two give -1 and are only reported.
 * Code picks the 8-bit or 16-bit functions, so one test body serves both.
 */
#include "pellum/memory/stored_data.h"

#include <algorithm>
#include <array>
#include <bit>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

std::uint32_t crc(std::string_view text) {
    return CRC32(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
}

TEST(StoredData, ChecksumOfKnownTexts) {
    // The CRC-32 that takes the highest bit first, as in bzip2; the reflected kind gives
    // 0xcbf43926 for these digits.
    EXPECT_EQ(crc("123456789"), 0xfc891918u);
    EXPECT_EQ(crc("abc"), 0x648cbb73u);
    EXPECT_EQ(crc(""), 0u);
}

TEST(StoredData, OneByteByHand) {
    for (int bit = 0; bit < 8; ++bit) {
        // Places count from 1 and the powers of two hold check bits, so data bit 0 is at 3 and bit
        // 1 at 5. For 0x01, place 3 sets checks 1 and 2, and three ones in all set the parity bit:
        // 0x83.
        constexpr std::array positions{3, 5, 6, 7, 9, 10, 11, 12};
        const std::uint8_t data = 0x01 ^ 1 << bit;
        EXPECT_EQ(eccCheck8(&data, 1, 0x83), positions[static_cast<std::size_t>(bit)]);
        const std::uint8_t twice = data ^ 1 << (bit + 1) % 8;
        EXPECT_EQ(eccCheck8(&twice, 1, 0x83), -1);
    }
}

template <typename Word>
struct Code;
template <>
struct Code<std::uint8_t> {
    static constexpr auto check = eccCheck8;
    static constexpr auto fix = eccFix8;
    // With 120 data bits and seven check bits, places 1 to 127 are full, all that seven checks can
    // number.
    static constexpr std::size_t longest = 15;
};
template <>
struct Code<std::uint16_t> {
    static constexpr auto check = eccCheck16;
    static constexpr auto fix = eccFix16;
    static constexpr std::size_t longest = 100;
};

/// The check word as the textbook makes it: every bit at its place, then a parity over all places
/// whose number has bit j, and one over everything.
template <typename Word>
Word protect(const std::vector<std::uint8_t>& data) {
    // Place 0 is a filler that stays false, so that indices equal places.
    std::vector<bool> places(1);
    for (std::size_t bit = 0; bit < data.size() * 8; ++bit) {
        while (std::has_single_bit(places.size()))
            places.push_back(false);
        places.push_back((data[bit / 8] >> bit % 8 & 1) != 0);
    }
    std::uint32_t word = 0;
    for (std::size_t check = 1; check < places.size(); check *= 2) {
        for (std::size_t i = 1; i < places.size(); ++i)
            if ((i & check) != 0 && places[i]) word ^= static_cast<std::uint32_t>(check);
        // A power of two has only its own bit, so filling this place doesn't disturb the other
        // checks, but it counts in the overall parity.
        places[check] = (word & check) != 0;
    }
    const bool odd = std::count(places.begin(), places.end(), true) % 2 != 0;
    return static_cast<Word>(word | (odd ? 1u << (sizeof(Word) * 8 - 1) : 0));
}

template <typename Word>
class Ecc : public testing::Test {};
using Words = testing::Types<std::uint8_t, std::uint16_t>;
TYPED_TEST_SUITE(Ecc, Words);

TYPED_TEST(Ecc, RepairsAnyBitAndReportsTwo) {
    using It = Code<TypeParam>;
    std::vector<std::uint8_t> data(It::longest);
    for (std::size_t i = 0; i < data.size(); ++i)
        data[i] = static_cast<std::uint8_t>(i * 73 + 5);
    const auto original = data;
    const auto word = protect<TypeParam>(data);
    const auto flip = [&](std::size_t bit) {
        data[bit / 8] ^= static_cast<std::uint8_t>(1 << bit % 8);
    };

    for (std::size_t bit = 0; bit < data.size() * 8; ++bit) {
        flip(bit);
        TypeParam check = word;
        const std::int32_t position = It::check(data.data(), data.size(), check);
        EXPECT_EQ(It::fix(data.data(), data.size(), &check, position), 1);
        EXPECT_EQ(data, original);
        EXPECT_EQ(check, word);

        // The data is whole again here, so these two flips leave exactly two wrong bits.
        flip(bit);
        flip((bit + 29) % (data.size() * 8));
        EXPECT_EQ(It::check(data.data(), data.size(), word), -1);
        EXPECT_EQ(It::fix(data.data(), data.size(), &check, -1), 0);
        data = original;
    }
    // The check bits that this much data uses.
    for (std::size_t place = 0; place < 7; ++place) {
        auto check = static_cast<TypeParam>(word ^ 1 << place);
        const std::int32_t position = It::check(data.data(), data.size(), check);
        EXPECT_EQ(position, 1 << place);
        EXPECT_EQ(It::fix(data.data(), data.size(), &check, position), 1);
        EXPECT_EQ(check, word);
    }
    TypeParam check = word;
    // For 15 bytes this is 152, past the last place, 127; for 100 bytes 832, past 810.
    const auto beyond = static_cast<std::int32_t>(data.size() * 8 + 32);
    EXPECT_EQ(It::fix(data.data(), data.size(), &check, beyond), 0);
    EXPECT_EQ(It::fix(data.data(), data.size(), &check, 0), 0);
    EXPECT_EQ(data, original);
}

TEST(StoredData, SerialNumbersInBase34) {
    const auto text = [](std::vector<std::uint8_t> bytes, std::size_t capacity) {
        std::string digits(capacity, '\0');
        const std::int32_t count =
            stringDecodeBase34(bytes.data(), bytes.size(), digits.data(), capacity);
        return count < 0 ? std::to_string(count) : digits.substr(0, std::size_t(count));
    };
    EXPECT_EQ(text({35}, 4), "11");
    EXPECT_EQ(text({35}, 1), "1");
    // The lowest byte and the lowest digit come first: 256 = 7 * 34 + 18, and 18 is J because the
    // digits skip I.
    EXPECT_EQ(text({0, 1}, 4), "J7");
    EXPECT_EQ(text({33}, 4), "Z");
    EXPECT_EQ(text({0, 0}, 4), "");
    EXPECT_EQ(text({}, 4), "");
    // More than 16 bytes are refused; the full 16 below still go.
    EXPECT_EQ(text(std::vector<std::uint8_t>(17), 4), "-2");
    EXPECT_EQ(text(std::vector<std::uint8_t>(16, 0xff), 40), "H9HTS6RYS7PVCBLC0EHRP6JRR1");
}

} // namespace
