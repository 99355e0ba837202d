/*
 * Fills in the constant table through which portable code reaches this platform's memory, channels
 * and doorbells. Its functions read the extra heap at the time of the call, so their answers
 * change once the host has granted that memory. constinit puts the table in place before any
 * constructor runs.
 */
#include "pellum/board.h"

#include "platform/lindu/memory.h"
#include "platform/lindu/registers.h"

namespace {

constexpr pellum::ChannelRow channels[] = {
    {"TERMINAL", CHANNEL_TERMINAL, 0, 768},     {"IO", CHANNEL_HOST_TO_TARGET, 1, 8},
    {"DEBUG", CHANNEL_HOST_TO_TARGET, 1, 8},    {"BUF_H2T", CHANNEL_HOST_TO_TARGET, 2, 64},
    {"BUF_T2H", CHANNEL_TARGET_TO_HOST, 3, 64}, {"SHAREDMALLOC", CHANNEL_TARGET_TO_HOST, 3, 8},
    {"IO_T2H", CHANNEL_TARGET_TO_HOST, 3, 8},
};

} // namespace

// Memory has two views, but only one at addresses of 32 bits: the one in which its owner uses it.
constinit const pellum::Board pellum::board = {
    .address_of =
        [](const void* pointer) {
            return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(pointer));
        },
    .pointer_to =
        [](std::uint32_t address) {
            // With an extra heap of 0x3b00000 bytes at 0x10000000, address 0x10001000 gets the
            // alias bit, while 0x01000000 stays as it is.
            return reinterpret_cast<void*>(lindu::extra_heap.contains(address)
                                               ? BSP_SHARED_CACHED_VIRTUAL_VP(address)
                                               : std::uint64_t{address});
        },
    .shared_base = lindu::shared_base,
    .shared_size = lindu::shared_size,
    .cached_alias = BSP_SHARED_CACHED_VIRTUAL_VP,
    .keeps = [](std::uint64_t address,
                std::uint64_t length) { return lindu::extra_heap.overlaps(address, length); },
    .channels = channels,
    .first_doorbell = lindu::source::doorbells,
};
