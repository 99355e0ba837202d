#pragma once
// Four power domains, and the engine's register groups that have to outlast a power-off.

#include "neural/Service/PowerControlService/CPowerControlService.h"
#include "neural/drivers/registers.h"

enum ePowerDomainId : std::uint32_t {
    PowerDomain_Id_Fiske_NEXO_BASE,
    PowerDomain_Id_Fiske_NEXO_SET1,
    PowerDomain_Id_Fiske_NEXO_SET2,
    PowerDomain_Id_Fiske_NEXO_SET3,
};

class CPowerControlServiceNexoFiske final : public CPowerControlService {
  public:
    explicit CPowerControlServiceNexoFiske(CObject* parent)
        : CPowerControlService("PowerControl_Fiske", parent, true) {}

    bool AreRegisters(std::uintptr_t address) const override;
    void Reset() override;
    bool PowerUp() override;
    bool PowerDown() override;

    // Both are false without a register base, and stop the firmware when the domain isn't as it
    // was left.
    bool GetPowerStatus(ePowerDomainId domain) const;
    bool PowerControl(ePowerDomainId domain, bool on);

  private:
    bool HasBase() const;
    std::uintptr_t Register(ePowerDomainId domain) const;
    std::uint32_t CheckedStatus(ePowerDomainId domain) const;
    void SwitchAll(bool on);

    bool on_[neural::reg::power::domains] = {true, true, true, true};
    std::uint32_t saved_[neural::reg::saved_groups.size()][neural::reg::saved_words_max] = {};
};
