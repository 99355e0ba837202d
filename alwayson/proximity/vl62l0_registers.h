#pragma once
// The time-of-flight front end VL62L0. Numbers in several registers have their high byte first.

#include <array>
#include <cstdint>

namespace vl62l0 {

inline constexpr std::uint8_t address_byte = 176;
inline constexpr std::uint8_t identity_value = 208, oldest_revision = 17;

enum Register : std::uint8_t {
    identity = 0,
    revision = 1,
    operating_mode = 3,
    interface = 4,
    sequencer = 5,
    oscillator = 9,
    pulse_route_a = 10,
    pulse_route_b = 11,
    power_switch = 17,
    gain_latch = 22,
    integration = 29,
    window_low = 34,
    window_high = 36,
    nvm_clock = 38,
    nvm_power = 39,
    nvm_address = 45,
    nvm_strobe = 46,
    nvm_data = 47,
    trim = 52,
    channel_map = 54,
    enabled_middle = 72,
    enabled_first = 78,
    enabled_last = 84,
    weigh = 90,
    window_shape = 96,
    delay_step = 102,
    timing = 109,
    gain_mask = 112,
    command = 113, ///< follows the gain mask, so that one write starts a scan
    results = 118,
    interrupt_status = 148, ///< reading it lets the pin go high again
    delay_count = 154,
    channel_weight = 166, ///< attenuated channels, then whole ones
    pulse_enable = 170,
    pulse_count = 171,
    soft_reset = 254,
};

inline constexpr std::uint8_t start_scan = 22;    ///< the command
inline constexpr std::uint8_t measure_delay = 22; ///< behind the delay step
inline constexpr std::uint8_t power_on = 0, power_off = 3;
inline constexpr std::uint8_t oscillator_on = 26, oscillator_off = 24;
inline constexpr std::uint8_t run_validation = 1, open_nvm = 4, run_normally = 9; ///< the sequencer
inline constexpr std::uint8_t normal_mode = 6, pulse_mode = 7, count_pulse = 64;
inline constexpr std::uint8_t short_integration = 10, long_integration = 56;

// Bits of the interrupt status.
inline constexpr std::uint8_t has_results = 1 << 1 | 1 << 3, scan_done = 1 << 1;
inline constexpr std::uint8_t validation_failed = 1 << 5, keeps_delay = 1 << 6;

inline constexpr std::size_t results_size = 31, channel_groups = 8, oscillator_channels = 4;
inline constexpr float attenuated_weight = 0.1333f;
inline constexpr std::uint32_t delay_target = 384, delay_overflow = 0x80010000;
inline constexpr std::uint8_t last_delay_step = 42, last_trim = 127;
/// What a step up of the trim takes from the frequency; what a delay step adds to the rates.
inline constexpr float trim_step = 0.0052f, gain_per_delay_step = 0.0207f;
inline constexpr float light_speed = 299704.66f; ///< millimetres a microsecond

/// The pulses of one cycle of a scan: with the emitter, and without.
struct Integration {
    std::uint32_t pulses, ambient_pulses;

    static constexpr Integration of(bool isShort) {
        return isShort ? Integration{1024, 1 << 10} : Integration{2048, 1 << 8};
    }
};

/// Byte addresses.
namespace nvm {
inline constexpr std::size_t size = 128;
inline constexpr std::size_t identification = 8, controller_revision = 10;
inline constexpr std::size_t default_map = 36, good_channels = 54; ///< both inverted
inline constexpr std::size_t frequency_block = 60;
inline constexpr std::size_t step_count = 66; ///< times 8
inline constexpr std::size_t base_step = 67;  ///< the top two bits: the good map's third, from 1
inline constexpr std::size_t distance_offset = 68;
inline constexpr std::size_t channel_count = 69, early_channel_count = 88;
inline constexpr std::size_t serial_number = 92; ///< 17 codes of 6 bits, the top bit first
inline constexpr std::size_t grade = 118;

struct OscillatorChannel {
    float megahertz;
    std::uint8_t trim, fraction; ///< where they are; 0: it has no fraction
};
constexpr std::array<OscillatorChannel, oscillator_channels> channels(std::uint8_t controller) {
    if (controller < 37)
        return {{{11.91f, 64, 65}, {12.83f, 64, 65}, {12.9f, 64, 65}, {13.09f, 64, 65}}};
    if (controller == 37)
        return {{{11.91f, 76, 0}, {12.83f, 77, 0}, {12.9f, 78, 79}, {13.09f, 64, 65}}};
    return {{{11.91f, 70, 0}, {12.09f, 71, 0}, {12.83f, 76, 77}, {13.09f, 64, 65}}};
}
} // namespace nvm

} // namespace vl62l0
