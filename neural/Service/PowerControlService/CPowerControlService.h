#pragma once
// Switches the engine on and off. A chip that can't gets the disabled service, which pretends.
// Not thread-safe: the execution loop's task switches, and Reset() comes while that is idle.

#include "neural/common/misc/chip_id.h"
#include "pellum/objects/CObject.h"

class CPowerControlService : public CObject {
  public:
    static CPowerControlService* Create(eChipId chip, eChipRevision revision, CObject* parent);
    CPowerControlService(const char* name, CObject* parent, bool enabled);
    ~CPowerControlService() override;

    /// Whether the power manager's registers seem to be there: ask while the engine is on. The host
    /// names them, and may be wrong.
    virtual bool AreRegisters(std::uintptr_t) const { return true; }
    /// Where they are, mapped. Until then the engine stays on.
    void SetPMUBaseAddress(std::uintptr_t address);

    virtual void Reset(); ///< after a suspension, when the host has switched everything on
    // Whether it has happened.
    virtual bool PowerUp();
    virtual bool PowerDown();
    virtual void PostPowerUp() {}

    static CPowerControlService* instance;

  protected:
    const bool mPowerControlServiceCreated;
    std::uintptr_t pPMUAddress_ = 0;
    std::uint32_t baseSettings_ = 0, switchedOn_ = 0, switchedOff_ = 0;

  private:
    void RequireDisabled() const;
};

/// Builds the service of this hardware generation.
CPowerControlService* PowerControlManager(CObject* parent, eChipRevision revision);
