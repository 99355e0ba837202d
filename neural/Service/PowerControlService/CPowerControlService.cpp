/*
 * Picks the power service that fits the chip and keeps it in a static pointer. A chip that can
 * switch gets the object that PowerControlManager() builds; the others get this base class with
 * its flag off, whose switching calls report success and touch no hardware. SetPMUBaseAddress()
 * gives a switching service the registers that it works on.
 */
#include "neural/Service/PowerControlService/CPowerControlService.h"

#include "kernel/sync/wait.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "pellum/objects/CLogger.h"

CPowerControlService* CPowerControlService::instance = nullptr;

CPowerControlService* CPowerControlService::Create(eChipId chip, eChipRevision revision,
                                                   CObject* parent) {
    PELLUM_CHECK_TEXT(ASSERT, "instance == __null", instance == nullptr);
    // Chip 10 can switch from a nonzero revision on: (10, 0) gets the dummy, (10, 1) the real
    // service, and chip 12 the real one in any revision.
    const bool switchable = chip == 12 || (chip == 10 && revision != 0);
    instance = switchable ? PowerControlManager(parent, revision)
                          : new (std::nothrow) CPowerControlService("dummy", parent, false);
    return instance;
}

CPowerControlService::CPowerControlService(const char* name, CObject* parent, bool enabled)
    : CObject(name, parent), mPowerControlServiceCreated(enabled) {}

CPowerControlService::~CPowerControlService() { instance = nullptr; }

void CPowerControlService::SetPMUBaseAddress(std::uintptr_t address) {
    constexpr std::int64_t settle_us = 1000;
    if (!mPowerControlServiceCreated) return;
    if (address == 0) return NEURAL_TRACE(debugLevel_, "pmusAdress is NULL");
    ++baseSettings_;
    // A second address is logged as an error but still replaces the first.
    if (pPMUAddress_ != 0) PELLUM_ERROR(debugLevel_, "PMU address already set %d", baseSettings_);
    pPMUAddress_ = address;
    const auto* const shown = reinterpret_cast<const void*>(address);
    NEURAL_TRACE(debugLevel_, "PowerControlSet: pAddr=%p", shown);
    KOR_scheduler_pause(settle_us);
    NEURAL_TRACE(debugLevel_, "PowerControlSet: Delay 1ms, pPMUAddress %p", shown);
}

void CPowerControlService::RequireDisabled() const {
    if (mPowerControlServiceCreated) PELLUM_ERROR(debugLevel_, "should be overloaded!");
    PELLUM_CHECK(ASSERT, !mPowerControlServiceCreated);
}

void CPowerControlService::Reset() { RequireDisabled(); }

bool CPowerControlService::PowerUp() {
    RequireDisabled();
    return true;
}

bool CPowerControlService::PowerDown() {
    RequireDisabled();
    return true;
}
