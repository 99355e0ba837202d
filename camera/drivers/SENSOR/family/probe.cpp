#include "camera/drivers/SENSOR/family/probe.h"

#include "arch/big_endian.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/port/port.h"

#include <algorithm>

namespace imx {

namespace {

// Four supplies, then the clock (8), then the reset line (9).
constexpr PowerSequence::Step power_up[] = {{3}, {2}, {0}, {1}, {8}, {9, 2}};
constexpr PowerSequence::Step power_down[] = {{9, 0, 2}, {8, 0, 2}, {1}, {0}, {2}, {3}};

int write_now(CSMBusController* bus, std::uint16_t device, const Write& write) {
    const Write address = word(0, write.address);
    const unsigned char reg[] = {address.byte(0), address.byte(1)};
    unsigned char data[sizeof(write.value)];
    for (unsigned i = 0; i < write.size; ++i)
        data[i] = write.byte(i);
    return bus->Write(device, reg, sizeof(reg), data, write.size, CIOController::defaultTimeout);
}

} // namespace

const PowerSequence PowerOnSequence = {power_up, true, 2};
const PowerSequence PowerOffSequence = {power_down, false, 1};

bool read_bytes(CSMBusController* bus, std::uint16_t device, unsigned address,
                std::span<std::uint8_t> bytes) {
    const Write place = word(0, address);
    const unsigned char reg[] = {place.byte(0), place.byte(1)};
    std::uint8_t data[SMB_RECEIVE_FIFO_MAX_SIZE];
    if (bus->Read(device, reg, sizeof(reg), data, bytes.size(), CIOController::defaultTimeout) !=
        SMB_OK)
        return false;
    std::copy_n(data, bytes.size(), bytes.begin());
    return true;
}

std::optional<std::uint32_t> read_field(CSMBusController* bus, std::uint16_t device, Field field) {
    unsigned char data[sizeof(std::uint32_t)] = {};
    if (!read_bytes(bus, device, field.address, {data, field.size})) return std::nullopt;
    return arch::big_endian({data, field.size});
}

bool poll(CSMBusController* bus, std::uint16_t device, Field field, std::uint32_t bits) {
    for (int reads = 0; reads < 1002; ++reads) {
        const auto value = read_field(bus, device, field);
        if (!value) return false;
        if ((*value & bits) != 0) return true;
    }
    return false;
}

int run_script(CSMBusController* bus, std::uint16_t device, Script script) {
    int failure = 0;
    for (const Write& write : script) {
        if (write.size == 0) {
            pellum::port::sleep(static_cast<int>(write.value));
            continue;
        }
        const int result = write_now(bus, device, write);
        if (failure == 0) failure = result;
    }
    return failure;
}

std::uint16_t chip_id(CSMBusController* bus, std::uint16_t device, Field place) {
    const auto id = read_field(bus, device, place);
    if (!id) bus->CounterAdd(-1);
    return static_cast<std::uint16_t>(id.value_or(0));
}

CSMBusController* bus_of_fakes() {
    CBoardServices* const pSysCfg = CBoardServices::Instance();
    PELLUM_CHECK(ASSERT, NULL != pSysCfg);
    CSMBusController* const hI2C = pSysCfg->DummyInstanceGet();
    PELLUM_CHECK(ASSERT, NULL != hI2C);
    return hI2C;
}

} // namespace imx
