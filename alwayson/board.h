#pragma once
// Where the always-on processor finds its hardware, and what its loader patches. For the firmware,
// its models and its host. Addresses, lines, channels and tags are placeholders: they run the
// models, not a real chip.

#include <array>
#include <cstdint>

namespace zeph::board {

inline constexpr std::uint64_t core = 0x24a000000;
inline constexpr std::uint64_t wrapper = 0x24a400000;

inline constexpr std::uint64_t window_size = 0x1000; ///< of each block below
inline constexpr std::uint64_t pin_multiplexer = 0x24a810000;
inline constexpr std::uint64_t power_manager = 0x24a808000;
inline constexpr std::uint64_t audio_power_manager = 0x24a80c000;
inline constexpr std::uint64_t force_wake = 0x24a804000;

inline constexpr std::uint32_t external_lines = 128;
/// An interrupt identifier for one of the wrapper's external lines.
constexpr std::uint32_t line(std::uint32_t number) { return 0x10000 + number; }

// --- pins -------------------------------------------------------------------------------------

struct GpioBlock {
    std::uint64_t address;
    std::uint32_t first_interrupt; ///< one for each group
};
inline constexpr std::uint32_t gpio_groups = 3; ///< those of the seven that are this processor's
inline constexpr std::array<GpioBlock, 2> gpio{{{0x24a820000, line(0)}, {0x24a824000, line(8)}}};

/// The inertial chip's FIFO watermark, on the first controller.
inline constexpr std::uint16_t inertial_pin = 15;
/// The FIFO watermark of the HSCDTD602A, and the barometer's "data ready".
inline constexpr std::uint16_t compass_pin = 17, barometer_pin = 19;
/// High when the dot projector's connector has come loose.
inline constexpr std::uint16_t projector_pin = 41;
inline constexpr std::array<std::uint16_t, 2> radio_motion_pins{5, 6};

// --- script controllers -----------------------------------------------------------------------

struct ScriptBlock {
    const char* name;
    std::uint64_t address;
    std::uint32_t first_interrupt; ///< error, done, threshold
    std::uint32_t power_key;
    bool is_i2c;
};
inline constexpr std::uint32_t script_channels = 9;
inline constexpr std::uint32_t script_clock = 24'000'000;
inline constexpr std::array<ScriptBlock, 3> script_blocks{{
    {"scm-i2c0", 0x24a840000, line(16), 8, true},
    {"scm-i2c1", 0x24a844000, line(20), 2, true},
    {"scm-spi", 0x24a848000, line(24), 3, false},
}};
inline constexpr std::size_t spi_block = 2;

/// Each SPI channel has one chip at its select line.
struct Channels {
    std::uint16_t immediate, script;
};
inline constexpr Channels inertial_channels{0, 1};
inline constexpr Channels compass_602_channels{2, 3}, compass_601_channels{4, 5};
inline constexpr Channels barometer_channels{6, 7};
inline constexpr std::uint16_t barometer_trigger_channel = 8;

/// The camera's companion chip, on the first I2C bus. Its first two registers hold its identity.
inline constexpr std::uint8_t companion_address = 0x33;
inline constexpr std::uint16_t companion_identity = 0x740e;

// --- proximity, light, touch and charging -----------------------------------------------------

/// On the first I2C bus. The pin carries its interrupt, low when active, and the trim pulse.
inline constexpr Channels proximity_channels{5, 3};
inline constexpr std::uint16_t proximity_pin = 23;

/// On the first I2C bus too.
struct LightSensor {
    std::uint8_t address_byte;
    Channels channels;
    std::uint16_t pin;
};
inline constexpr std::array<LightSensor, 2> light_sensors{{{114, {2, 0}, 20}, {82, {4, 1}, 21}}};

/// On the second I2C bus, and the second GPIO controller.
inline constexpr std::uint8_t charger_address_byte = 0x72;
inline constexpr std::uint16_t charger_pin = 9;

inline constexpr std::uint64_t touch_uart = 0x24a82c000;
inline constexpr std::uint32_t touch_interrupt = line(28), touch_power_key = 12;
inline constexpr std::uint32_t touch_baud_rate = 1'000'000;
inline constexpr std::array<std::uint16_t, 2> touch_pins{7, 8};

// --- DMA shims --------------------------------------------------------------------------------

struct ShimBlock {
    std::uint64_t address;
    std::uint32_t index;
    std::uint32_t first_interrupt; ///< threshold, second group, unavailable
    std::uint32_t pool_size;       ///< bytes of FIFO memory
    std::uint32_t power_key;       ///< 0: whoever uses it powers it
};
inline constexpr std::uint32_t shim_channels = 8; ///< in each direction

struct ShimChannel {
    std::uint64_t address;
    std::uint32_t number;
    bool transmits;
    std::uint32_t fifo_size, threshold; ///< bytes
    std::uint32_t entry_size;           ///< the bytes in which the threshold counts
};

/// The always-on peripherals' shim, and that behind the audio DSP.
inline constexpr ShimBlock shim{0x24aa00000, 0, line(32), 0x3000, 6};
inline constexpr ShimBlock dsp_shim{0x24ab48000, 1, line(36), 0x1000, 0};
/// Room for 64 ms of four microphones. They are read every 20 ms, well before the threshold.
inline constexpr ShimChannel microphone_channel{0x24aa04000, 0, false, 0x2000, 0x1800, 8};

// --- the modem --------------------------------------------------------------------------------

struct SerialPort {
    std::uint64_t address;
    std::uint32_t interrupt, power_key;
    std::uint16_t receive_pin, transmit_pin; ///< the first is also the modem's wake line
    ShimChannel receive_channel, transmit_channel;
};
/// The receive channel interrupts at its threshold, and when the line goes quiet. The transmit
/// channel does when it is empty, so that a packet ends when it is out.
inline constexpr SerialPort modem_port{.address = 0x24a854000,
                                       .interrupt = line(29),
                                       .power_key = 1,
                                       .receive_pin = 4,
                                       .transmit_pin = 3,
                                       .receive_channel = {0x24aa08000, 1, false, 0x200, 128, 1},
                                       .transmit_channel = {0x24aa0c000, 1, true, 0x80, 0, 1}};
inline constexpr std::uint32_t modem_baud_rate = 1'500'000;

// --- power ------------------------------------------------------------------------------------

/// A block's registers in the power manager.
struct PowerEntry {
    std::uint32_t key;                          ///< 0 ends the table
    std::int32_t configuration, state, control; ///< -1: it has none
};
inline constexpr std::array<std::uint32_t, 2> gpio_power_keys{4, 5};
inline constexpr PowerEntry power_table[] = {
    {touch_power_key, -1, 0x60, -1},
    {1, 0x100, 0x00, -1},
    {8, 0x10c, 0x48, -1},
    {2, 0x104, 0x08, -1},
    {3, 0x108, 0x10, 0x200},
    {4, -1, 0x18, -1},
    {5, -1, 0x20, -1},
    {6, -1, 0x28, -1},
    {29, -1, 0x30, -1},
    {80, -1, 0x38, -1},
    {81, -1, 0x40, -1},
    {0, -1, -1, -1},
};
/// alwayson/audio/registers.h names its keys, and the last three above.
inline constexpr PowerEntry audio_power_table[] = {
    {3, -1, 0x00, -1}, {6, -1, 0x08, -1}, {7, -1, 0x10, -1}, {0, -1, -1, -1}};

/// A power domain outside the processor, in the force-wake block.
struct Domain {
    std::uint32_t request, request_bits;
    std::uint32_t status, status_field, awake;
};
inline constexpr Domain host_domain{0x0, 0x1, 0x4, 0xf0, 0xf};
inline constexpr Domain dram_domain{0x8, 0x1, 0xc, 0xf0, 0xf};

// --- boot patches -----------------------------------------------------------------------------

/// How this board's barometer is driven.
struct Barometer {
    enum Kind : std::uint32_t { periodic = 0, triggered = 1, variant_managed = 3 };

