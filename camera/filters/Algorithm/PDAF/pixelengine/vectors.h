/*
 * Wraps the few operations on eight lanes that need more than the compiler's vector types: loading
 * and storing interleaved records, a high product, and sums. AArch64 gets NEON intrinsics, other
 * processors loops over the lanes, behind the same signatures. Records come in through
 * load_records(), are worked on as Shorts or Words, and leave through store(), add() or
 * store_in_turn(), or are condensed by total() and Moments.
 */
#pragma once
// Eight 16-bit lanes. On AArch64 one instruction loads interleaved records apart.

#include <cstdint>
#include <cstring>
#ifdef __aarch64__
#include <arm_neon.h>
#endif

namespace PDAF::PixelEngine {

using Shorts = std::int16_t __attribute__((vector_size(16)));
using Words = std::uint16_t __attribute__((vector_size(16)));

/// Word k of eight records goes to `words[k]`.
template <int count>
void load_records(const std::uint8_t* from, Words (&words)[count]) {
#ifdef __aarch64__
    // Reads 16 * count bytes, so 48 for records of three words; all of them must be there.
    const auto* const at = reinterpret_cast<const std::uint16_t*>(from);
    if constexpr (count == 2) {
        const uint16x8x2_t it = vld2q_u16(at);
        words[0] = it.val[0], words[1] = it.val[1];
    } else if constexpr (count == 3) {
        const uint16x8x3_t it = vld3q_u16(at);
        words[0] = it.val[0], words[1] = it.val[1], words[2] = it.val[2];
    } else {
        const uint16x8x4_t it = vld4q_u16(at);
        for (int k = 0; k < 4; ++k)
            words[k] = it.val[k];
    }
#else
    std::uint16_t records[8][count];
    std::memcpy(records, from, sizeof(records));
    for (int i = 0; i < 8; ++i)
        for (int k = 0; k < count; ++k)
            words[k][i] = records[i][k];
#endif
}

/// The product without its last 15 bits. Saturates, where both are -32768.
inline Shorts multiply_high(Shorts a, Shorts b) {
#ifdef __aarch64__
    // Rounds down and not towards zero: 16384 times 8192 gives 4096, but -1 times 1 gives -1.
    return vqdmulhq_s16(a, b);
#else
    Shorts product;
    for (int i = 0; i < 8; ++i)
        product[i] = static_cast<std::int16_t>(a[i] * b[i] >> 15);
    return product;
#endif
}

// The comparison yields a mask, so each lane chooses for itself.
inline Shorts magnitude(Shorts value) { return value < 0 ? -value : value; }

inline void store(std::uint16_t* to, Words value) { std::memcpy(to, &value, sizeof(value)); }

// memcpy lets the pointer lie at any 16-bit word; dereferencing it as Words would demand 16-byte
// alignment.
inline Words load(const std::uint16_t* from) {
    Words value;
    std::memcpy(&value, from, sizeof(value));
    return value;
}

// Lanes wrap at 65536, so the caller has to bound how much it piles up.
inline void add(std::uint16_t* to, Words value) {
    value += load(to);
    std::memcpy(to, &value, sizeof(value));
}

/// The sum of many values, and that of their squares.
class Moments {
  public:
    std::uint64_t sum() const { return sum_[0] + sum_[1]; }
    std::uint64_t squares() const { return squares_[0] + squares_[1]; }
    // NEON puts lanes 0 to 3 into one half and 4 to 7 into the other, the loop even and odd ones.
    // The halves therefore differ between processors, and only their sum has a meaning.
    void add(Words values) {
#ifdef __aarch64__
        sum_ = vpadalq_u32(sum_, vpaddlq_u16(values));
        squares_ = vpadalq_u32(squares_, vmull_u16(vget_low_u16(values), vget_low_u16(values)));
        squares_ = vpadalq_u32(squares_, vmull_high_u16(values, values));
#else
        for (int i = 0; i < 8; ++i) {
            const std::uint64_t value = values[i];
            sum_[i % 2] += value;
            squares_[i % 2] += value * value;
        }
#endif
    }

  private:
    using Longs = std::uint64_t __attribute__((vector_size(16)));
    Longs sum_ = {}, squares_ = {};
};

/// Lane i of all four, then lane i + 1 of all.
inline void store_in_turn(std::uint16_t* to, const Words (&values)[4]) {
#ifdef __aarch64__
    vst4q_u16(to, {values[0], values[1], values[2], values[3]});
#else
    for (int i = 0; i < 8; ++i)
        for (const Words& value : values)
            *to++ = value[i];
#endif
}

/// Adds up all lanes.
inline std::uint16_t total(Words value) {
#ifdef __aarch64__
    // The sum wraps at 16 bits here as in the loop: eight lanes of 10000 give 80000 - 65536 =
    // 14464.
    return vaddvq_u16(value);
#else
    std::uint16_t sum = 0;
    for (int i = 0; i < 8; ++i)
        sum += value[i];
    return sum;
#endif
}

} // namespace PDAF::PixelEngine
