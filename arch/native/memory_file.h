#pragma once
// The firmware's memory space as a file, for other processes to map. It changes with a fork.

#include <cstddef>

namespace arch::native {

struct MemoryFile {
    int file = -1;
    std::byte* host_window = nullptr; ///< where this process has it, for the host
};
MemoryFile memory_file();

} // namespace arch::native
