#include "camera/drivers/FOCUS/transfers.h"

#include "arch/big_endian.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

namespace focus {

int send(CSMBusController& bus, std::uint8_t address, const Write& write) {
    using enum Write::How;
    const auto reg = static_cast<unsigned char>(write.reg);
    const bool hasRegister = write.reg != no_register;
    int err;
    if (write.how == awaited) {
        const unsigned char data[] = {static_cast<unsigned char>(write.value >> 8),
                                      static_cast<unsigned char>(write.value)};
        err = bus.Write(address, &reg, hasRegister, std::end(data) - write.bytes, write.bytes,
                        CIOController::defaultTimeout);
    } else {
        err = bus.EnqueueQuickWrite(address, hasRegister ? reg : 0, hasRegister, write.value,
                                    write.bytes, CIOController::defaultTimeout);
        if (err == 0 && write.how == triggered) err = bus.Trigger(false, I2C_UPDATE_UNTIMED, 0);
    }
    if (err != 0)
        PELLUM_ERROR(bus.DbgLevelGet(), "%s: the actuator at %#04x didn't get %#x: %d",
                     bus.NameGet(), address, write.value, err);
    if (write.pause != 0) pellum::port::sleep(write.pause);
    return err;
}

int send(CSMBusController& bus, std::uint8_t address, Script script) {
    int first = 0;
    for (const Write& write : script) {
        const int err = send(bus, address, write);
        if (first == 0) first = err;
    }
    return first;
}

std::optional<std::uint16_t> read(CSMBusController& bus, std::uint8_t address, int reg,
                                  unsigned bytes) {
    const auto number = static_cast<unsigned char>(reg);
    unsigned char data[2] = {};
    if (bus.Read(address, &number, reg != no_register, data, bytes,
                 CIOController::defaultTimeout) != 0)
        return std::nullopt;
    return arch::big_endian({data, bytes});
}

} // namespace focus
