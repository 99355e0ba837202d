#pragma once
// The second record that both sides write: options that the host may change at any time, and the
// firmware's state at a glance.

#include "graphics/wire/sampling.h"

#include <array>

namespace graphics::wire {

/// Options that the firmware takes over at its start and at every power-up.
union FirmwareOptions {
    WIRE_SIZE(106);
    WIRE_AT(0, trace_categories, u32); ///< bit n: category n
    WIRE_AT(4, stop_test_mask, u32);   ///< bit n: data master n is stopped now and then
    WIRE_AT(8, compute_toggle_interval, u32);
    WIRE_AT(20, always_ask_host, u32); ///< for pages, when a parameter buffer is full
    WIRE_AT(24, stop_mask, u32);       ///< bit n: data master n isn't stopped
    WIRE_AT(28, compute_stop_interval, u32);
    WIRE_AT(32, duty_cycle, u32);
    WIRE_AT(40, power_down, u32); ///< an idle GPU may be switched off
    WIRE_AT(64, share_mode, u32);
    WIRE_AT(68, share_argument, u32);
    WIRE_AT(72, acknowledge, u32);
    WIRE_AT(102, stop_test_interval, u32);
};
static_assert(sizeof(FirmwareOptions) == 106);

/// The counters of a timeline block.
struct BlockSelection {
    std::array<u32, 256> selects;
    u32 count;
};

/// Limits that the power-saving feature takes over on request.
struct PowerFilterSettings {
    u32 limit;
    u32 threshold;
    s32 length;
};

union FirmwareArea {
    WIRE_SIZE(0x7c00);
    WIRE_AT(0, options, FirmwareOptions);
    WIRE_AT(36, dump_request, u32); ///< the firmware logs the state of the shader cores
    WIRE_AT(56, counter_stop_limit, u32);
    WIRE_AT(94, restart_threads, u32); ///< at a recovery
    WIRE_AT(98, average_power, u32);
    WIRE_AT(106, sample_read_offset, u32);
    WIRE_AT(110, sample_write_offset, u32);
    WIRE_AT(114, counters, std::array<CounterEntry, 127>);
    WIRE_AT(4178, counter_count, u32);
    WIRE_AT(4186, block_selections, std::array<BlockSelection, timeline_block_count>);
    WIRE_AT(0x58a4, keep_on, u32);

    // The power-saving feature, and limits of performance in hundredths of a state; 0: none.
    WIRE_AT(0x58a8, power_cap, u32);
    WIRE_AT(0x58ac, host_limits, std::array<u32, 2>);
    WIRE_AT(0x58b4, power_target, u32);      ///< in place of the filtered one; 0: none
    WIRE_AT(0x58b8, performance_limit, u32); ///< in place of the controller's; 0: none
    WIRE_AT(0x58bc, reload_filters, u32);
    WIRE_AT(0x58c0, filter_count, u32);
    WIRE_AT(0x58c4, controller_length, s32);
    WIRE_AT(0x58c8, integral_gain, f32);
    WIRE_AT(0x58cc, proportional_gain, f32);
    WIRE_AT(0x58d0, result_minimum, u32);
    WIRE_AT(0x58d4, target_length, s32);
    WIRE_AT(0x58d8, filters, std::array<PowerFilterSettings, 5>);

    WIRE_AT(0x5914, utilisation_target, u32);       ///< in place of the power record's; 0: none
    WIRE_AT(0x59dc, lowest_performance_state, u32); ///< requested so far
    // By context: the host's translation-cache words and the first tables' physical addresses.
    WIRE_AT(0x59e0, translation_words, Pointer<std::array<u32, 64>>);
    WIRE_AT(0x59e8, page_tables, Pointer<std::array<u64, 64>>);
    WIRE_AT(0x59f0, banner_printed, u32);
    WIRE_AT(0x7a00, busy, u32);  ///< with the host's queues
    WIRE_AT(0x7a04, awake, u32); ///< the control processor
    WIRE_AT(0x7a08, ready, u32);
    WIRE_AT(0x7a0c, performance_state, u32);
    WIRE_AT(0x7a10, sleep_held_up, u32); ///< cleared when the GPU no longer needs the processor
    WIRE_AT(31252, energy, u64);
    WIRE_AT(31260, reset_work, u32); ///< the host wants the work handlers to start anew
};
static_assert(sizeof(FirmwareArea) == 0x7c00);
static_assert(sizeof(BlockSelection) == 1028);

} // namespace graphics::wire
