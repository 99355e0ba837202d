/*
 * Checks WriteBits and the packing helpers against bit strings, bytes and words worked out by
 * hand. The writer's tests go from single codes through headers, emulation prevention and trailing
 * bits to the failures after which nothing is copied out. One writer serves several units in a
 * row, so the later expectations depend on what startUnit and restWriteBits keep or clear.
 */
#include "encoder/bits/pack_bits.h"
#include "encoder/bits/write_bits.h"
#include "encoder/test/judge.h"

#include <array>
#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;

namespace {

// Takes the writer by mutable reference because bytes() first moves whole bytes into the buffer. A
// last partial byte isn't among them until align() fills it up.
std::string written(WriteBits& writer) {
    return judge::toBits({writer.bytes().begin(), writer.bytes().end()});
}

} // namespace

TEST(WriteBits, codesNumbersAsTheStandardsDo) {
    const auto ue = [](std::uint32_t value) {
        WriteBits writer;
        writer.write_ue(value);
        // Counted before align() so that substr can cut its zero padding off again: ue(3) is 5
        // bits, padded to 8.
        const std::size_t bits = writer.totalBits();
        writer.align();
        return written(writer).substr(0, bits);
    };
    const auto se = [](std::int32_t value) {
        WriteBits writer;
        writer.write_se(value);
        const std::size_t bits = writer.totalBits();
        writer.align();
        return written(writer).substr(0, bits);
    };
    EXPECT_EQ(ue(0), "1");
    EXPECT_EQ(ue(3), "00100");
    // The largest value with a code: value + 1 is 32 ones, and 31 zeros go before it, 63 bits in
    // all.
    EXPECT_EQ(ue(0xFFFFFFFE), std::string(31, '0') + std::string(32, '1'));
    EXPECT_EQ(se(0), "1");
    EXPECT_EQ(se(1), "010");
    EXPECT_EQ(se(-1), "011");
    // Positive v maps to 2v - 1 and negative v to -2v, so INT32_MAX becomes 0xFFFFFFFD, whose code
    // word is 0xFFFFFFFE.
    EXPECT_EQ(se(INT32_MAX), std::string(31, '0') + std::string(31, '1') + "0");
    EXPECT_EQ(se(-INT32_MAX), std::string(31, '0') + std::string(32, '1'));
}

TEST(WriteBits, preventsEmulationAcrossFields) {
    WriteBits writer(true);
    EXPECT_EQ(writer.nal_header(1, 7), 12u);
    // These three fields make the bytes 0, 0, 1, though none of them holds the pattern alone. The
    // check has to work on stored bytes, not on fields.
    writer.write_u(0, 20);
    writer.write_u(0, 3);
    writer.write_u(1, 1);
    writer.write_u(0x000003, 24);
    EXPECT_THAT(writer.bytes(), ElementsAre(0, 0, 0, 1, 0x27, 0, 0, 3, 1, 0, 0, 3, 3));
    // Header, two groups of 24 bits and two inserted bytes. The start code's 32 bits aren't
    // counted.
    EXPECT_EQ(writer.totalBits(), 8u + 24 + 24 + 2 * 8);
    EXPECT_EQ(writer.emulationBits(), 16);

    writer.startUnit();
    EXPECT_EQ(writer.hevc_nal_header(33, 0, 1), 20u);
    writer.write_u(5, 3);
    std::uint8_t unit[7];
    // The bits 101, the stop bit and four zeros make 0xB0.
    EXPECT_EQ(writer.RbspTrailingBits(unit), 7u);
    EXPECT_THAT(unit, ElementsAre(0, 0, 0, 1, 0x42, 1, 0xB0));

    writer.restWriteBits(false);
    // With prevention off, 0, 0, 1 stays as it is. The unit already ends on a byte boundary, so
    // the stop bit opens a byte of its own, 0x80.
    writer.write_u(1, 24);
    EXPECT_TRUE(writer.byte_aligned());
    EXPECT_EQ(writer.RbspTrailingBits(), 4u);
    EXPECT_THAT(writer.bytes(), ElementsAre(0, 0, 1, 0x80));
}

