/*
 * Builds packets of a header and a payload of limited size, with a checksum that XORs the
 * payload's 32-bit words. bytes() takes its length from the header, so init() must have succeeded
 * before.
 */
#pragma once

#include "alwayson/OSPRY/core/request.h"
#include "alwayson/audio/dsp/lanes.h"
#include "alwayson/audio/wire.h"

namespace audio {

/// A remainder of less than 32 bits doesn't count.
inline std::uint32_t xor_of_words(OSPRYBytes data) {
    const std::byte* next = data.data();
    dsp::IntLanes lanes{};
    // For 100 bytes this is one block, and the 36 left are 9 words. The order of an XOR doesn't
    // matter, so the lanes give the same sum as word after word.
    for (std::size_t blocks = data.size() / 64; blocks > 0; --blocks, next += 64)
        lanes ^= (dsp::load<dsp::IntLanes>(next) ^ dsp::load<dsp::IntLanes>(next + 16)) ^
                 (dsp::load<dsp::IntLanes>(next + 32) ^ dsp::load<dsp::IntLanes>(next + 48));
    std::uint32_t sum = lanes[0] ^ lanes[1] ^ lanes[2] ^ lanes[3];
    for (std::size_t words = data.size() % 64 / 4; words > 0; --words, next += 4)
        sum ^= dsp::load<std::uint32_t>(next);
    return sum;
}

template <std::size_t capacity>
struct [[gnu::packed]] AudioPacket {
    /// The data are copied, unless they lie in the payload already. False when they don't fit.
    bool init(const AudioPacketHeader& head, OSPRYBytes data) {
        if (data.size() > capacity) return false;
        if (data.data() != payload) dsp::copy(payload, data.data(), data.size());
        header = head;
        // Replaces whatever checksum and length the caller's header had.
        header.checksum = xor_of_words(data);
        header.length = sizeof header + data.size();
        return true;
    }
    OSPRYBytes bytes() const { return OSPRY_bytes_of(*this).first(header.length); }

    AudioPacketHeader header;
    std::byte payload[capacity];
};

} // namespace audio
