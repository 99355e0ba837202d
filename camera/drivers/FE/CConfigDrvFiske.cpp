#include "camera/drivers/FE/CConfigDrvFiske.h"

#include "arch/saturate.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/FE/config_registers.h"
#include "camera/drivers/FE/sif_registers.h"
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

void override_requests(std::uintptr_t address, bool enable, unsigned char value, bool enable2,
                       unsigned char value2) {
    RegisterBlock(address).change(0, override_values.mask() | override_enables.mask(),
                                  override_values(value, value2) |
                                      override_enables(enable ? ~0u : 0, enable2 ? ~0u : 0));
}

fe::FieldBlock interface_queues(unsigned long index) {
    PELLUM_CHECK_TEXT(ASSERT, "index < sizeof(offset)/sizeof(offset[0])", index < fe::sif::count);
    return fe::FieldBlock(fe::sif::queues + fe::sif::layout(ChipRevGet()).stride * index);
}

} // namespace

CConfigDrv* CConfigDrvHxInit(CObject* parent) {
    return new (std::nothrow)
        CConfigDrvFiske("FiskeConfigDrv", parent, reinterpret_cast<void*>(isp_config::base));
}

CConfigDrvFiske::CConfigDrvFiske(const char* name, CObject* parent, void* registers)
    : CConfigDrv(name, parent, registers) {
    RegisterLines();
    Reset();
}

CConfigDrvFiske::~CConfigDrvFiske() {
    UnregisterLines();
    TimerConfig(false, mode_at_rest);
    RegisterBlock(front_end).set(front_end_reset, front_end_blocks);
    pellum::port::sleep(1);
    RegisterBlock(front_end).write(front_end_reset, 0);
    pellum::port::sleep(1);
}

int CConfigDrvFiske::Reset() {
    TimerConfig(true, six_megahertz);
    Registers().set(isp_config::control, control_on);
    Registers().write(back_end_input, first_input);
    RegisterBlock(front_end).change(front_end_control, front_end_mode, front_end_running);
    return 0;
}

// --- time ----------------------------------------------------------------------------------------

void CConfigDrvFiske::TimerConfig(bool enable, unsigned char mode) {
    Registers().change(timer_config, timer_enable | timer_divider,
                       (enable ? timer_enable : 0) | mode);
}

std::uint32_t CConfigDrvFiske::TimerMode() const {
    return Registers().read(timer_config) & timer_divider;
}

void CConfigDrvFiske::TimeCodeGet(unsigned int* low, unsigned int* high) const {
    do { // again when the low word has run over in between
        *high = Registers().read(time_code_high);
        *low = Registers().read(time_code_low);
    } while (Registers().read(time_code_high) != *high);
    if (const std::uint32_t mode = TimerMode(); mode != six_megahertz)
        PELLUM_ERROR(debugLevel_, "Isp TimerConfig invalid! %x\n", mode);
}

void CConfigDrvFiske::IspClockOff() { Registers().change(timer_config, timer_enable, 0); }

std::uint32_t CConfigDrvFiske::ClockToMicroSecondConvert(unsigned int ticks) {
    const float nanoseconds = 1e9f / static_cast<float>(IspTimestampFrequency());
    return arch::saturate<std::uint32_t>(static_cast<float>(ticks) * nanoseconds / 1000);
}

std::uint32_t CConfigDrvFiske::IspTimestampFrequency() { return reference_clock >> TimerMode(); }
std::uint32_t CConfigDrvFiske::IspTimerFrequency() { return reference_clock; }
std::uint32_t CConfigDrvFiske::IspSMBFrequency() { return reference_clock; }
std::uint32_t CConfigDrvFiske::SensorInputClockGet() { return sensor_clock; }

// --- the memory bus ------------------------------------------------------------------------------

std::uint32_t CConfigDrvFiske::AXIWFEError() const {
    return Registers().acknowledge(front_end_errors);
}
std::uint32_t CConfigDrvFiske::AXIWFEError2() const {
    return Registers().acknowledge(more_front_end_errors);
}
std::uint32_t CConfigDrvFiske::AXIWBEError() const {
    return Registers().acknowledge(back_end_errors);
}

void CConfigDrvFiske::SensorInterfaceQChainSet(unsigned long index, unsigned long long value) {
    const fe::FieldBlock queues = interface_queues(index);
    queues.write(fe::sif::queue_chain, static_cast<std::uint32_t>(value));
    queues.write(fe::sif::queue_chain + 4, static_cast<std::uint32_t>(value >> 32));
}

void CConfigDrvFiske::SIFLatencyToleranceFactorSet(unsigned long index, unsigned long factor) {
    constexpr std::uint32_t unit = 0x100000;
    interface_queues(index).put(fe::sif::layout(ChipRevGet()).latency_tolerance, fe::sif::tolerance,
                                factor != 0 ? static_cast<std::uint32_t>(unit / factor) : 0);
}

void CConfigDrvFiske::SispBWROverride(bool enable, unsigned char value, bool enable2,
                                      unsigned char value2) {
    override_requests(bandwidth_override, enable, value, enable2, value2);
}

void CConfigDrvFiske::SispLTROverride(bool enable, unsigned char value, bool enable2,
                                      unsigned char value2) {
    override_requests(latency_override, enable, value, enable2, value2);
}
