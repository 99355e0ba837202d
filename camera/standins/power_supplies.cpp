// They switch all cameras at once, on the caller's task, and wait for no supply to settle.

#include "arch/mmio.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/POWER/AltPower/CPowerSupplyAlt.h"
#include "camera/drivers/POWER/Pirol/CPowerSupplyPirol.h"
#include "camera/drivers/sensor_control.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/check.h"
#include "pellum/link/CEnvironment.h"

#include <new>

namespace {

constexpr unsigned long pirol_id = 0x2462;
constexpr unsigned char pirol_identity_register[] = {0x03, 0x60}, pirol_identity = 0x42;
/// The pins of the cameras' regulators, then of the switches behind them.
constexpr unsigned int pirol_supplies[] = {11, 12, 13, 14, 15, 16, 17, 18, 19,
                                           20, 21, 0,  1,  2,  3,  4,  5};

void run_sensors(bool on) {
    for (unsigned long ch = 0; ch < ISP_CAMERA_CHANNEL_TOT; ++ch) {
        arch::write32(sensor_control + CSystemConfigurator::GetDeviceSensorClockMap(ch), !on);
        arch::write32(sensor_control + CSystemConfigurator::GetDeviceSensorResetMap(ch), on);
    }
}

} // namespace

CPowerSupply::CPowerSupply(const char* name, CObject* parent, unsigned long id)
    : CDeviceDriver(name, parent, id) {
    instance = this;
}

int CPowerSupply::Reset() {
    CmdInit(true);
    return 0;
}

void CPowerSupply::TurnOnAllRail() {
    SupplyAll(true);
    run_sensors(true);
}

void CPowerSupply::TurnOffAllRail() {
    run_sensors(false);
    SupplyAll(false);
}

CPowerSupply* CPowerSupplyPirol::IsAttached(CSMBusController* bus, const char* name,
                                            CObject* parent) {
    unsigned char identity[2] = {};
    if (bus->Read(CGPIODriverPirol::chipAddress, pirol_identity_register, 2, identity,
                  sizeof(identity), bus->defaultTimeout) != SMB_OK ||
        identity[0] != pirol_identity) {
        bus->CounterAdd(-1u); // that was no error of the bus's
        return nullptr;
    }
    CPowerSupply* const hDriver = new (std::nothrow) CPowerSupplyPirol(name, parent, bus);
    PELLUM_CHECK(ASSERT, hDriver != 0);
    hDriver->Init();
    return hDriver;
}

CPowerSupplyPirol::CPowerSupplyPirol(const char* name, CObject* parent, CSMBusController* bus)
    : CPowerSupply(name, parent, pirol_id),
      gpioDrv_(new (std::nothrow) CGPIODriverPirol("GPIODrvPirol", this, bus)) {
    PELLUM_CHECK_TEXT(ASSERT, "gpioDrv", gpioDrv_ != nullptr);
}

CPowerSupplyPirol::~CPowerSupplyPirol() {
    TurnOffAllRail();
    delete gpioDrv_;
}

void CPowerSupplyPirol::SupplyAll(bool on) {
    for (const unsigned int pin : pirol_supplies)
        gpioDrv_->GpioSet(pin, on);
}

CPowerSupply* CPowerSupplyAlt::IsAttached(CSMBusController*, const char* name, CObject* parent) {
    const std::uint32_t board = CEnvironment::instance->PlatformIdGet();
    if (!(board >= 167 && board <= 170) && !(board >= 180 && board <= 183)) return nullptr;
    CPowerSupply* const hDriver = new (std::nothrow) CPowerSupplyAlt(name, parent);
    PELLUM_CHECK(ASSERT, hDriver != 0);
    return hDriver;
}
