#pragma once
// Switches those power domains of the ISP that the firmware looks after itself.

#include "pellum/objects/CObject.h"

enum _ePowerDomainId : std::uint32_t {
    PowerDomain_Id_Fiske_START = 0,
    PowerDomain_Id_Fiske_BACK_END = 5,
    PowerDomain_Id_Fiske_END = 10,
};

class CPowerControlService : public CObject {
  public:
    CPowerControlService(const char* name, CObject* parent) : CObject(name, parent) {
        instance = this;
    }
    ~CPowerControlService() override { instance = nullptr; }

    virtual int PowerControl(_ePowerDomainId domain, bool on) = 0; ///< 1: done
    virtual bool GetPowerStatus(_ePowerDomainId domain) = 0;

    static inline CPowerControlService* instance = nullptr;
};
