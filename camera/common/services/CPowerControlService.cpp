#include "camera/common/services/CPowerControlService.h"

#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

bool CPowerControlService::SetPMUBaseAddress(void* address) {
    if (address == nullptr) return true;
    if (!AreRegisters(reinterpret_cast<std::uintptr_t>(address))) {
        PELLUM_ERROR(debugLevel_, "There is no power manager at %p", address);
        return false;
    }
    ++baseCount_;
    const bool wasKnown = pPMUAddress != nullptr;
    if (wasKnown) PELLUM_ERROR(debugLevel_, "PMU address already set %d", baseCount_);
    pPMUAddress = address;
    CLogger::Print("PowerControlSet: pPMUAddress %p\n", address);
    pellum::port::sleep(1);
    CLogger::Print("PowerControlSet: Delay 1ms\n");
    // The depth block is on from the start. Later it is on only while it works.
    if (wasKnown || PowerControl(PowerDomain_Id_Fiske_TARSA, false) == 1) return true;
    pPMUAddress = nullptr;
    return false;
}

bool CPowerControlService::IsPMUValid() const {
    PELLUM_MESSAGE(debugLevel_, "IsPMUValid(): add=%p\n", pPMUAddress);
    return pPMUAddress != nullptr;
}
