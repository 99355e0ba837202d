#include "neural/Service/PowerControlService/CPowerControlServiceNexoFiske.h"

#include "arch/mmio.h"
#include "arch/processor.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/misc/time_code.h"

#include <algorithm>

namespace reg = neural::reg;

namespace {

std::uint32_t ordered_read(std::uintptr_t address) {
    arch::barrier();
    const std::uint32_t value = arch::read32(address);
    arch::barrier();
    return value;
}

} // namespace

CPowerControlService* PowerControlManager(CObject* parent, eChipRevision) {
    return new (std::nothrow) CPowerControlServiceNexoFiske(parent);
}

bool CPowerControlServiceNexoFiske::AreRegisters(std::uintptr_t address) const {
    const arch::IrqMask mask; // the execution loop may be about to switch
    return AreAsLeft(address);
}

bool CPowerControlServiceNexoFiske::AreAsLeft(std::uintptr_t address) const {
    for (std::uint32_t domain = 0; domain < reg::power::domains; ++domain)
        if ((ordered_read(address + reg::power::stride * domain) & reg::power::state_mask) !=
            (on_[domain] ? reg::power::is_on : reg::power::is_off))
            return false;
    return true;
}

bool CPowerControlServiceNexoFiske::HasBase() {
    if (pPMUAddress_ == 0) {
        NEURAL_TRACE(debugLevel_, "PMU address is not set");
        return false;
    }
    if (!AreAsLeft(pPMUAddress_)) ForgetBase();
    return pPMUAddress_ != 0;
}

/// Other memory can look like the registers for a while. Then the engine has been on all the time.
void CPowerControlServiceNexoFiske::ForgetBase() {
    PELLUM_ERROR(debugLevel_, "There is no power manager at %p",
                 reinterpret_cast<void*>(pPMUAddress_));
    pPMUAddress_ = 0;
    std::ranges::fill(on_, true);
}

std::uintptr_t CPowerControlServiceNexoFiske::Register(ePowerDomainId domain) const {
    return pPMUAddress_ + reg::power::stride * domain;
}

/// False when the domain doesn't follow.
bool CPowerControlServiceNexoFiske::PowerControl(ePowerDomainId domain, bool on) {
    constexpr std::uint32_t patience_us = 100'000;
    if (on == on_[domain]) return true;
    NEURAL_TRACE(debugLevel_, "PowerControlSet: Pre-set status: 0x%x, Target %s",
                 ordered_read(Register(domain)), on ? "True" : "False");
    ++(on ? switchedOn_ : switchedOff_);
    arch::write32(Register(domain), on ? reg::power::switch_on : reg::power::switch_off);
    const std::uint64_t start = IspTimeCodeGet();
    const std::uint32_t wanted = on ? reg::power::is_on : reg::power::is_off;
    std::uint32_t status, used_us;
    do {
        used_us = ClockToMicroSecondConvert(static_cast<std::uint32_t>(IspTimeCodeGet() - start));
        status = ordered_read(Register(domain));
        if (used_us > patience_us) return false;
    } while ((status & reg::power::state_mask) != wanted);
    on_[domain] = on;

    NEURAL_TRACE(debugLevel_, "PowerControlSet: Base %p index %d : 0x%x using %d ms",
                 reinterpret_cast<void*>(pPMUAddress_), domain, status, used_us / 1000);
    NEURAL_TRACE(debugLevel_,
                 on ? "PowerControlSet: Domain: %d On %d times, Used %d"
                    : "PowerControlSet: Domain: %d Off %d times, Used %d",
                 domain, on ? switchedOn_ : switchedOff_, used_us / 1000);
    return true;
}

bool CPowerControlServiceNexoFiske::SwitchAll(bool on) {
    for (std::uint32_t domain = 0; domain < reg::power::domains; ++domain) {
        if (PowerControl(ePowerDomainId{domain}, on)) continue;
        ForgetBase();
        return false;
    }
    return true;
}

bool CPowerControlServiceNexoFiske::PowerUp() {
    if (!HasBase() || !SwitchAll(true)) return false;
    RestoreGroups();
    return true;
}

void CPowerControlServiceNexoFiske::RestoreGroups() const {
    for (const auto* saved = saved_; const reg::SavedGroup& group : reg::saved_groups) {
        for (std::uint32_t i = 0; i < group.words; ++i)
            arch::write32(reg::engine + group.word(i), (*saved)[i]);
        arch::write32(reg::engine + group.control, group.in_use);
        ++saved;
    }
}

bool CPowerControlServiceNexoFiske::PowerDown() {
    if (!HasBase()) return false;
    for (auto* saved = saved_; const reg::SavedGroup& group : reg::saved_groups) {
        arch::write32(reg::engine + group.control, 0);
        for (std::uint32_t i = 0; i < group.words; ++i)
            (*saved)[i] = arch::read32(reg::engine + group.word(i));
        ++saved;
    }
    if (SwitchAll(false)) return true;
    RestoreGroups();
    return false;
}

void CPowerControlServiceNexoFiske::Reset() {
    std::ranges::fill(on_, true);
    PowerDown();
}
