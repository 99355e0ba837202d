/*
 * Computes SHA-256 over a message that arrives in pieces. Data is gathered into a 64-byte block
 * that is compressed into the state as soon as it fills, so between calls fewer than 64 bytes are
 * pending, and length_ modulo 64 tells how many. Finishing pads what is pending, compresses one or
 * two last blocks and wipes the object. FW_IMAGE chooses between two bodies of the compression,
 * which must turn the same block and state into the same result.
 */
#include "alwayson/kernel/sha256.h"

#include <algorithm>
#include <bit>
#include <cstring>

#ifdef FW_IMAGE
#include <arm_neon.h>
#endif

namespace {

/// The fractions of the cube roots of the first 64 primes.
constexpr std::uint32_t round_constants[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};

} // namespace

#ifdef FW_IMAGE

void Sha256::compress() {
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(block_.data());
    uint32x4_t words[4];
#pragma GCC unroll 4
    // SHA-256 reads its message as big-endian words, so the bytes are reversed within each 32
    // bits.
    for (unsigned i = 0; i < 4; ++i)
        words[i] = vreinterpretq_u32_u8(vrev32q_u8(vld1q_u8(bytes + 16 * i)));

    uint32x4_t abcd = vld1q_u32(&state_[0]), efgh = vld1q_u32(&state_[4]);
#pragma GCC unroll 16
    // Each turn does four of the 64 rounds. The four vectors form a ring: turn i uses words[i % 4]
    // and then overwrites it with the schedule words for turn i + 4.
    for (unsigned i = 0; i < 16; ++i) {
        const uint32x4_t input = vaddq_u32(words[i % 4], vld1q_u32(&round_constants[4 * i]));
        // The second instruction needs a to d as they were before the first one replaced them.
        const uint32x4_t before = abcd;
        abcd = vsha256hq_u32(abcd, efgh, input);
        efgh = vsha256h2q_u32(efgh, before, input);
        words[i % 4] = vsha256su1q_u32(vsha256su0q_u32(words[i % 4], words[(i + 1) % 4]),
                                       words[(i + 2) % 4], words[(i + 3) % 4]);
    }
    vst1q_u32(&state_[0], vaddq_u32(vld1q_u32(&state_[0]), abcd));
    vst1q_u32(&state_[4], vaddq_u32(vld1q_u32(&state_[4]), efgh));
}

#else

void Sha256::compress() {
    using std::rotr;
    std::uint32_t words[64];
    std::memcpy(words, block_.data(), block_size);
    for (unsigned i = 0; i < 16; ++i)
        words[i] = __builtin_bswap32(words[i]);
    for (unsigned i = 16; i < 64; ++i) {
        const std::uint32_t early = words[i - 15], late = words[i - 2];
        words[i] = words[i - 16] + (rotr(early, 7) ^ rotr(early, 18) ^ early >> 3) + words[i - 7] +
                   (rotr(late, 17) ^ rotr(late, 19) ^ late >> 10);
    }

    std::array<std::uint32_t, 8> work = state_;
    for (unsigned i = 0; i < 64; ++i) {
        // The names are bound to a copy of work, so assigning to work below can't disturb them.
        const auto [a, b, c, d, e, f, g, h] = work;
        const std::uint32_t first = h + (rotr(e, 6) ^ rotr(e, 11) ^ rotr(e, 25)) +
                                    ((e & f) ^ (~e & g)) + round_constants[i] + words[i];
        const std::uint32_t second =
            (rotr(a, 2) ^ rotr(a, 13) ^ rotr(a, 22)) + ((a & b) ^ (a & c) ^ (b & c));
        work = {first + second, a, b, c, d + first, e, f, g};
    }
    for (unsigned i = 0; i < 8; ++i)
        state_[i] += work[i];
    wipe(words);
}

#endif

void Sha256::update(std::span<const std::byte> data) {
    while (!data.empty()) {
        const std::size_t used = length_ % block_size;
        const std::size_t taken = std::min(data.size(), block_size - used);
        std::memcpy(&block_[used], data.data(), taken);
        data = data.subspan(taken);
        length_ += taken;
        // With an empty block, 100 bytes compress once and leave 36 pending.
        if (used + taken == block_size) compress();
    }
}

Sha256::Digest Sha256::finish() {
    constexpr std::size_t length_place = block_size - sizeof length_;
    const std::size_t used = length_ % block_size;
    std::memset(&block_[used], 0, block_size - used);
    block_[used] = std::byte{0x80};
    // The length takes bytes 56 to 63. With 55 pending bytes the 0x80 lands at 55 and all fits;
    // with 56 the length needs a block of its own, zero up to there.
    if (used >= length_place) {
        compress();
        block_ = {};
    }
    const std::uint64_t bits = __builtin_bswap64(length_ * 8);
    std::memcpy(&block_[length_place], &bits, sizeof bits);
    compress();

    for (std::uint32_t& word : state_)
        word = __builtin_bswap32(word);
    // The digest has to be copied out before the wipe, which clears the state too.
    const auto digest = std::bit_cast<Digest>(state_);
    wipe(*this);
    return digest;
}
