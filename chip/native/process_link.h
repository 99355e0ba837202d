#pragma once
// What a host and the process of its coprocessor say to each other. They take turns, so that every
// run is the same.

#include "chip/device.h"

#include <cstddef>

namespace chip::process_link {

// Open in the coprocessor's process from its start.
inline constexpr int socket_file = 100;
inline constexpr int memory_file = 101;
/// All that the host will ever lend: no part of it is used twice.
inline constexpr std::size_t memory_size = std::size_t{4} << 30;

enum class Kind : std::uint32_t {
    // From the host.
    attach,    ///< address, size
    share,     ///< place in the memory file, size; answers the address
    take_back, ///< address
    copy,      ///< address, size, place in the memory file; answers whether there is such memory
    start,     ///< argument
    run,       ///< time until which it may, unless it asks for something
    // From the coprocessor while it runs.
    read,  ///< address, size
    write, ///< address, size, value
    timer, ///< number, level
    // From either.
    answer,
};

struct Word {
    Kind kind;
    std::uint64_t address = 0;
    std::uint64_t size = 0;
    Word128 value = {};
    // With everything that the host says, and the coprocessor.
    bool irq = false, fiq = false;
    bool stopped = false;
    std::uint64_t now = 0;
};

/// Both are false when the other has gone.
bool say(int socket, const Word& word);
bool hear(int socket, Word& word);

/// The whole memory file.
std::byte* map_memory(int file);

} // namespace chip::process_link
