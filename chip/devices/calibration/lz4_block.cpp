/*
 * Packs bytes into one LZ4 block in a single pass. A table holds the last position of each hash of
 * four bytes; a confirmed match is lengthened, then written with the literals waiting since
 * `done`. What remains at the end goes out as literals, so empty input gives a single zero byte.
 */
#include "chip/devices/calibration/lz4_block.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <utility>

namespace chip::calibration {

namespace {

constexpr std::size_t shortest_match = 4, farthest_match = 65535;
// The format wants the last bytes as they are, and the last match to begin before them.
constexpr std::size_t last_literals = 5, last_match = 12;
constexpr unsigned hash_bits = 14;

/// A length beyond what the token holds.
void put_rest(std::vector<std::byte>& block, std::size_t length) {
    constexpr std::size_t in_token = 15, in_byte = 255;
    // 14 adds nothing, 15 adds a 0, and 300 adds 255 and 30; the closing byte is below 255 and
    // ends the length.
    if (length < in_token) return;
    for (length -= in_token; length >= in_byte; length -= in_byte)
        block.push_back(std::byte{in_byte});
    block.push_back(static_cast<std::byte>(length));
}

void put_literals(std::vector<std::byte>& block, std::span<const std::byte> literals,
                  std::size_t match) {
    block.push_back(static_cast<std::byte>(std::min<std::size_t>(literals.size(), 15) << 4 |
                                           std::min<std::size_t>(match, 15)));
    put_rest(block, literals.size());
    block.insert(block.end(), literals.begin(), literals.end());
}

} // namespace

std::vector<std::byte> lz4_block(std::span<const std::byte> data) {
    std::vector<std::byte> block;
    // The size stands for "not seen", since it fails the test against `at`.
    std::vector<std::size_t> seen(1 << hash_bits, data.size()); ///< where such bytes were last
    std::size_t done = 0;
    for (std::size_t at = 0; at + last_match < data.size();) {
        std::uint32_t next;
        std::memcpy(&next, &data[at], sizeof(next));
        std::size_t& place = seen[next * 0x9E3779B1 >> (32 - hash_bits)];
        const std::size_t before = std::exchange(place, at);
        // Different bytes can share a hash, so the bytes themselves are compared.
        if (before >= at || at - before > farthest_match ||
            std::memcmp(&data[before], &next, shortest_match) != 0) {
            ++at;
            continue;
        }
        std::size_t length = shortest_match;
        // The match may run into itself: twenty equal bytes give one literal, then 14 bytes at
        // offset 1, then five literals.
        while (at + length < data.size() - last_literals &&
               data[before + length] == data[at + length])
            ++length;
        put_literals(block, data.subspan(done, at - done), length - shortest_match);
        const std::size_t offset = at - before;
        block.push_back(static_cast<std::byte>(offset));
        block.push_back(static_cast<std::byte>(offset >> 8));
        put_rest(block, length - shortest_match);
        done = at += length;
    }
    put_literals(block, data.subspan(done), 0);
    return block;
}

} // namespace chip::calibration
