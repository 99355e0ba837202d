#include "camera/common/services/CPowerControlServiceFiske.h"

#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/FE/config_registers.h"
#include "camera/drivers/RegisterBlock.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/objects/CLogger.h"

static_assert(PowerDomain_Id_Fiske_BACK_END == power_manager::back_end &&
              PowerDomain_Id_Fiske_TARSA == power_manager::depth);

CPowerControlServiceFiske::CPowerControlServiceFiske(const char* name, CObject* parent)
    : CPowerControlService(name, parent) {
    domainPowerOn_.fill(true);
    DbgLevelSet(30);
}

bool CPowerControlServiceFiske::CanSwitch(_ePowerDomainId powerDomain) const {
    if (!IsPMUValid() || (powerDomain == PowerDomain_Id_Fiske_BACK_END && !serviceEnable))
        return false;
    PELLUM_CHECK(ASSERT, powerDomain >= PowerDomain_Id_Fiske_START &&
                             powerDomain < PowerDomain_Id_Fiske_END);
    return powerDomain < power_manager::domain_count;
}

bool CPowerControlServiceFiske::AreRegisters(std::uintptr_t address) {
    constexpr std::size_t size = power_manager::control(power_manager::domain_count);
    if (address % sizeof(std::uint32_t) != 0 || CMMU::MapDevice(address, size) != address)
        return false;
    const CScopedLock guard(mutex_);
    return IsAsLeft(address, PowerDomain_Id_Fiske_BACK_END) &&
           IsAsLeft(address, PowerDomain_Id_Fiske_TARSA);
}

bool CPowerControlServiceFiske::IsAsLeft(std::uintptr_t base, _ePowerDomainId powerDomain) const {
    using namespace power_manager;
    return (arch::read32(base + control(powerDomain)) & state_bits) ==
           (domainPowerOn_[powerDomain] ? state_on : state_off);
}

/// False when the domain doesn't follow.
bool CPowerControlServiceFiske::Request(_ePowerDomainId powerDomain, bool on) const {
    using namespace power_manager;
    constexpr unsigned patient_reads = 1000;
    constexpr std::uint64_t patience = 1000 * ISP_TIME_CODES_PER_MS;
    const std::uintptr_t address = Base() + control(powerDomain);
    const std::uint64_t start = IspTimeCodeGet();
    arch::write32(address, on ? request_on : request_off);
    for (unsigned reads = 1;; ++reads) {
        const bool isLate = IspTimeCodeGet() - start > patience;
        if ((arch::read32(address) & state_bits) == (on ? state_on : state_off)) return true;
        if (reads == patient_reads)
            CLogger::Print("PowerControlSet: slow %s,  Failed with %d ms\n",
                           on ? "bootup" : "shutdown", reads);
        if (isLate) break;
    }
    PELLUM_ERROR(debugLevel_, "Domain %d doesn't follow", powerDomain);
    return false;
}

bool CPowerControlServiceFiske::PowerUp(_ePowerDomainId powerDomain) {
    ++powerOnCount_;
    if (!Request(powerDomain, true)) return false;
    if (powerDomain == PowerDomain_Id_Fiske_BACK_END) {
        // A wake-up loads the core also while it has no power, and then believes it loaded.
        CISPBESProcDrvFiske::staticWarpM3Loaded = false;
        CISPBESProcDrvFiske::LoadWarpM3();
    }
    RegisterBlock(isp_config::base).set(isp_config::control, isp_config::control_on);
    if (powerDomain != PowerDomain_Id_Fiske_TARSA) return true;
    arch::write32(power_manager::depth_smmu, 1);
    PELLUM_MESSAGE(debugLevel_, "PowerControl: Tarsa SMMU addr 0x%zx", power_manager::depth_smmu);
    return true;
}

bool CPowerControlServiceFiske::PowerDown(_ePowerDomainId powerDomain) {
    ++powerOffCount_;
    if (!Request(powerDomain, false)) return false;
    if (powerDomain == PowerDomain_Id_Fiske_BACK_END) CISPBESProcDrvFiske::StopWarpM3();
    return true;
}

int CPowerControlServiceFiske::PowerControl(_ePowerDomainId powerDomain, bool on) {
    // A disabled service still switches on what it has switched off.
    const bool owed = on && IsPMUValid() && powerDomain == PowerDomain_Id_Fiske_BACK_END &&
                      !domainPowerOn_[powerDomain];
    if (!owed && !CanSwitch(powerDomain)) return 0;
    const CScopedLock guard(mutex_);
    const std::uintptr_t address = Base() + power_manager::control(powerDomain);
    PELLUM_MESSAGE(debugLevel_, "PowerControlSet: Pre-set status: 0x%x, Target %s",
                   arch::read32(address), on ? "True" : "False");
    PELLUM_MESSAGE(debugLevel_, "base=%p, offset=0x%x\n", pPMUAddress,
                   static_cast<unsigned>(power_manager::control(powerDomain)));

    std::uint64_t took = 0;
    // A sleep or a late answer may have changed it meanwhile.
    if (on != domainPowerOn_[powerDomain] || !IsAsLeft(Base(), powerDomain)) {
        const std::uint64_t start = IspTimeCodeGet();
        if (!(on ? PowerUp(powerDomain) : PowerDown(powerDomain))) return 0;
        domainPowerOn_[powerDomain] = on;
        took = IspTimeCodeGet() - start;
    }
    PELLUM_MESSAGE(debugLevel_, "PowerControlSet: Base %p index %d : 0x%x using %fms", pPMUAddress,
                   powerDomain, arch::read32(address),
                   static_cast<double>(took) / ISP_TIME_CODES_PER_MS);
    return 1;
}

bool CPowerControlServiceFiske::GetPowerStatus(_ePowerDomainId powerDomain) {
    if (!CanSwitch(powerDomain)) return false;
    const CScopedLock guard(mutex_);
    const bool on = domainPowerOn_[powerDomain] && IsAsLeft(Base(), powerDomain);
    if (debugLevel_ >= 30)
        CLogger::Log("PowerControlGet: Domain: %d status %s", powerDomain, on ? "on" : "off");
    return on;
}

int CPowerControlServiceFiske::RegisterDomainClientPriv(_ePowerDomainId powerDomain, bool use) {
    if (!CanSwitch(powerDomain)) return 0;
    const CScopedLock guard(mutex_);
    std::uint32_t& users = domainUserCounts_[powerDomain];
    PELLUM_CHECK_TEXT(ASSERT, "domainUserCounts_[powerDomain]>0", use || users > 0);
    if (use ? users++ == 0 : --users == 0) PowerControl(powerDomain, use);
    return 1;
}

int CPowerControlServiceFiske::Resume() {
    const CScopedLock guard(mutex_);
    domainPowerOn_[PowerDomain_Id_Fiske_TARSA] = true;
    return PowerControl(PowerDomain_Id_Fiske_TARSA, false);
}
