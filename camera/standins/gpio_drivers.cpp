// The power chip's converter isn't read yet.

#include "arch/mmio.h"
#include "camera/drivers/GPIO/CGPIODriverISP.h"
#include "camera/drivers/GPIO/CGPIODriverPirol.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/sensor_control.h"
#include "pellum/check.h"

namespace {

constexpr unsigned int isp_pins = 14, clock_gates = 4;
constexpr std::uint32_t gate_closed = 1, output_high = 0x41;

std::uintptr_t isp_register(unsigned int pin) {
    PELLUM_CHECK_TEXT(ASSERT, "(size_t)gpio < NUM_ELEMENTS(ispGpioOffsets)", pin < isp_pins);
    return sensor_control +
           (pin < clock_gates ? 0x200 + 0x20 * pin : 0x4000 + 4 * (pin - clock_gates));
}

constexpr unsigned short pirol_registers[] = {
    0x900, 0x902, 0x904, 0x906, 0x908, 0x90A, 0x910, 0x912, 0x914, 0x916, 0x91C, 0x302, 0x303,
    0x304, 0x305, 0x306, 0x307, 0x308, 0x309, 0x30A, 0x30B, 0x30C, 0x30D, 0x30E, 0x311, 0x314,
};
constexpr unsigned int pirol_switches = 11; // the others are regulators
constexpr unsigned char switch_driven = 0x80;

} // namespace

CGPIODriverISP::CGPIODriverISP(const char* name, CObject* parent)
    : CGPIODriver(name, parent, 0, isp_pins) {
    instance = this;
}

bool CGPIODriverISP::GpioSet(unsigned int pin, bool level) {
    const std::uintptr_t address = isp_register(pin);
    if (pin < clock_gates)
        arch::write32(address, (arch::read32(address) & ~gate_closed) | (level ? 0 : gate_closed));
    else
        arch::write32(address, level ? output_high : 0);
    return true;
}

bool CGPIODriverISP::GpioRead(unsigned int pin) {
    const bool bit = arch::read32(isp_register(pin)) & 1;
    return pin < clock_gates ? !bit : bit;
}

CGPIODriverPirol::CGPIODriverPirol(const char* name, CObject* parent,
                                   CSMBusController* smb_interface)
    : CGPIODriver(name, parent, 0, std::size(pirol_registers)) {
    PELLUM_CHECK(ASSERT, smb_interface);
    IOControllerSet(smb_interface);
    instance = this;
}

unsigned short CGPIODriverPirol::RegisterOf(unsigned int pin) {
    PELLUM_CHECK_TEXT(ASSERT, "GpioValid(gpio)", PinValid(pin));
    return pirol_registers[pin];
}

bool CGPIODriverPirol::GpioSet(unsigned int pin, bool level) {
    const auto value =
        static_cast<unsigned char>(level | (pin < pirol_switches ? switch_driven : 0));
    ioCtrl_->Write(chipAddress, RegisterOf(pin), value, CIOController::defaultTimeout);
    return true;
}

bool CGPIODriverPirol::GpioRead(unsigned int pin) {
    const unsigned short reg = RegisterOf(pin);
    const unsigned char address[] = {static_cast<unsigned char>(reg >> 8),
                                     static_cast<unsigned char>(reg)};
    unsigned char value = 0;
    ioCtrl_->Read(chipAddress, address, sizeof(address), &value, 1, CIOController::defaultTimeout);
    return value & 1;
}
