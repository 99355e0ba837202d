/*
 * Checks how slice headers are brought into the bit order of the entropy coder, by comparing
 * strings of 0 and 1 with what the functions wrote. sliceWith() packs such a string into a slice
 * record, and coderBits() unpacks the output again, lowest bit of a byte first. The cases cover
 * both output forms, headers that outgrow the buffer and a picture that is cut into several
 * slices.
 */
#include "encoder/avc/firmware_slice_headers.h"
#include "encoder/test/judge.h"
#include "encoder/test/printed.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <gtest/gtest.h>
#include <string>

namespace {

/// The bits in the order in which the entropy coder reads them.
std::string coderBits(std::span<const std::uint8_t> bytes, std::size_t count) {
    std::string bits;
    for (std::size_t i = 0; i < count; ++i)
        bits += bytes[i / 8] >> i % 8 & 1 ? '1' : '0';
    return bits;
}

H264_SLICE_HEADER_PARAMS sliceWith(const std::string& header) {
    H264_SLICE_HEADER_PARAMS slice{};
    slice.nal_ref_idc = 1;
    slice.nal_unit_type = 5;
    slice.header_len = std::uint32_t(header.size());
    const judge::Bytes bytes = judge::toBytes(header);
    std::ranges::copy(bytes, slice.header_bytes);
    return slice;
}

constexpr char kNal[] = "00100101";

} // namespace

TEST(FirmwareSliceHeaders, reachTheCoderBitByBit) {
    const std::string header = "1100101011110000101";
    H264_SLICE_HEADER_PARAMS slice = sliceWith(header);
    slice.first_mb_in_slice = 3;
    std::array<std::uint8_t, 64> buffer;
    buffer.fill(0xFF);
    std::uint32_t length = 0;

    EXPECT_EQ(GetSliceHeaderForFW(slice, true, buffer, length), 19u);
    EXPECT_EQ(coderBits(buffer, 19), header);
    EXPECT_EQ(length, 0xA4u); // the unit's header byte 0x25, first bit last
    // 19 bits take three bytes, so the fourth must keep its filling.
    EXPECT_EQ(buffer[3], 0xFF);

    // Start code, mark, bytes and bits of the last byte, then the unit from its beginning.
    const std::string whole =
        judge::toBits({0, 0, 0, 1, 0x26, 0x2E, 0x03, 14, 112 % 8 + 0, 0}) + kNal + "00100" + header;
    // The ten bytes in front are 80 bits, kNal has 8, "00100" has 5 (the Exp-Golomb code of
    // first_mb_in_slice 3) and the header 19. That makes 112 bits, hence 14 bytes and 0 bits left
    // over.
    const std::uint32_t bits = GetSliceHeaderForFW(slice, false, buffer, length);
    EXPECT_EQ(bits, whole.size());
    EXPECT_EQ(coderBits(buffer, bits), whole);
}

TEST(FirmwareSliceHeaders, thatAreTooLongAreCutAndReported) {
    const H264_SLICE_HEADER_PARAMS slice = sliceWith(std::string(160, '1'));
    for (const bool useMcpuController : {true, false}) {
        const Printed printed;
        std::array<std::uint8_t, 24> buffer{};
        std::uint32_t length = 0;
        // The record holds 160 bits but the span 16 bytes, so 128 come back. The array is longer
        // than the span to show that nothing is written past its end.
        EXPECT_EQ(
            GetSliceHeaderForFW(slice, useMcpuController, std::span(buffer).first(16), length),
            128u);
        EXPECT_EQ(printed.count("MIREL ERROR: getPPSHeaderForFW count ("), 1);
        EXPECT_TRUE(
            std::all_of(buffer.begin() + 16, buffer.end(), [](std::uint8_t b) { return !b; }));
    }
}

TEST(FirmwareSliceHeaders, startWhereTheSliceMapChanges) {
    const std::string header = "10110";
    H264_SLICE_HEADER_PARAMS slice = sliceWith(header);
    const std::uint8_t map[] = {0, 0, 1, 1, 2};
    std::ranges::copy(map, slice.slice_map);
    WriteBits writer(true);
    std::array<CavlcSliceHeader, 16> headers;
    // The map's number changes at rows 2 and 4, and a row has 4 macroblocks. Exp-Golomb codes 8 as
    // 9 in binary, 1001, behind three zeros.
    ASSERT_EQ(prepSlicHeaderForCavlc(slice, 4, 5, writer, headers), 3u);
    // first_mb_in_slice 0, 8 and 16 of a picture that is four macroblocks wide
    const std::string expected[] = {kNal + ("1" + header), kNal + ("0001001" + header),
                                    kNal + ("000010001" + header)};
    for (std::size_t i = 0; i < 3; ++i)
        EXPECT_EQ(coderBits(headers[i].bytes, headers[i].bits), expected[i]);

    // Each row gets a number of its own, which makes far more slices than `headers` has room for,
    // so the count stops at its 16 entries.
    for (std::uint32_t row = 0; row < 256; ++row)
        slice.slice_map[row] = std::uint8_t(row);
    EXPECT_EQ(prepSlicHeaderForCavlc(slice, 4, 300, writer, headers), 16u);
}
