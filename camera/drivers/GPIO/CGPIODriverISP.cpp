#include "camera/drivers/GPIO/CGPIODriverISP.h"

#include "camera/drivers/RegisterBlock.h"
#include "camera/drivers/sensor_control.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <iterator>

namespace {

constexpr std::uint32_t ispGpioOffsets[] = {0x200,  0x220,  0x240,  0x260,  0x4000, 0x4004, 0x4008,
                                            0x400C, 0x4010, 0x4014, 0x4018, 0x401C, 0x4020, 0x4024};
constexpr unsigned int clock_gates = 4; // the first pins; their bit is set while they are off

} // namespace

CGPIODriverISP::CGPIODriverISP(const char* name, CObject* parent)
    : CGPIODriver(name, parent, 0, std::size(ispGpioOffsets)) {
    instance = this;
}

bool CGPIODriverISP::RegAccess(bool set, unsigned int gpio, bool value) {
    PELLUM_CHECK_TEXT(ASSERT, "(size_t)gpio < NUM_ELEMENTS(ispGpioOffsets)", PinValid(gpio));
    const RegisterBlock pins(sensor_control);
    const std::uint32_t offset = ispGpioOffsets[gpio];
    const bool isGate = gpio < clock_gates;
    PELLUM_MESSAGE(debugLevel_, "%d[%p], %d, %s\n", gpio,
                   reinterpret_cast<void*>(sensor_control + offset), value, set ? "Set" : "Read");
    if (!set) return ((pins.read(offset) & 1) != 0) != isGate;
    if (isGate)
        pins.set(offset, 1, !value);
    else
        pins.write(offset, value ? sensor_pin_high : 0);
    return true;
}