TEST(WriteBits, remembersThatSomethingWentWrongAndCopiesNothing) {
    // Larger than kCapacity, so the first refusal comes from the writer's own buffer and not from
    // lack of room here.
    std::array<std::uint8_t, 8192> destination{};
    WriteBits writer;
    for (std::uint32_t i = 0; i < 5000; ++i)
        writer.write_u(i, 8);
    EXPECT_EQ(writer.bytes().size(), WriteBits::kCapacity);
    // Once the buffer is full, each further byte replaces the last one, so the newest stands
    // there.
    EXPECT_EQ(writer.bytes().back(), 4999 & 0xFF);
    EXPECT_EQ(writer.RbspTrailingBits(destination), 0u);
    EXPECT_EQ(writer.status(), MIREL_STATUS_HEADER_BUFFER_TOO_SMALL);

    writer.restWriteBits(false);
    writer.write_u(0xABCD, 16);
    // Two bytes of payload and one of trailing bits don't fit into two.
    EXPECT_EQ(writer.RbspTrailingBits(std::span(destination).first(2)), 0u);
    EXPECT_EQ(writer.status(), MIREL_STATUS_HEADER_BUFFER_TOO_SMALL);

    // The unary plus turns each lambda into a plain function pointer, which gives the list a
    // single element type.
    for (const auto& write :
         {+[](WriteBits& w) { w.write_ue(0xFFFFFFFF); },
          +[](WriteBits& w) { w.write_se(INT32_MIN); }, +[](WriteBits& w) { w.write_u(0, 33); },
          +[](WriteBits& w) { w.within(4, 3); }}) {
        // Without this the status of the round before would remain, as only the first failure is
        // kept.
        writer.restWriteBits(false);
        write(writer);
        EXPECT_EQ(writer.RbspTrailingBits(destination), 0u);
        EXPECT_EQ(writer.status(), MIREL_STATUS_INVALID_PARAMETERS);
    }
    EXPECT_THAT(destination, testing::Each(0));
}

TEST(PackBits, fillsWordsFromTheirLeastSignificantBit) {
    std::uint32_t code = 0;
    EXPECT_EQ(numtoue(0, code), 1u);
    EXPECT_EQ(code, 1u);
    // 254 + 1 = 255 has 8 significant bits, so the code takes 2 * 8 - 1 = 15.
    EXPECT_EQ(numtoue(254, code), 15u);
    EXPECT_EQ(code, 255u);
    EXPECT_EQ(numtoue(0xFFFFFFFF, code), 0u);
    EXPECT_EQ(bitReverse(0x80C00001), 0x80000301u);

    struct Case {
        std::uint32_t position, n;
        std::array<std::uint32_t, 4> expected;
        std::uint32_t untouched; // the first word that must stay
    };
    // Into words of ones, from a source of zeros with a one at either end of each word.
    const std::uint32_t source[] = {0x80000001, 0x80000001};
    // In the third case source bits 0 to 27 fill word 0 above its four old ones, giving 0x1F, and
    // bits 28 to 31 open word 1 with 0x8.
    const Case cases[] = {
        {0, 32, {0x80000001, 0xFFFFFFFF}, 1},
        {4, 28, {0x0000001F, 0xFFFFFFFF}, 1},
        {4, 32, {0x0000001F, 0x00000008}, 2},
        {36, 64, {0xFFFFFFFF, 0x0000001F, 0x00000018, 0x00000008}, 4},
        {31, 1, {0xFFFFFFFF, 0xFFFFFFFF}, 1},
        {40, 0, {0xFFFFFFFF, 0xFFFFFFFF}, 0},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.position);
        std::array<std::uint32_t, 4> words;
        words.fill(0xFFFFFFFF);
        insertBitsLsb(words.data(), test.position, source, test.n);
        const std::uint32_t last = test.position + test.n;
        // Bits from the end of the insertion up to the first untouched word aren't compared, so
        // their value is left open.
        for (std::uint32_t bit = 0; bit < last; ++bit)
            ASSERT_EQ(words[bit / 32] >> bit % 32 & 1, test.expected[bit / 32] >> bit % 32 & 1)
                << "bit " << bit;
        for (std::uint32_t word = test.untouched; word < words.size(); ++word)
            EXPECT_EQ(words[word], 0xFFFFFFFF);
    }
}
