/*
 * Turns the header bits of an H.264 slice record into bytes that are read from their least
 * significant bit. Both public functions take the header's length from headerBits, which bounds it
 * by the record's storage, and the NAL unit's first byte from nalHeader. GetSliceHeaderForFW fills
 * one buffer, either by reversing whole bytes or by packing fields through BitBuffer behind a
 * preamble. prepSlicHeaderForCavlc goes through the caller's bit writer instead, restarts it for
 * each slice and reverses the finished bytes into that slice's entry.
 */
#include "encoder/avc/firmware_slice_headers.h"

#include "encoder/bits/pack_bits.h"
#include "encoder/print.h"

#include <algorithm>
#include <cstring>

namespace {

// The reversal works on 32 bits, so the byte comes out at the top and has to be shifted down: 0x01
// becomes 0x80000000 and then 0x80.
std::uint8_t reverseByte(std::uint8_t byte) { return std::uint8_t(bitReverse(byte) >> 24); }

// The masks keep each field to its own bits and the top bit at 0: type 5 with nal_ref_idc 3 gives
// 0x65.
std::uint8_t nalHeader(const H264_SLICE_HEADER_PARAMS& slice) {
    return std::uint8_t((slice.nal_unit_type & 0x1F) | (slice.nal_ref_idc & 3) << 5);
}

/// The record's header bits, and no more than its area holds.
std::uint32_t headerBits(const H264_SLICE_HEADER_PARAMS& slice) {
    return std::min<std::uint32_t>(slice.header_len, sizeof(slice.header_bytes) * 8);
}

/// Fills a buffer from the least significant bit of each byte. What doesn't fit is left out.
class BitBuffer {
  public:
    explicit BitBuffer(std::span<std::uint8_t> buffer) : buffer_(buffer) {}

    /// The n low bits of the value, most significant first.
    void put(std::uint32_t value, std::uint32_t n) {
        // n must be 1 to 32 here, since a shift by 32 is undefined. The first bit to send ends up
        // in bit 0: 110 with n = 3 becomes 011.
        const std::uint32_t reversed = bitReverse(value) >> (32 - n);
        // Cutting n keeps the low bits of the reversed value, which are the field's leading ones.
        // In a full buffer n becomes 0, and the return comes before the buffer is indexed behind
        // its end.
        n = std::uint32_t(std::min<std::size_t>(n, buffer_.size() * 8 - bits_));
        if (n == 0) return;
        // A field of 32 bits that starts at bit 7 of a byte ends 39 bits on, so one word is too
        // small. Near the buffer's end fewer bytes are copied in and out.
        std::uint32_t words[3] = {};
        const std::size_t first = bits_ / 8,
                          bytes = std::min(buffer_.size() - first, sizeof(words));
        std::memcpy(words, &buffer_[first], bytes);
        insertBitsLsb(words, bits_ % 8, &reversed, n);
        std::memcpy(&buffer_[first], words, bytes);
        bits_ += n;
    }
    std::uint32_t bits() const { return bits_; }

  private:
    std::span<std::uint8_t> buffer_;
    std::uint32_t bits_ = 0;
};

} // namespace

