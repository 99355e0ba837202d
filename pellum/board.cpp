#include "pellum/board.h"

// Memory at its own address, all of it below 4 GiB.
const pellum::Board pellum::board = {
    .address_of =
        [](const void* pointer) {
            return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(pointer));
        },
    .pointer_to =
        [](std::uint32_t address) {
            return reinterpret_cast<void*>(static_cast<std::uintptr_t>(address));
        },
};
