#include "camera/drivers/FE/CConfigDrvFiske.h"

#include "arch/mmio.h"
#include "arch/saturate.h"
#include "camera/drivers/FE/config_registers.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <new>

using namespace isp_config;

namespace {

constexpr unsigned char six_megahertz = 2; // the mode that everybody's arithmetic counts on
constexpr unsigned char mode_at_rest = 1;
constexpr std::uint32_t sensor_clock = 12'000'000; // what the sensors' tables are made for
constexpr std::uint32_t first_input = 0x1A;
constexpr std::uint32_t front_end_mode = 3, front_end_running = 2;
constexpr std::uint32_t front_end_blocks = 0x7FCFF800;

void change(std::uintptr_t address, std::uint32_t mask, std::uint32_t value) {
    arch::write32(address, (arch::read32(address) & ~mask) | (value & mask));
}

} // namespace

CConfigDrv* CConfigDrvHxInit(CObject* parent) {
    return new (std::nothrow)
        CConfigDrvFiske("FiskeConfigDrv", parent, reinterpret_cast<void*>(isp_config::base));
}

CConfigDrvFiske::CConfigDrvFiske(const char* name, CObject* parent, void* registers)
    : CConfigDrv(name, parent, registers) {
    Reset();
}

CConfigDrvFiske::~CConfigDrvFiske() {
    TimerConfig(false, mode_at_rest);
    change(front_end + front_end_reset, front_end_blocks, front_end_blocks);
    pellum::port::sleep(1);
    arch::write32(front_end + front_end_reset, 0);
    pellum::port::sleep(1);
}

int CConfigDrvFiske::Reset() {
    TimerConfig(true, six_megahertz);
    change(At(control), control_on, control_on);
    arch::write32(At(input_select), first_input);
    change(front_end + front_end_control, front_end_mode, front_end_running);
    return 0;
}

// --- time ----------------------------------------------------------------------------------------

void CConfigDrvFiske::TimerConfig(bool enable, unsigned char mode) {
    change(At(timer_config), timer_enable | timer_divider, (enable ? timer_enable : 0) | mode);
}

std::uint32_t CConfigDrvFiske::TimerMode() const {
    return arch::read32(At(timer_config)) & timer_divider;
}

void CConfigDrvFiske::TimeCodeGet(unsigned int* low, unsigned int* high) const {
    do { // again when the low word has run over in between
        *high = arch::read32(At(time_code_high));
        *low = arch::read32(At(time_code_low));
    } while (arch::read32(At(time_code_high)) != *high);
    if (const std::uint32_t mode = TimerMode(); mode != six_megahertz)
        PELLUM_ERROR(debugLevel_, "Isp TimerConfig invalid! %x\n", mode);
}

void CConfigDrvFiske::IspClockOff() { change(At(timer_config), timer_enable, 0); }

std::uint32_t CConfigDrvFiske::ClockToMicroSecondConvert(unsigned int ticks) {
    const float nanoseconds = 1e9f / static_cast<float>(IspTimestampFrequency());
    return arch::saturate<std::uint32_t>(static_cast<float>(ticks) * nanoseconds / 1000);
}

std::uint32_t CConfigDrvFiske::IspTimestampFrequency() { return reference_clock >> TimerMode(); }
std::uint32_t CConfigDrvFiske::IspTimerFrequency() { return reference_clock; }
std::uint32_t CConfigDrvFiske::IspSMBFrequency() { return reference_clock; }
std::uint32_t CConfigDrvFiske::SensorInputClockGet() { return sensor_clock; }