std::uint32_t GetSliceHeaderForFW(const H264_SLICE_HEADER_PARAMS& slice, bool useMcpuController,
                                  std::span<std::uint8_t> buffer, std::uint32_t& length) {
    encoderDebug("+ CAVCController::GetSliceHeaderForFW\n");
    const std::uint32_t bits = headerBits(slice);
    const std::uint32_t bytes = (bits + 7) / 8;
    const std::uint32_t capacity = std::uint32_t(buffer.size());
    std::uint32_t result = std::min(bits, capacity * 8);

    if (useMcpuController) {
        if (bytes >= capacity)
            encoderPrint("MIREL ERROR: getPPSHeaderForFW count (%d) > length (%d)", bytes,
                         capacity);
        // Whole bytes are copied, so bits behind the header's last one can come along. Only the
        // returned count tells where the header ends.
        std::transform(slice.header_bytes, slice.header_bytes + std::min(bytes, capacity),
                       buffer.begin(), reverseByte);
        // Set in this branch only; without the controller `length` keeps the caller's value.
        length = reverseByte(nalHeader(slice));
    } else {
        constexpr std::uint32_t kStartCode = 0x00000001;
        constexpr std::uint32_t kMark = 0x262E03;
        std::uint32_t firstMb = 0;
        const std::uint32_t firstMbBits = numtoue(slice.first_mb_in_slice, firstMb);
        // Start code, mark, three bytes for length and padding, NAL header, then the slice header.
        // With first_mb_in_slice 0, which takes one bit, and 30 header bits the total is 119, so
        // the two length bytes become 15 and 7.
        const std::uint32_t total = 32 + 24 + 24 + 8 + firstMbBits + bits;
        if (total > capacity * 8)
            encoderPrint("MIREL ERROR: getPPSHeaderForFW count (%d) > length (%d)", (total + 7) / 8,
                         capacity);

        std::ranges::fill(buffer, std::uint8_t(0));
        BitBuffer out(buffer);
        out.put(kStartCode, 32);
        out.put(kMark, 24);
        out.put((total + 7) / 8, 8); // whole and begun bytes, then the bits of the last one
        out.put(total % 8, 8);
        out.put(0, 8);
        out.put(nalHeader(slice), 8);
        // An Exp-Golomb code passes 32 bits from the value 65535 on. Its leading half is zeros, so
        // the part that firstMb can't hold is written as zeros first.
        if (firstMbBits > 32) out.put(0, firstMbBits - 32);
        out.put(firstMb, std::min(firstMbBits, 32u));
        for (std::uint32_t i = 0; i < bits; i += 8) {
            const std::uint32_t n = std::min(bits - i, 8u);
            // The last piece sits at the top of its byte and has to move down for put: 3 bits of
            // 0xA0 become 101.
            out.put(slice.header_bytes[i / 8] >> (8 - n), n);
        }
        // Counts what was stored, so a header that was cut returns the buffer's size in bits.
        result = out.bits();
    }
    encoderDebug("- CAVCController::GetSliceHeaderForFW\n");
    return result;
}

std::uint32_t prepSlicHeaderForCavlc(const H264_SLICE_HEADER_PARAMS& slice,
                                     std::uint32_t widthInMbs, std::uint32_t heightInMbs,
                                     WriteBits& writer, std::span<CavlcSliceHeader, 16> headers) {
    const std::uint32_t rows = std::min<std::uint32_t>(heightInMbs, sizeof(slice.slice_map));
    std::uint32_t count = 0;
    for (std::uint32_t row = 0; row < rows; ++row) {
        // A slice starts where the map's value changes, and row 0 starts one in any case: 0, 0, 1,
        // 1, 2 gives headers for rows 0, 2 and 4.
        if (row > 0 && slice.slice_map[row] == slice.slice_map[row - 1]) continue;
        if (count == headers.size()) {
            encoderPrint("MIREL ERROR: prepSlicHeaderForCavlc more than %d slices\n", count);
            break;
        }
        writer.restWriteBits(false); // the coder adds the emulation prevention
        writer.write_u(nalHeader(slice), 8);
        // The first macroblock comes from the row, not from the record, as one record serves all
        // these slices: row 2 at a width of 120 gives 240.
        writer.write_ue(widthInMbs * row);
        for (std::uint32_t i = 0, bits = headerBits(slice); i < bits; i += 8) {
            const std::uint32_t n = std::min(bits - i, 8u);
            writer.write_u(slice.header_bytes[i / 8] >> (8 - n), n);
        }
        CavlcSliceHeader& header = headers[count++];
        // The macroblocks follow right behind the last bit, not behind the filled byte.
        header.bits = std::uint32_t(writer.totalBits());
        writer.align();
        std::span<const std::uint8_t> bytes = writer.bytes();
        if (bytes.size() > sizeof(header.bytes)) {
            encoderPrint("MIREL ERROR: prepSlicHeaderForCavlc count (%d) > length (%d)\n",
                         std::uint32_t(bytes.size()), std::uint32_t(sizeof(header.bytes)));
            // Bytes and bit count are cut together, so that the count never points behind the
            // stored 64 bytes.
            bytes = bytes.first(sizeof(header.bytes));
            header.bits = sizeof(header.bytes) * 8;
        }
        std::ranges::transform(bytes, header.bytes, reverseByte);
    }
    return count;
}
