#pragma once
// The two magnetometers. Each axis also sees a little of the others, as the chip's factory bytes
// say, and the field of the charging current. Their axes are the device's.

#include "alwayson/OSPRY/compass/hscdt_registers.h"
#include "chip/device.h"
#include "chip/devices/hub/spi_registers_chip.h"
#include "chip/surroundings/surroundings.h"

#include <deque>

namespace chip::hub {

class Magnetometer : public SpiRegistersChip {
  public:
    /// The defaults are placeholders.
    struct Settings {
        hscdt_registers::CrossAxisBytes cross_axis{40, -25, -60, 15, 30, -45};
        std::uint8_t revision = 0;
        Vector3 charger_field{1.6, 0.6, 2.8}; ///< microtesla for an ampere
    };

  protected:
    Magnetometer(Clock& clock, const Surroundings& world, const Settings& settings)
        : clock_(clock), world_(world), settings_(settings) {}
    std::array<std::int16_t, 3> measure(double time, double sensitivity) const;

    Clock& clock_;
    const Surroundings& world_;
    const Settings settings_;
};

/// The HSCDTD602A.
class FifoMagnetometer final : public Magnetometer, private Alarm {
  public:
    FifoMagnetometer(Clock& clock, const Surroundings& world, Line& watermark,
                     const Settings& settings);

    /// The next packet gets it, and no other: `Packet::invalid` says that its values mean nothing.
    std::uint8_t next_status = 0;

  private:
    std::uint8_t fetch(std::uint8_t first, std::size_t index) override;
    void store(std::uint8_t address, std::uint8_t value) override;
    std::uint64_t period();
    void ring() override;
    void report();

    Line& watermark_;
    std::deque<hscdt_registers::d602::Packet> fifo_;
    std::uint64_t next_ = Clock::never;
};

/// The HSCDTD601A. While it measures, its data registers are always fresh.
class PolledMagnetometer final : public Magnetometer {
  public:
    PolledMagnetometer(Clock& clock, const Surroundings& world, const Settings& settings);

  private:
    std::uint8_t fetch(std::uint8_t first, std::size_t index) override;
    void store(std::uint8_t address, std::uint8_t value) override { at(address) = value; }
};

} // namespace chip::hub
