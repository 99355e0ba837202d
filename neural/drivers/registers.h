#pragma once
// The accelerator's registers, for its drivers and its model. All have 32 bits.

#include <array>
#include <cstdint>

namespace neural::reg {

// --- physical addresses ---
inline constexpr std::uintptr_t timer_frequency = 0x281160020; ///< ticks a microsecond
inline constexpr std::uintptr_t time_code_low = 0x281170000;
inline constexpr std::uintptr_t time_code_high = 0x281170004;
inline constexpr std::uintptr_t control = 0x281840000; ///< the neural core's control block
inline constexpr std::uintptr_t chip_identity = control;
inline constexpr std::uintptr_t core_reset = control + 4;
inline constexpr std::uint32_t core_in_reset = 4;
inline constexpr std::uintptr_t engine = 0x281C00000; ///< all offsets below count from here

inline constexpr unsigned event_line = 4;
inline constexpr unsigned debug_event_line = 6;

// --- the compute core ---
inline constexpr std::uint32_t kernel_config = 0x8800;
inline constexpr std::uint32_t keep_kernel = 1u << 12;
inline constexpr std::uint32_t use_previous_kernel = 1u << 14;

/// Registers that a power-off loses and that nobody can work out again. They follow their control
/// word, and may be read while that is 0.
struct SavedGroup {
    std::uint32_t control;
    std::uint32_t words;
    static constexpr std::uint32_t in_use = 5;
    constexpr std::uint32_t word(std::uint32_t index) const { return control + 4 + 4 * index; }
};
inline constexpr std::uint32_t saved_words_max = 10;
inline constexpr auto saved_groups = [] {
    std::array<SavedGroup, 9> groups{{{0x5054, 4}}};
    for (std::uint32_t core = 0; core < 8; ++core)
        groups[1 + core] = {0x9050 + 0x300 * core, saved_words_max};
    return groups;
}();

// --- the power manager, wherever the host says that it is: one register a domain ---
namespace power {
inline constexpr std::uint32_t domains = 4;
inline constexpr std::uint32_t stride = 16;
inline constexpr std::uint32_t switch_on = 0x3FF, switch_off = 0x3F0;
inline constexpr std::uint32_t state_mask = 0xFF, is_on = 0xFF, is_off = 0x00;
} // namespace power

// --- the task manager ---
namespace tm {
inline constexpr std::uint32_t queues = 8;
inline constexpr std::uint32_t slots = 2; ///< of a queue
inline constexpr std::uint32_t bars = 8;  ///< base-address registers of a slot

inline constexpr std::uint32_t list_address = 0x1D000;
inline constexpr std::uint32_t list_size = 0x1D004; ///< first TD's words - 1 << 16 | TDs
inline constexpr std::uint32_t list_push = 0x1D008; ///< queue << 8 | priority
inline constexpr std::uint32_t config = 0x1D00C;
inline constexpr std::uint32_t queues_enabled = 1u << 13;
inline constexpr std::uint32_t event_count = 0x1D014;
inline constexpr std::uint32_t event_count_mask = 0x7F, event_fifo_size = 64;
inline constexpr std::uint32_t event = 0x1D018; ///< a read takes it out
inline constexpr std::uint32_t debug_count = 0x1D024;
inline constexpr std::uint32_t debug_count_mask = 0xFFF;
inline constexpr std::uint32_t debug_event = 0x1D028; ///< likewise; then its time can be read
inline constexpr std::uint32_t debug_time_low = 0x1D02C;
inline constexpr std::uint32_t debug_time_high = 0x1D030;
inline constexpr std::uint32_t last_committed = 0x1D03C; ///< NID and task id, as in an event
inline constexpr std::uint32_t status = 0x1D054;
inline constexpr std::uint32_t idle = 1;
inline constexpr std::uint32_t error_config = 0x1D064;
inline constexpr std::uint32_t error_config_value = 0x04000000;
inline constexpr std::uint32_t interrupt_status = 0x1D068; ///< writing a bit acknowledges it
inline constexpr std::uint32_t interrupt_enable = 0x1D06C;
inline constexpr std::uint32_t event_interrupt = 2, debug_interrupt = 4;
inline constexpr std::uint32_t abort = 0x1D0F0; ///< with the queue in bits 0-2
inline constexpr std::uint32_t abort_request = 0x10;

constexpr std::uint32_t queue(std::uint32_t number) { return 0x1E000 + 0xC0 * number; }
// Within a queue.
inline constexpr std::uint32_t queue_prepare = 0x00;
inline constexpr std::uint32_t queue_pending = 0x0C; ///< TDs, in bits 0-15
inline constexpr std::uint32_t queue_priority = 0x10;
inline constexpr std::uint32_t priority_mask = 0x3F;
struct Slot {
    std::uint32_t bar, nid; ///< the NID in bits 8-15
    std::uint32_t size, address;
};
inline constexpr Slot slot[slots] = {{0x20, 0x40, 0x70, 0x74}, {0x4C, 0x6C, 0x44, 0x48}};
inline constexpr std::uint32_t nid_valid = 1;
} // namespace tm

} // namespace neural::reg

/// A TD enables each type by its bit: in Hdr2 as an event, in Hdr3 as a debug event.
enum eNexoTMEvent : std::uint32_t {
    NEXO_TM_EVENT_LAST_TD_FETCHED = 1,
    NEXO_TM_EVENT_START = 3,
    NEXO_TM_EVENT_FINISH = 5,
    NEXO_TM_EVENT_TASK_SWITCH = 6,
    NEXO_TM_EVENT_DEBUG_FIRST = 10, ///< these three are passed on to the host
    NEXO_TM_EVENT_DEBUG_LAST = 12,
    NEXO_TM_EVENT_MAX = 14,
};

/// A word of the task manager's FIFOs.
struct _sEventInfo {
    std::uint32_t word;

    static constexpr _sEventInfo of(std::uint32_t type, std::uint32_t nid, std::uint32_t tid,
                                    std::uint32_t extra = 0) {
        return {extra << 28 | type << 24 | nid << 16 | tid};
    }
    constexpr std::uint32_t tid() const { return word & 0xffff; }
    constexpr std::uint32_t nid() const { return word >> 16 & 0xff; }
    constexpr std::uint32_t type() const { return word >> 24 & 0xf; }
    constexpr std::uint32_t extra() const { return word >> 28; } ///< the queue that ran before
};
