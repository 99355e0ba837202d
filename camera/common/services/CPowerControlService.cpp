#include "camera/common/services/CPowerControlService.h"

#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

void CPowerControlService::SetPMUBaseAddress(void* address) {
    if (address == nullptr) return;
    ++baseCount_;
    if (pPMUAddress != nullptr) PELLUM_ERROR(debugLevel_, "PMU address already set %d", baseCount_);
    pPMUAddress = address;
    CLogger::Print("PowerControlSet: pPMUAddress %p\n", address);
    pellum::port::sleep(1);
    CLogger::Print("PowerControlSet: Delay 1ms\n");
    PowerControl(PowerDomain_Id_Fiske_TARSA, false);
}

bool CPowerControlService::IsPMUValid() const {
    PELLUM_MESSAGE(debugLevel_, "IsPMUValid(): add=%p\n", pPMUAddress);
    return pPMUAddress != nullptr;
}
