#pragma once
// Power: what the host wants, how the GPU is, and everything that the controllers remember. Times
// are ticks of the firmware's clock, limits hundredths of a performance state.

#include "graphics/wire/field.h"
#include "graphics/wire/host_config.h"

#include <array>

namespace graphics::wire {

enum class DutyMode : std::uint32_t {
    constant,
    dither, ///< between two neighbouring states
    on_off,
};
enum class DutyPhase : std::uint32_t {
    none,
    on,
    off_requested,
    waits_for_switch,
    off,
};

/// A normal value, and one for a fast response.
struct GainPair {
    f32 normal;
    f32 fast;
};
struct Gains {
    f32 alpha;
    f32 beta;
    f32 integral;
    f32 proportional;
};

/// An average of the power with the limit that holds above its threshold.
struct PowerFilter {
    f32 value;
    u32 limit;
    u32 threshold;
    s32 most_steps;
    f32 alpha;
    f32 beta;
    u64 unused;
};
static_assert(sizeof(PowerFilter) == 32);

/// Byte 1768: keeps the power near its target.
struct PowerController {
    s32 filter_exponent;
    u32 fast_response;
    u32 fast_threshold;
    GainPair alpha;
    GainPair beta;
    GainPair integral_gain;
    f32 lowest;
    f32 highest;
    GainPair proportional_gain;
    f32 output_scale;
    s32 output_minimum;
    s32 output_maximum;
    s32 output_base;
    u32 target_offset;
    f32 filtered;
    u32 target;
    u32 sample;
    f32 error;
    f32 integral;
    f32 output;
    f32 output_override; ///< 0: none
    u32 result;
    u32 ignore_host_limits;
    Gains gains; ///< in use
};
static_assert(sizeof(PowerController) == 1892 - 1768);

/// Byte 2024: keeps the utilisation near its target.
struct UtilisationController {
    u32 target; ///< in percent
    s32 filter_exponent;
    u32 fast_response;
    u32 fast_threshold;
    GainPair alpha;
    GainPair beta;
    GainPair integral_gain;
    f32 lowest;
    f32 highest;
    GainPair proportional_gain;
    f32 output_scale;
    s32 output_minimum;
    s32 output_maximum;
    s32 output_base;
    u32 target_offset;
    f32 filtered;
    u32 target_in_use;
    u32 utilisation;
    f32 error;
    f32 integral;
    f32 output;
    f32 output_override; ///< 0: none
    u32 result;
    u32 result_override; ///< 0: none
};
static_assert(offsetof(UtilisationController, output_scale) == 2080 - 2024);
static_assert(offsetof(UtilisationController, filtered) == 2100 - 2024);
static_assert(sizeof(UtilisationController) == 2136 - 2024);

/// Byte 2560: caps the performance by the power, when the host wants to save some.
struct PowerSaving {
    u32 enabled;
    u32 filter_count;
    u32 default_limit;
    u32 limit;
    u32 cap;
    u32 limiting_filter; ///< counted from 1; 0: none
    f32 target_value;
    f32 target_alpha;
    f32 target_beta;
    s32 target_most_steps; ///< the host sets it here; all others follow from their lengths
    std::array<PowerFilter, 5> filters;
    s32 most_steps;
    u32 fast_response;
    u32 fast_threshold;
    GainPair alpha;
    GainPair beta;
    GainPair integral_gain;
    f32 lowest;
    f32 highest;
    GainPair proportional_gain;
    u32 unused_2812;
    u32 result_minimum;
    u32 result_maximum;
    u32 unused_2824;
    u32 target_offset;
    f32 average;
    u32 target;
    u32 input;
    f32 error;
    f32 integral;
    f32 output;
    f32 output_override; ///< 0: none
    u32 result;
    u32 result_override;
    Gains gains; ///< in use
};
static_assert(offsetof(PowerSaving, filters) == 2600 - 2560);
static_assert(offsetof(PowerSaving, average) == 2832 - 2560);
static_assert(sizeof(PowerSaving) == 2884 - 2560);

union PowerRecord {
    WIRE_SIZE(4352);
    WIRE_AT(0, started, u32);         ///< since the first power-up
    WIRE_AT(4, period, u32);          ///< in milliseconds
    WIRE_AT(8, update_sequence, u32); ///< odd while the statistics change
    WIRE_AT(12, duty_mode, Field<DutyMode>);
    WIRE_AT(16, duty_phase, Field<DutyPhase>);
    WIRE_AT(20, duty_fraction, f32);
    WIRE_AT(24, off_time_left, u32);
    WIRE_AT(28, next_switch, u64);
    WIRE_AT(36, last_switch, u64);
    WIRE_AT(44, steps, std::array<u32, 2>); ///< performance states to dither between
    WIRE_AT(52, selected_step, u32);
    WIRE_AT(56, performance_state, u32); ///< 0: the GPU is off
    // The candidates for the limit, and what was chosen.
    WIRE_AT(60, controller_reason, u32);
    WIRE_AT(64, controller_limit, u32);
    WIRE_AT(68, other_reason, u32);
    WIRE_AT(72, other_limit, u32);
    WIRE_AT(76, reason, u32);
    WIRE_AT(80, limit, u32);
    WIRE_AT(84, average_performance, f32); ///< over the last period
    WIRE_AT(88, change_started, u64);
    WIRE_AT(96, change_finished, u64);
    WIRE_AT(104, state_entered, u64);
    WIRE_AT(112, residencies, std::array<u64, performance_state_count + 1>);
    WIRE_AT(592, residency_weight, u32); ///< 1 while the GPU is on
    WIRE_AT(596, temperature, u32);
    WIRE_AT(600, average_power, u32);
    WIRE_AT(604, weighted_at, u32);
    WIRE_AT(608, weighted_residencies, std::array<u32, performance_state_count + 1>);
    WIRE_AT(1768, power_controller, PowerController);
    WIRE_AT(2024, utilisation, UtilisationController);
    WIRE_AT(2552, traced_2552, u32);
    WIRE_AT(2560, saving, PowerSaving);
    WIRE_AT(4096, host_request, u32);
    // Foreground is every class of work but the least urgent.
    WIRE_AT(4232, foreground_idle, u32);
    WIRE_AT(4236, previous_period, u64);
    WIRE_AT(4244, period_start, u64);
    WIRE_AT(4252, period_end, u64);
    WIRE_AT(4260, foreground_start, u64);
    WIRE_AT(4268, background_start, u64);
    WIRE_AT(4276, powered_up_at, u64);
    WIRE_AT(4284, powered_off_at, u64);
    WIRE_AT(4292, foreground_time, u32);
    WIRE_AT(4296, accounted_time, u32);
    WIRE_AT(4300, energy_counters, u32); ///< the GPU estimates its energy by itself
    WIRE_AT(4308, leakage, std::array<f32, 2>);
    WIRE_AT(4316, energy_carried, u32);
    WIRE_AT(4320, energy, f32);
    WIRE_AT(4324, in_off_phase, u32);
    WIRE_AT(4336, power_ups, u32);
    WIRE_AT(4340, energy_total, u64);
};
static_assert(sizeof(PowerRecord) == 4352);

} // namespace graphics::wire