    Kind kind;
    std::uint32_t is_variant;     ///< the "Bosch-K2"
    std::uint32_t needs_revision; ///< the variant's first revision is refused
    std::uint32_t is_active_low;  ///< the variant's pin; it then ranks lower
    std::uint32_t is_fast;        ///< triggered measurements oversample less
};

namespace patch {
inline constexpr char barometer[] = "Baro";       ///< a Barometer
inline constexpr char i2c_allow_all[] = "I2Ca";   ///< 4 bytes: protected buses are open to the host
inline constexpr char entropy[] = "PrEn";         ///< 32 bytes
inline constexpr char nonce[] = "PrNo";           ///< 8 bytes
inline constexpr char personalisation[] = "ECID"; ///< 8 bytes, not zero: the chip's identifier
inline constexpr char deliver_samples[] = "SnDl"; ///< 1 byte
inline constexpr char accel_store_size[] = "AcSt"; ///< 4 bytes
inline constexpr char may_idle[] = "Idle";         ///< 4 bytes
inline constexpr char without_motion[] = "NoMo";   ///< 1 byte: no sensor runs unless the host asks
inline constexpr char modem_present[] = "BbPr";    ///< 4 bytes
inline constexpr char board_variant[] = "BdVr";    ///< 4 bytes
inline constexpr char audio_debug[] = "adbg"; ///< 4 bytes: bit 31 makes zombies of the audio nodes
inline constexpr char dram_copy[] = "DrPa";   ///< 8 bytes: where the loader has put the segment
// The image tells its loader where that segment lies.
inline constexpr char dram_start[] = "DrSt";
inline constexpr char dram_end[] = "DrEn";
} // namespace patch

} // namespace zeph::board
