#pragma once
// What the framework needs to know of the board. A platform links its own record, which then takes
// the place of the plain one in board.cpp.

#include <cstddef>
#include <cstdint>

namespace pellum {

struct Board {
    /// Many fields that others read hold addresses in 32 bits. These two turn any pointer to the
    /// firmware's memory (heap blocks and constants too) into such an address and back.
    std::uint32_t (*address_of)(const void* pointer);
    void* (*pointer_to)(std::uint32_t address);
};

extern const Board board;

} // namespace pellum
