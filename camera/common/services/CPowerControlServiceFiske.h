#pragma once

#include "camera/common/services/CPowerControlService.h"
#include "camera/common/services/power_registers.h"

#include <array>

class CPowerControlServiceFiske final : public CPowerControlService {
  public:
    CPowerControlServiceFiske(const char* name, CObject* parent);

    /// Waits for the domain to follow, but not for ever.
    int PowerControl(_ePowerDomainId powerDomain, bool on) override;
    bool GetPowerStatus(_ePowerDomainId powerDomain) override;
    int Resume() override;
    int RegisterDomainClientPriv(_ePowerDomainId powerDomain, bool use) override;

  private:
    bool AreRegisters(std::uintptr_t address) override;
    bool CanSwitch(_ePowerDomainId powerDomain) const;
    std::uintptr_t Base() const { return reinterpret_cast<std::uintptr_t>(pPMUAddress); }
    bool IsAsLeft(std::uintptr_t base, _ePowerDomainId powerDomain) const;
    bool Request(_ePowerDomainId powerDomain, bool on) const;
    bool PowerUp(_ePowerDomainId powerDomain);
    bool PowerDown(_ePowerDomainId powerDomain);

    std::array<bool, power_manager::domain_count> domainPowerOn_;
    std::array<std::uint32_t, power_manager::domain_count> domainUserCounts_ = {};
    std::uint32_t powerOnCount_ = 0, powerOffCount_ = 0; ///< for a debugger
};
