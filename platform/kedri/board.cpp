/*
 * Describes the board to the framework as one constant: its channels, its shared window and the
 * conversions between pointers and the 32-bit addresses that channels carry. Being constinit, it
 * is ready before any constructor runs.
 */
#include "pellum/board.h"

#include "platform/kedri/registers.h"
#include "platform/korvo/port.h"

namespace {

constexpr pellum::ChannelRow channels[] = {
    {"TERMINAL", CHANNEL_TERMINAL, 0, 512},     {"IO", CHANNEL_HOST_TO_TARGET, 1, 8},
    {"DEBUG", CHANNEL_HOST_TO_TARGET, 2, 8},    {"BUF_H2T", CHANNEL_HOST_TO_TARGET, 3, 64},
    {"BUF_T2H", CHANNEL_TARGET_TO_HOST, 4, 64}, {"SHAREDMALLOC", CHANNEL_TARGET_TO_HOST, 5, 8},
    {"IO_T2H", CHANNEL_TARGET_TO_HOST, 6, 8},
};

constexpr korvo::Range window = korvo::usable({kedri::shared_base, kedri::shared_size});

} // namespace

// An address of 32 bits leads to the uncached view of shared memory.
constinit const pellum::Board pellum::board = {
    .address_of =
        [](const void* pointer) {
            // The cast drops the upper half, so the cached view's 0x101000000 and the uncached
            // view's 0x1000000 give the same address. The way back through pointer_to therefore
            // yields the uncached one.
            return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(pointer));
        },
    .pointer_to =
        [](std::uint32_t address) { return reinterpret_cast<void*>(std::uintptr_t{address}); },
    .shared_base = window.base,
    .shared_size = window.size,
    .cached_alias = [](std::uint64_t address) { return address | korvo::alias_bit; },
    .keeps = [](std::uint64_t address,
                std::uint64_t length) { return korvo::extra_heap.overlaps(address, length); },
    .channels = channels,
    .first_doorbell = kedri::source::first_doorbell,
};
