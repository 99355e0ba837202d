#pragma once
// The IMX590, which measures distance by time of flight. It sends a frame at each trigger, as the
// four banks of its transmitter say; a bank holds once its checksum has been agreed.

#include "chip/devices/i2c/powered_chip.h"
#include "chip/devices/sensor/frame.h"

namespace chip {

class DepthSensor final : public PoweredChip, private Alarm {
  public:
    static constexpr std::uint8_t bus_address = 0x10;
    static constexpr unsigned banks = 4;
    static constexpr std::size_t bank_size = 1636;
    using Bank = std::array<std::uint8_t, bank_size>;

    /// 1 to 3.
    DepthSensor(Clock& clock, std::uint8_t revision = 2);
    ~DepthSensor() override;

    void connect(SensorPort* port) { port_ = port; }

    bool is_streaming() const { return has_power() && number(stream) != 0; }
    const Bank& bank(unsigned which) const { return committed_.at(which); }
    /// When each frame since the last reset was triggered.
    const std::vector<std::uint64_t>& triggers() const { return triggers_; }

    std::vector<std::uint8_t> nvm;

  private:
    static constexpr std::uint16_t stream = 0x0210;

    void restart() override;
    void store(std::uint16_t address, std::uint8_t value) override;
    std::uint8_t fetch(std::uint16_t address) override;
    void ring() override;
    void run_command(std::uint32_t command);
    void trigger();

    Clock& clock_;
    const std::uint8_t revision_;
    SensorPort* port_ = nullptr;
    unsigned selected_ = 0;
    std::array<Bank, banks> written_ = {}, committed_ = {};
    std::optional<SensorFrame> sending_;
    std::vector<std::uint64_t> triggers_;
};

} // namespace chip
