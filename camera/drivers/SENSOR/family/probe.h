#pragma once
// What the drivers' probes share: asking for a chip's identity, and switching its supplies.

#include "camera/devices/CImageSensor.h"
#include "camera/drivers/POWER/ProbePower.h"
#include "camera/drivers/SENSOR/family/script.h"
#include "pellum/make.h"

#include <optional>

namespace imx {

/// False: the chip is silent, and `bytes` are as they were.
bool read_bytes(CSMBusController* bus, std::uint16_t device, unsigned address,
                std::span<std::uint8_t> bytes);
/// Nothing when the chip is silent.
std::optional<std::uint32_t> read_field(CSMBusController* bus, std::uint16_t device, Field field);
/// Until one of the bits is set. False after 1,002 reads, and when the chip is silent.
bool poll(CSMBusController* bus, std::uint16_t device, Field field, std::uint32_t bits = ~0u);
/// At once. Goes on after a transfer that has failed, and returns the first such result.
int run_script(CSMBusController* bus, std::uint16_t device, Script script);

/// False when the host has said that the module carries another sensor.
inline bool may_be(const sSensorModuleDeviceData* module, std::uint16_t id) {
    return module == nullptr || module->sensorId == 0 || module->sensorId == id;
}
inline bool fake_is_wanted(const sSensorModuleDeviceData* module, std::uint16_t id) {
    return module != nullptr && module->fake != 0 && may_be(module, id);
}
/// 0 when nobody answers, which doesn't count as an error of the bus.
std::uint16_t chip_id(CSMBusController* bus, std::uint16_t device, Field place = model_id);
CSMBusController* bus_of_fakes();

template <typename Driver>
Driver* create(auto... arguments) {
    Driver* const hSensor = pellum::create<Driver>("hSensor != 0", arguments...);
    return hSensor;
}

using ::PowerSequence;
extern const PowerSequence PowerOnSequence, PowerOffSequence;

class ProbePower : public ::ProbePower {
  public:
    explicit ProbePower(unsigned long channel, const PowerSequence& on = PowerOnSequence,
                        const PowerSequence& off = PowerOffSequence)
        : ::ProbePower(channel, 0, on, off), channel_(channel) {}

    CImageSensor* HandOver(CImageSensor* sensor) {
        ::ProbePower::HandOver(*sensor);
        sensor->ChannelSet(channel_);
        return sensor;
    }

  private:
    const unsigned long channel_;
};

} // namespace imx
