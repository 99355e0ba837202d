#pragma once
// What each firmware has in use, as it says itself.

#include "chip/demo/whole_chip.h"

#include <map>

namespace chip::demo {

/// Where an image has what it doesn't tell of, as its symbols say: ADDRESS:SIZE.
struct Place {
    explicit Place(const char* text);
    Place(std::uint64_t its_address, std::size_t its_size) : address(its_address), size(its_size) {}
    std::uint64_t address;
    std::size_t size;
};

struct Account {
    struct Stack {
        std::string name;
        std::size_t size, used; ///< the most so far
    };

    std::size_t heap = 0, heap_size = 0;        ///< bytes; the first is what it uses now
    std::size_t peak_heap = 0;                  ///< 0 where the firmware doesn't know
    std::map<std::string, std::size_t> objects; ///< free ones in each of its pools
    std::vector<Stack> stacks;
};

/// How much of a stack has been used, by what its lowest, untouched word holds.
std::size_t touched_stack(monitor::Core& core, const Place& stack);

/// In the order of the cores. The GPU's firmware reports nothing of its heap, so the place is
/// needed.
std::array<Account, 6> take_accounts(WholeChip& chip, const Place& gpu_heap);

} // namespace chip::demo
