/*
 * Collects the slice headers of a run as bits and builds the header of a slice from them. Both
 * constructors pass whole headers to take_whole(), which splits them into the NAL header byte and
 * the bits behind the macroblock address, and files them under that address. at() puts an address
 * back between the two parts, and falls back on the common bits for an address without a header of
 * its own.
 */
#include "chip/devices/encoder/slice_headers.h"

#include "arch/round_up.h"

#include <algorithm>

namespace chip::video {
namespace {

constexpr std::size_t most_header_bits = 512;

std::vector<bool> bits_at(Fabric& fabric, std::uint32_t address, std::uint32_t count) {
    std::vector<bool> bits;
    // The lowest bit of a byte comes first, so that number_at() reads a byte of 0xA6 as 0x65.
    for (std::uint32_t i = 0; i < std::min<std::size_t>(count, most_header_bits); ++i)
        bits.push_back(fabric.byte(address + i / 8) >> i % 8 & 1);
    return bits;
}

// Most significant bit first. The bits must be there.
std::uint32_t number_at(const std::vector<bool>& bits, std::size_t first, std::size_t count) {
    std::uint32_t number = 0;
    for (std::size_t i = first; i < first + count; ++i)
        number = number << 1 | bits[i];
    return number;
}

} // namespace

SliceHeaders::SliceHeaders(Fabric& fabric, Fault& fault) {
    using namespace reg::avc;
    const std::uint32_t length = fabric[headerBits], count = fabric[preparedHeaderCount];
    fault.require(length > 0 && length <= most_header_bits, headerBits);
    common_ = {bits_at(fabric, nalHeader, 8), bits_at(fabric, headerBytes.first, length)};
    // A prepared header is a word with its length in bits, then the bits.
    for (std::uint32_t i = 0; i < std::min(count, preparedHeaders.count); ++i)
        take_whole(bits_at(fabric, preparedHeaders[i] + 4, fabric[preparedHeaders[i]]),
                   preparedHeaders[i], fault);
}

SliceHeaders::SliceHeaders(std::span<const std::uint32_t> fifo, Fault& fault) {
    // A start code and a mark; the bytes that are begun; the bits of the last one; a spare byte.
    constexpr std::size_t preamble = 80;
    constexpr std::uint32_t mark = 0x262E03;
    Bits bits;
    for (std::size_t i = 0; i < 32 * fifo.size(); ++i)
        bits.push_back(fifo[i / 32] >> i % 32 & 1);

    for (std::size_t at = 0; at + preamble <= bits.size() && !fault;) {
        const std::size_t bytes = number_at(bits, at + 56, 8);
        // The negated count modulo 8 is what the last byte leaves unused: 14 bytes with 3 bits in
        // the last give 112 - 5 = 107. Counts of 0 and 8 both mean a full byte. The length
        // includes the preamble.
        const std::size_t length = 8 * bytes - -number_at(bits, at + 64, 8) % 8;
        fault.require(number_at(bits, at, 32) == 1 && number_at(bits, at + 32, 24) == mark &&
                          8 * bytes > preamble && length <= most_header_bits &&
                          at + length <= bits.size(),
                      reg::avc::headerFifo);
        if (fault) return;
        take_whole({bits.begin() + at + preamble, bits.begin() + at + length}, reg::avc::headerFifo,
                   fault);
        // The next header begins on a whole word.
        at += arch::round_up(length, 32);
    }
    fault.require(!whole_.empty(), reg::avc::headerFifo);
    // The header with the lowest address also serves the slices that have none.
    if (!fault) common_ = whole_.begin()->second;
}

void SliceHeaders::take_whole(const Bits& bits, std::uint32_t cause, Fault& fault) {
    std::size_t zeros = 0;
    while (8 + zeros < bits.size() && !bits[8 + zeros])
        ++zeros;
    const std::size_t rest = 8 + 2 * zeros + 1;
    fault.require(zeros < 24 && rest < bits.size(), cause);
    if (fault) return;
    // The address is in Exp-Golomb code: 00101 has two leading zeros, is read as 5 and means
    // macroblock 4. A later header for the same address replaces the earlier one.
    whole_[number_at(bits, 8 + zeros, zeros + 1) - 1] = {{bits.begin(), bits.begin() + 8},
                                                         {bits.begin() + rest, bits.end()}};
}

H264SliceHeader SliceHeaders::at(std::uint32_t first_mb) const {
    const auto found = whole_.find(first_mb);
    const Parts& parts = found == whole_.end() ? common_ : found->second;
    H264SliceHeader header;
    for (const bool bit : parts.nal_header)
        header.append(bit, 1);
    const unsigned length = std::bit_width(first_mb + 1);
    header.append(0, length - 1);
    header.append(first_mb + 1, length);
    for (const bool bit : parts.rest)
        header.append(bit, 1);
    return header;
}

} // namespace chip::video
