#pragma once
// What the host knows of this GPU and wants of its firmware. Read at the start, and some of it when
// it is needed.

#include "graphics/wire/field.h"

#include <array>

namespace graphics::wire {

/// Places in the table of register windows. Windows 1, 4, 9 and 11 are never mapped.
enum class Window : std::uint8_t {
    power_manager = 0,
    gpu = 3,
    temperature = 7,
    power_block = 8,
    initialisation = 10,
    interrupt_controller = 12,
};
inline constexpr std::size_t window_count = 13;

struct RegisterWindow {
    u64 physical; ///< 0: there is none
    u64 address;  ///< the firmware's answer
    u32 size;
    u32 unused;
};
static_assert(sizeof(RegisterWindow) == 24);

inline constexpr std::size_t performance_state_count = 16;
template <typename T>
using PerformanceTable = std::array<T, performance_state_count>;

/// Pairs of values for registers that are set up at every power-up.
struct IndirectValues {
    std::array<u64, 3> values;
};

union HostConfig {
    WIRE_SIZE(1504);
    WIRE_AT(40, page_table_base, u64); ///< for a register; the low 14 bits don't count
    WIRE_AT(80, indirect_values_a, std::array<IndirectValues, 6>);
    WIRE_AT(272, indirect_values_b, std::array<IndirectValues, 6>);
    WIRE_AT(448, windows, std::array<RegisterWindow, window_count>);
    WIRE_AT(760, power_management_1, u32);
    WIRE_AT(764, hang_detection, u32);
    WIRE_AT(768, power_management_2, u32);
    WIRE_AT(772, no_power_block, u32); ///< its control register is left alone
    WIRE_AT(780, flush_interval, u32); ///< this and the next intervals count progress checks
    WIRE_AT(788, short_set_up, u32);
    WIRE_AT(788, batch_stamps, u32);  ///< they are written when their item says so, not at once
    WIRE_AT(792, no_state_save, u32); ///< renders give their pages back only at their end
    WIRE_AT(796, refresh_priorities, u32);
    WIRE_AT(800, duty_cycle_option, u32);
    WIRE_AT(804, check_interval, u32);
    WIRE_AT(808, progress_period, u32); ///< in ticks
    WIRE_AT(812, utilisation_interval, u32);
    WIRE_AT(816, random_state_interval, u32);
    WIRE_AT(820, follow_local_power, u32); ///< the control processor sleeps with the GPU
    WIRE_AT(824, guard_time, u32);         ///< in microseconds; 0: the usual one
    WIRE_AT(840, window_10_value, u32);
    WIRE_AT(864, second_fault_bit, u32);
    WIRE_AT(868, abort_on_time_out, u32); ///< of a register that is polled
    WIRE_AT(872, wait_for_power_block, u32);
    WIRE_AT(876, use_all_slots, u32); ///< bit n: of data master n, whatever is enabled below
    WIRE_AT(880, fixed_shares, u32);  ///< bit 0
    WIRE_AT(892, set_up_bits, u32);
    WIRE_AT(896, set_up_value, u32);
    WIRE_AT(900, keep_bit_25, u32);
    WIRE_AT(904, invalidate_by_slot, u32);
    WIRE_AT(952, value_14010, u32);
    WIRE_AT(956, value_14008, u32);
    WIRE_AT(960, value_100f8, u32);
    WIRE_AT(964, nibbles_16050, u32);
    WIRE_AT(988, shader_core_pipes, u32); ///< also the number of counter blocks
    WIRE_AT(992, performance_states, u32);
    WIRE_AT(1000, performance, PerformanceTable<u32>);
    WIRE_AT(1064, voltage, PerformanceTable<u32>);
    WIRE_AT(1128, second_voltage, PerformanceTable<u32>);
    WIRE_AT(1192, estimator_ratio, PerformanceTable<f32>);
    WIRE_AT(1256, estimator_scale, PerformanceTable<f32>);
    WIRE_AT(1320, headroom, PerformanceTable<u32>);   ///< in percent, ascending
    WIRE_AT(1432, enabled_slots, std::array<u32, 3>); ///< by data master; none: all
    WIRE_AT(1452, power_manager_value, u64);          ///< its low byte; 0: none
    WIRE_AT(1484, wrapper_bit, u32);
    WIRE_AT(1488, time_offset, u64); ///< added to every time that the host gets to see
    WIRE_AT(1496, check_page_leaks, u64);
};
static_assert(sizeof(HostConfig) == 1504);

} // namespace graphics::wire
