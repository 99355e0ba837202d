#pragma once

#include <cstddef>
#include <cstdint>

/// A quick check value over `*count` words that lie `step` words apart; no cyclic redundancy check,
/// despite its name. `*count` is cut to what `length` bytes hold.
inline std::uint16_t CRC16Light(const std::uint32_t* words, std::size_t length, std::size_t* count,
                                std::size_t step) {
    const std::size_t held = length / sizeof(*words);
    if (held == 0)
        *count = 0;
    else if (step != 0 && *count > held / step)
        *count = held / step;
    std::uint32_t sum = 0;
    for (std::size_t n = 0; n < *count; ++n)
        sum ^= words[n * step];
    return static_cast<std::uint16_t>(sum >> 16 ^ sum);
}
