/*
 * Switches the engine's power domains through the power manager's registers, and carries groups of
 * engine registers across the time without power in saved_. The array on_ records the state that
 * each domain was last brought to, and status reads are checked against it. PowerDown() takes the
 * groups out of use, copies their words and then cuts the power; PowerUp() runs the same path
 * backwards. Without a base address both return false and touch nothing.
 */
#include "neural/Service/PowerControlService/CPowerControlServiceNexoFiske.h"

#include "arch/mmio.h"
#include "arch/processor.h"
#include "kernel/sync/wait.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/misc/time_code.h"

#include <algorithm>

namespace reg = neural::reg;

namespace {

// The barriers keep this read in its place among the accesses around it, which matters when a
// status is polled right after a switch is written.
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

// Takes the address as an argument and only reads there, so a candidate can be tried before
// SetPMUBaseAddress() stores it. One domain that differs from on_ is enough to refuse it.
bool CPowerControlServiceNexoFiske::AreRegisters(std::uintptr_t address) const {
    const arch::IrqMask mask; // the execution loop may be about to switch
    for (std::uint32_t domain = 0; domain < reg::power::domains; ++domain)
        if ((ordered_read(address + reg::power::stride * domain) & reg::power::state_mask) !=
            (on_[domain] ? reg::power::is_on : reg::power::is_off))
            return false;
    return true;
}

bool CPowerControlServiceNexoFiske::HasBase() const {
    if (pPMUAddress_ == 0) NEURAL_TRACE(debugLevel_, "PMU address is not set");
    return pPMUAddress_ != 0;
}

std::uintptr_t CPowerControlServiceNexoFiske::Register(ePowerDomainId domain) const {
    // Domain ids serve as indices: domain 2 lies two strides above the base. A larger id than the
    // last would reach past the power manager's domains and the end of on_.
    PELLUM_CHECK(PRE, domain <= PowerDomain_Id_Fiske_NEXO_SET3);
    return pPMUAddress_ + reg::power::stride * domain;
}

// The low byte has to be 0xFF for a domain recorded as on and 0x00 for one recorded as off. A
// value between, such as 0x0F, fails either way, so a domain has to have settled before this is
// called.
std::uint32_t CPowerControlServiceNexoFiske::CheckedStatus(ePowerDomainId domain) const {
    const std::uint32_t powerstatus = ordered_read(Register(domain));
    if (on_[domain])
        PELLUM_CHECK(ASSERT, 0xFF == (powerstatus & 0xFF));
    else
        PELLUM_CHECK(ASSERT, 0x00 == (powerstatus & 0xFF));
    return powerstatus;
}

bool CPowerControlServiceNexoFiske::GetPowerStatus(ePowerDomainId domain) const {
    PELLUM_CHECK(PRE, mPowerControlServiceCreated);
    if (pPMUAddress_ == 0) return false;
    CheckedStatus(domain);
    NEURAL_TRACE(debugLevel_, "PowerControlGet: Domain: %d status %s", domain,
                 on_[domain] ? "on" : "off");
    return on_[domain];
}

bool CPowerControlServiceNexoFiske::PowerControl(ePowerDomainId domain, bool on) {
    if (pPMUAddress_ == 0) return false;
    const std::uint64_t start = CTraceBuffer::Wanted(debugLevel_) ? IspTimeCodeGet() : 0;
    std::uint32_t status = CheckedStatus(domain);
    NEURAL_TRACE(debugLevel_, "PowerControlSet: Pre-set status: 0x%x, Target %s", status,
                 on ? "True" : "False");
    // A domain that is already as wanted is neither written nor counted, and the call still
    // returns true.
    if (on != on_[domain]) {
        ++(on ? switchedOn_ : switchedOff_);
        arch::write32(Register(domain), on ? reg::power::switch_on : reg::power::switch_off);
        const std::uint32_t wanted = on ? reg::power::is_on : reg::power::is_off;
        // Memory that only looked like the power manager's registers never gets there.
        const kor_time_limit patience(1'000'000);
        while (((status = ordered_read(Register(domain))) & reg::power::state_mask) != wanted)
            PELLUM_CHECK(ASSERT, patience.left() != 0);
        // Recorded only when the register shows the new state, because the next CheckedStatus()
        // compares the hardware with it.
        on_[domain] = on;
    }
    if (!CTraceBuffer::Wanted(debugLevel_)) return true;

    // Whole milliseconds, rounded down: 1999 microseconds show as 1.
    const std::uint32_t used =
        ClockToMicroSecondConvert(static_cast<std::uint32_t>(IspTimeCodeGet() - start)) / 1000;
    NEURAL_TRACE(debugLevel_, "PowerControlSet: Base %p index %d : 0x%x using %d ms",
                 reinterpret_cast<void*>(pPMUAddress_), domain, status, used);
    NEURAL_TRACE(debugLevel_,
                 on ? "PowerControlSet: Domain: %d On %d times, Used %d"
                    : "PowerControlSet: Domain: %d Off %d times, Used %d",
                 domain, on ? switchedOn_ : switchedOff_, used);
    return true;
}

void CPowerControlServiceNexoFiske::SwitchAll(bool on) {
    for (std::uint32_t domain = 0; domain < reg::power::domains; ++domain)
        PowerControl(ePowerDomainId{domain}, on);
}

bool CPowerControlServiceNexoFiske::PowerUp() {
    if (!HasBase()) return false;
    // These calls also compare the registers with on_, so they catch a second PowerUp() as well as
    // hardware that has changed behind the service's back.
    PELLUM_CHECK(PRE, false == GetPowerStatus(PowerDomain_Id_Fiske_NEXO_BASE));
    PELLUM_CHECK(PRE, false == GetPowerStatus(PowerDomain_Id_Fiske_NEXO_SET1));
    PELLUM_CHECK(PRE, false == GetPowerStatus(PowerDomain_Id_Fiske_NEXO_SET2));
    PELLUM_CHECK(PRE, false == GetPowerStatus(PowerDomain_Id_Fiske_NEXO_SET3));
    SwitchAll(true);
    // Row n of saved_ belongs to group n. PowerDown() walks the groups in the same order, so
    // changing one loop alone would restore words into the wrong registers.
    for (const auto* saved = saved_; const reg::SavedGroup& group : reg::saved_groups) {
        for (std::uint32_t i = 0; i < group.words; ++i)
            arch::write32(reg::engine + group.word(i), (*saved)[i]);
        // Control comes after the words, so the group goes into use with its contents already
        // restored.
        arch::write32(reg::engine + group.control, group.in_use);
        ++saved;
    }
    return true;
}

bool CPowerControlServiceNexoFiske::PowerDown() {
    if (!HasBase()) return false;
    PELLUM_CHECK(PRE, true == GetPowerStatus(PowerDomain_Id_Fiske_NEXO_BASE));
    PELLUM_CHECK(PRE, true == GetPowerStatus(PowerDomain_Id_Fiske_NEXO_SET1));
    PELLUM_CHECK(PRE, true == GetPowerStatus(PowerDomain_Id_Fiske_NEXO_SET2));
    PELLUM_CHECK(PRE, true == GetPowerStatus(PowerDomain_Id_Fiske_NEXO_SET3));
    for (auto* saved = saved_; const reg::SavedGroup& group : reg::saved_groups) {
        arch::write32(reg::engine + group.control, 0);
        for (std::uint32_t i = 0; i < group.words; ++i)
            (*saved)[i] = arch::read32(reg::engine + group.word(i));
        ++saved;
    }
    // Has to follow the copying, since the groups' registers don't outlast the power-off.
    SwitchAll(false);
    return true;
}

void CPowerControlServiceNexoFiske::Reset() {
    // The host has switched everything on, while on_ may still say off from before the suspension.
    // Without this the checks in PowerDown() would fail. If no base address is set, PowerDown()
    // gives up and the record rightly stays on.
    std::ranges::fill(on_, true);
    PowerDown();
}
