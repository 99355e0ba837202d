#pragma once
// Which bus, channel and pin a device has on this product. Drivers ask here instead of knowing.

#include "alwayson/OSPRY/bus/I2CController.h"
#include "alwayson/OSPRY/bus/SCMController.h"

class OSPRYBoard {
  public:
    static constexpr std::size_t bus_count = 2;
    /// Kinds of devices are numbers that their drivers know. This one is whoever the host names.
    static constexpr std::uint32_t register_access = 2;
    static constexpr std::uint32_t spi_sensors = 6;
    static constexpr std::uint32_t light = 0, proximity = 1, second_light = 11, charger = 12;
    /// Places in the table of pins.
    enum PinIndex : std::size_t {
        light_pin,
        proximity_pin,
        charger_pin,
        touch_receive_pin,
        touch_transmit_pin,
        second_light_pin = 8,
    };

    enum class BusKind : std::uint32_t { script, controller };

    static OSPRYBoard& get();

    void startBuses(std::uint32_t flags);

    /// Nothing for a kind that isn't on an I2C script controller. 255: it has no script.
    std::optional<zeph::board::Channels> channels(std::uint32_t kind) const;
    bool hasKind(std::uint32_t kind) const { return channels(kind).has_value(); }
    std::uint16_t kind1Bus() const { return channels(1)->script; }
    std::uint16_t kind1Address() const { return channels(1)->immediate; }
    /// OSPRY_no_pin where there is none.
    OSPRYPin pin(std::size_t index) const;

    BusKind busKind(std::size_t bus) const {
        return bus < bus_count && !i2cControllers[bus] ? BusKind::script : BusKind::controller;
    }
    /// Only some of the chips on such a bus are the host's to touch.
    bool isProtected(std::size_t bus) const { return busKind(bus) == BusKind::script; }

    // Null where there is none.
    I2CController* i2cController(std::size_t bus) const {
        return bus < bus_count ? i2cControllers[bus] : nullptr;
    }
    I2CController* i2cControllerForKind(std::uint32_t kind) const;
    I2CSCMController* scriptBus(std::size_t bus) const;
    SCMController* scriptBusForKind(std::uint32_t kind) const;

    /// A board with plain controllers names them before the start. This product has none.
    std::array<I2CController*, bus_count> i2cControllers{};
    /// Names the proximity module that the board is made for; nothing: it has none. A placeholder.
    std::optional<std::uint32_t> proximityRecord = 1;
};

/// The controller of the sensors' bus. It is there before any constructor runs.
extern SPISCMController OSPRY_spi_bus;
/// How all chips on it are spoken to.
inline constexpr kor_spi_configuration OSPRY_sensor_spi{
    .clock = 8'000'000, .phase = 1, .polarity = 1, .word_bits = 8, .most_significant_first = true};

/// Sets the pins up, and then the rest of the board. Before the services start; the caller holds
/// access to the DRAM segment.
void OSPRY_board_pin_setup();

OSPRYResult OSPRY_gpio_set_output(OSPRYPin pin, bool high);
/// Tells the radio about motion, on two lines: bits 0 and 1.
OSPRYResult radio_set_motion_gpio(std::uint32_t lines);
