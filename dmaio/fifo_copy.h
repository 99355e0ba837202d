/*
 * Copies between memory and a FIFO window by single accesses of 8, 4, 2 or 1 bytes. Only the
 * memory address advances, while the window stays where it is.
 */
#pragma once

#include "arch/mmio.h"
#include "dmaio/hardware.h"

#include <cstring>

namespace dmaio {

/// Moves bytes between memory and a FIFO's data window, in as few accesses as their alignment in
/// memory allows.
template <Direction direction>
void fifo_copy(std::uintptr_t window, std::byte* memory, std::size_t size) {
    // The argument's type sets the width; its value is overwritten before use.
    const auto move = [&]<typename T>(T value, std::size_t offset = 0) {
        if constexpr (direction == Direction::to_device) {
            std::memcpy(&value, memory, sizeof value);
            arch::write<T>(window + offset, value);
        } else {
            value = arch::read<T>(window + offset);
            std::memcpy(memory, &value, sizeof value);
        }
        memory += sizeof value;
        size -= sizeof value;
    };
    constexpr std::uint8_t byte = 0;
    constexpr std::uint16_t half = 0;
    constexpr std::uint32_t word = 0;
    constexpr std::uint64_t double_word = 0;

    if (size >= sizeof word) {
        // An address ending in 1 gives 3: a half and a byte lead to the next word.
        const std::size_t to_word = -reinterpret_cast<std::uintptr_t>(memory) % sizeof word;
        if (to_word & 2) move(half);
        if (to_word & 1) move(byte);
    }
    while (size >= 16) {
        move(double_word, 0);
        move(double_word, 8);
    }
    if (size >= 8) {
        move(word, 0);
        move(word, 4);
    }
    // What is left is below 8, so 7 bytes go as 4, 2 and 1.
    if (size >= 4) move(word);
    if (size >= 2) move(half);
    if (size >= 1) move(byte);
}

} // namespace dmaio
