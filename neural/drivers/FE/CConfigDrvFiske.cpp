/*
 * Drives the configuration block through a table that gives each source its register offsets, its
 * bits and its interrupt line. Registry calls run under the mutex, while Mask and Unmask go by a
 * count of users. The time code and the timer frequency are read at absolute addresses, not from
 * the driver's base.
 */
#include "neural/drivers/FE/CConfigDrvFiske.h"

#include "neural/drivers/registers.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/tasks/CScopedLock.h"

CConfigDrv* CConfigDrvHxInit(CObject* parent) { return new (std::nothrow) CConfigDrvFiske(parent); }

CConfigDrvFiske::CConfigDrvFiske(CObject* parent)
    : CConfigDrv("FiskeConfigDrv", parent, neural::reg::engine) {}

CConfigDrvFiske::Source& CConfigDrvFiske::At(unsigned source) {
    PELLUM_CHECK(PRE, source < sources);
    return sources_[source];
}

std::uint32_t CConfigDrvFiske::InterruptRegister(unsigned source, Callback callback,
                                                 void* argument) {
    const CScopedLock guard(mutex_);
    return CConfigDrv::InterruptRegister(source, callback, argument);
}

void CConfigDrvFiske::InterruptUnregister(std::uint32_t id) {
    const CScopedLock guard(mutex_);
    const std::uint32_t before = registered_;
    CConfigDrv::InterruptUnregister(id);
    // Only the call that removes the last registration disables the source; an unknown id, or an
    // empty registry, changes nothing here.
    if (before != 0 && registered_ == 0) IRQDisable(0, At(0).mask);
}

void CConfigDrvFiske::IRQSet(unsigned source) { Write(At(source).set, At(source).mask); }

void CConfigDrvFiske::IRQEnable(unsigned source, std::uint32_t bits) {
    const Source& it = At(source);
    Change(it.enable, 0, bits & it.mask);
}

void CConfigDrvFiske::IRQDisable(unsigned source, std::uint32_t bits) {
    const Source& it = At(source);
    Change(it.enable, bits & it.mask, 0);
}

void CConfigDrvFiske::Mask(unsigned source) {
    Source& it = At(source);
    // With 2 users the first call only counts down and the second masks. A count of 0 stays 0
    // instead of wrapping.
    if (it.users == 0 || --it.users != 0) return;
    if (it.line != no_line) CISRManager::Instance()->Mask(it.line);
    IRQDisable(source, it.mask);
}

void CConfigDrvFiske::Unmask(unsigned source) {
    Source& it = At(source);
    if (it.users++ != 0) return;
    IRQEnable(source, it.mask);
    if (it.line != no_line) CISRManager::Instance()->Unmask(it.line);
}

void CConfigDrvFiske::TimeCodeGet(std::uint32_t* low, std::uint32_t* high) const {
    // If high reads 1 and low then wraps to 0, the pair would be 2^32 ticks behind; the second
    // look at high finds 2 and repeats.
    do { // the low word may run over in between
        *high = arch::read32(neural::reg::time_code_high);
        *low = arch::read32(neural::reg::time_code_low);
    } while (arch::read32(neural::reg::time_code_high) != *high);
}

std::uint32_t CConfigDrvFiske::IspTimerFrequency() const {
    return arch::read32(neural::reg::timer_frequency);
}

std::uint32_t CConfigDrvFiske::ClockToMicroSecondConvert(std::uint32_t ticks) const {
    const std::uint32_t frequency = IspTimerFrequency();
    // The register holds ticks a microsecond, so 605 ticks at 6 give 100, rounded down. A
    // frequency of 0 answers 0 and avoids the division.
    return frequency == 0 ? 0 : ticks / frequency;
}
