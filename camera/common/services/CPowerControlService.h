#pragma once
// Switches those power domains of the ISP that the firmware looks after itself. Nothing is switched
// until the host has told where the power manager's registers are. Any task may call.

#include "camera/common/PooledMutex.h"
#include "camera/common/services/Singleton.h"
#include "pellum/objects/CObject.h"

enum _ePowerDomainId : std::uint32_t {
    PowerDomain_Id_Fiske_START = 0,
    PowerDomain_Id_Fiske_BACK_END = 5, ///< only while the service is enabled
    PowerDomain_Id_Fiske_TARSA = 6,    ///< depth; off unless somebody uses it
    PowerDomain_Id_Fiske_END = 10,
};

class CPowerControlService : public CObject, public Singleton<CPowerControlService> {
  public:
    CPowerControlService(const char* name, CObject* parent) : CObject(name, parent) {
        Publish(this);
    }

    /// The first switches the depth block off. Null is ignored. False: the power manager isn't
    /// there.
    bool SetPMUBaseAddress(void* address);
    void PowerServiceEnable(bool enable) { serviceEnable = enable; }
    bool IsPMUValid() const;

    // An int result is 1 when it is done, 0 when the domain can't be switched.
    virtual int PowerControl(_ePowerDomainId powerDomain, bool on) = 0;
    virtual bool GetPowerStatus(_ePowerDomainId powerDomain) = 0;
    /// After the system has slept, which leaves the depth block on.
    virtual int Resume() = 0;
    /// A domain is on from its first user's coming to its last user's leaving.
    virtual int RegisterDomainClientPriv(_ePowerDomainId powerDomain, bool use) = 0;
    /// Nobody else switches a domain while somebody has locked this.
    PELLUMMUTEX Mutex() const { return mutex_; }

  protected:
    /// Whether the power manager's registers seem to be there. The host may be wrong.
    virtual bool AreRegisters(std::uintptr_t address) = 0;

    void* pPMUAddress = nullptr;
    bool serviceEnable = false;
    PooledMutex mutex_{"mutex_ != (PELLUMMUTEX)0"};

  private:
    int baseCount_ = 0; ///< how often the host has named an address
};
