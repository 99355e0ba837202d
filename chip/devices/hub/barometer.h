#pragma once
// The barometer: it answers the counts that its coefficients turn into the air's pressure and
// temperature, periodically or once for each trigger.

#include "alwayson/OSPRY/pressure/bmp284_registers.h"
#include "chip/device.h"
#include "chip/devices/hub/spi_registers_chip.h"
#include "chip/surroundings/surroundings.h"

namespace chip::hub {

class Barometer final : public SpiRegistersChip, private Alarm {
  public:
    /// The coefficients are placeholders.
    struct Settings {
        bool floating_layout = false;
        bmp284_registers::LegacyCoefficients legacy{27504, 26435, -1000, 36477,  -10685, 3024, 2855,
                                                    140,   -7,    15500, -14600, 6000,   0,    0};
        bmp284_registers::FloatingCoefficients floating{
            27400, 18900, -10, -250, -3250, 35, 1, 25900, 31500, -13, -10, 16300, 29, -60, 0};
    };
    Barometer(Clock& clock, const Surroundings& world, Line& ready, const Settings& settings);

    bool is_measuring() const { return next_ != Clock::never; }
    /// In place of what it measures.
    std::optional<bmp284_registers::Counts> fixed_counts;

  private:
    std::uint8_t fetch(std::uint8_t first, std::size_t index) override;
    void store(std::uint8_t address, std::uint8_t value) override;
    bmp284_registers::Counts measure(double time) const;
    std::uint64_t period();
    void ring() override;
    void report();

    Clock& clock_;
    const Surroundings& world_;
    Line& ready_;
    const Settings settings_;
    std::array<std::uint8_t, 6> data_{};
    bool has_data_ = false;
    std::uint64_t next_ = Clock::never;
};

} // namespace chip::hub
