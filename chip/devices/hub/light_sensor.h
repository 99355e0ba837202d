#pragma once
// A light sensor of four channels. Its counts follow the light, the gain and the integration time
// until they saturate.

#include "alwayson/light/ct720_registers.h"
#include "chip/device.h"
#include "chip/devices/i2c/smbus_wire.h"
#include "chip/surroundings/surroundings.h"

#include <limits>

namespace chip::hub {

class LightSensor final : public SmbusRegisters, private Alarm {
  public:
    /// A placeholder: red, green, blue and clear at the highest gain, for a lux in 179 cycles.
    static constexpr std::array<double, 4> sensitivity{1, 2, 0.5, 3.1};
    static constexpr std::uint32_t usual_cycles = 179;

    LightSensor(Clock& clock, const Surroundings& world, Line& interrupt, std::uint32_t identifier);

    bool is_measuring() const { return number(ct720::enable) != 0; }

    /// For tests: it misses the transfer behind so many, also when that is sent again.
    int answers_left = std::numeric_limits<int>::max();
    bool acknowledges() override {
        const int left = answers_left--;
        return left != 0 && left != -1;
    }

  private:
    void store(std::uint16_t address, std::uint8_t value) override;
    std::uint32_t cycles() const { return 256 - number(ct720::integration); }
    void begin();
    void ring() override;

    Clock& clock_;
    const Surroundings& world_;
    Line& interrupt_;
    std::uint64_t began_at_ = 0;
};

} // namespace chip::hub
