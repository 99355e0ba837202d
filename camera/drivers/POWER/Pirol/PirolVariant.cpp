/*
 * Works out once, from a strap and boot arguments, how the wide camera and the projector get their
 * 3.3 V, and switches the projector's share to match. The constructor fixes mode_, and AuxiliaryOn
 * and UnusedOff follow it. UnusedOff goes by the power bits, so callers must clear theirs first.
 */
#include "camera/drivers/POWER/Pirol/PirolVariant.h"

#include "camera/drivers/POWER/Pirol/pirol_registers.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/objects/CLogger.h"

using namespace pirol_registers;

namespace {

// The answer is 0 if BootArg writes nothing.
std::uint32_t board_fact(std::size_t bootArgument) {
    std::uint32_t value = 0;
    CEnvironment::instance->BootArg(bootArgument, &value);
    return value;
}

} // namespace

PirolVariant::PirolVariant(const char* name, CObject* parent, CSMBusController* bus,
                           const char* facts, const char* sharedWarning)
    : CPowerSupplyPirol(name, parent, bus) {
    const bool strap = (ReadOneByte(straps) & 1 << 3) != 0;
    const std::uint32_t wish = board_fact(13), build = board_fact(12), config = board_fact(0);
    CLogger::Print(facts, strap, wish, build, config);
    // A wish of 1 or 2 decides by itself; 0 and 3 leave it to the board. With no strap and a
    // config of 0x40000000, bit 30 is 1, so a build of 1 means switched and a build of 0 means
    // regulator.
    const bool switched = strap || config >> 31 != 0 || build == (config >> 30 & 1);
    const auto wished = static_cast<Mode3V3>(wish & 3);
    mode_ = wished == Mode3V3::separate               ? wished
            : wished == Mode3V3::switched || switched ? Mode3V3::switched
                                                      : Mode3V3::regulator;
    if (mode_ != Mode3V3::separate) PELLUM_WARNING(debugLevel_, "%s", sharedWarning);
}

void PirolVariant::AuxiliaryOn() {
    using namespace power_script;
    if (mode_ == Mode3V3::separate)
        Play({put(ldo_20_voltage, 0xD2), put(ldo_20, 1)});
    else
        Play({put(ldo_21, 1)});
    Play({delay(1), put(projector_enable, 0x81), start_clock(2)});
}

void PirolVariant::UnusedOff() {
    using namespace power_script;
    if (mode_ == Mode3V3::separate && !AnyOn(POWER_GROUP_AUXILIARY)) Play({put(ldo_20, 0)});
    if (!AnyOn(POWER_GROUPS_REAR | POWER_GROUP_AUXILIARY)) Play({put(ldo_21, 0)});
}

std::uint64_t PirolVariant::SpecialFn(std::uint64_t code, std::uint64_t, std::uint64_t,
                                      std::uint64_t) {
    constexpr unsigned int dvdd_switch = 2;
    // Only the converter's dump is served; the answer is 0 either way.
    if (code != gpioDrv_.adcDump) return 0;
    CLogger::Print("%s CORVI AVDD:\n", NameGet());
    ChannelsPrint({10, 30, 31});
    CLogger::Print("   DVDD_EN=%d CORVI_SHUTDOWN=%x CORVI_CLK=%x\n", gpioDrv_.GpioRead(dvdd_switch),
                   ResetLine(3), ClockLine(2));
    return 0;
}
