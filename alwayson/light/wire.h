#pragma once
// What the light sensors' services and their host tell each other. Everything is little-endian.

#include <cstddef>
#include <cstdint>

namespace zeph::light {

enum Channel : std::size_t { red, green, blue, clear, channels };
inline constexpr std::size_t gains = 10; ///< each twice the one before

namespace property {
enum : std::uint32_t {
    interval = 0, ///< microseconds; 0 switches the sensor off
    gain = 7,     ///< a bit for the gain's index; in test mode only
    raw_mode = 10,
    calibration = 11,
    test_mode = 13,
    name = 15,
    identifier = 17,
    sensor_count = 30,
    interface_version = 46,
    bus_control = 69,
    operating_mode = 215,
    dynamic_control = 217,
    first_override = 218, ///< and the five after it, by channel
    override_all = 224,
    log_level = 225,
    report_offsets = 229,
};
} // namespace property

struct [[gnu::packed]] CalibrationBlock {
    static constexpr float scale_one = 16384, coefficient_one = 65536;

    struct [[gnu::packed]] ChannelRecord {
        std::uint8_t offset;       ///< counts
        std::int16_t compensation; ///< in 256ths
        std::uint8_t unused[3];
        std::uint16_t steps[gains - 1]; ///< from each gain to the next
    };

    std::uint8_t unused[12];
    std::uint16_t lux_scale;
    // Milliseconds. The coefficients hold for the long interval at its gain.
    std::uint16_t long_interval, short_interval, wake_hint_interval;
    std::uint8_t long_gain, medium_gain, short_gain;
    std::uint8_t channel_count, unused_2;
    std::int32_t lux_coefficients[channels];
    std::int32_t colour_slope, colour_offset;
    ChannelRecord records[channels];
};
static_assert(sizeof(CalibrationBlock) == 145);

struct [[gnu::packed]] Report {
    static constexpr float most_lux = 150000, daylight = 6504; ///< both for a saturated sensor

    std::uint8_t mark = 0xec;
    std::uint32_t sequence = 0;
    std::uint64_t time = 0;
    std::uint32_t values[channels] = {};
    float lux = 0;
    std::uint8_t offsets[channels] = {};
    std::uint32_t status = 0;
    std::uint16_t gain_factor = 0;
    float colour_temperature = 0;
    std::uint32_t integration_time = 0; ///< microseconds
    std::uint32_t unused = 0;
};
static_assert(sizeof(Report) == 55);

} // namespace zeph::light
