#pragma once
// The registers of the mailbox between a core and its host: entries of 128 bits, the rest of 32.
// The host fills the inbox, the firmware the outbox.

#include <cstdint>

namespace mailbox_registers {

// Sources of interrupts, masked and unmasked by writing ones. Both read as what is masked.
inline constexpr std::uint32_t mask_set = 0x100, mask_clear = 0x104;
inline constexpr std::uint32_t inbox_space = 1 << 0, inbox_data = 1 << 4;
inline constexpr std::uint32_t outbox_space = 1 << 8, outbox_data = 1 << 12;

inline constexpr std::uint32_t inbox_control = 0x108, outbox_control = 0x10c;
inline constexpr std::uint32_t draining = 1 << 0;
inline constexpr std::uint32_t full = 1 << 16, empty = 1 << 17;
inline constexpr std::uint32_t overflow = 1 << 18, underflow = 1 << 19;

inline constexpr std::uint32_t inbox_enqueue = 0x800, inbox_dequeue = 0x810;
inline constexpr std::uint32_t outbox_enqueue = 0x820, outbox_dequeue = 0x830;
/// An entry that leaves the mailbox tells here, in its second word, how many are left.
inline constexpr unsigned waiting_shift = 53;
inline constexpr std::uint64_t waiting = std::uint64_t{7} << waiting_shift;

// What the interrupt controller calls its events. Each is followed by its neighbour: the one for
// data by that for space, overflow by underflow.
inline constexpr std::uint32_t inbox_events = 0x40000, inbox_errors = 0x10065;
inline constexpr std::uint32_t outbox_events = 0x40002, outbox_errors = 0x10067;

} // namespace mailbox_registers
