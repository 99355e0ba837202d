#include "camera/devices/CDeviceDriver.h"

#include "arch/mmio.h"
#include "pellum/check.h"

#include <span>

namespace {
std::uintptr_t address_of(const void* pointer) { return reinterpret_cast<std::uintptr_t>(pointer); }
} // namespace

CDeviceDriver::CDeviceDriver(const char* name, CObject* parent, void* base)
    : CObject(name, parent), baseAddr_(base) {}

CDeviceDriver::CDeviceDriver(const char* name, CObject* parent, void* bank0, void* bank1)
    : CObject(name, parent), bank0Addr_(bank0), bank1Addr_(bank1) {
    UseBank(REGISTER_BANK_SELECTION_0);
}

CDeviceDriver::CDeviceDriver(const char* name, CObject* parent, unsigned long id)
    : CObject(name, parent), id_(id), idBased_(1) {}

int CDeviceDriver::Info() const {
    const PellumPrinter print = Outputter();
    int result = CObject::Info();
    if (baseAddr_ != nullptr) {
        print("  Base addr: %p (bank0 %p, bank1 %p)\n", baseAddr_, bank0Addr_, bank1Addr_);
        result = print("  Register bank in use: %d\n", bankInUse_);
    }
    if (id_ != noId) result = print("  ID: %#08x\n", static_cast<unsigned>(id_));
    return result;
}

void CDeviceDriver::RegisterSettingsLoad(const void* base, const void* table, unsigned long size) {
    PELLUM_CHECK_TEXT(PRE, "addr != 0", table != nullptr, return );
    const std::span rows(static_cast<const sRegisterSetting*>(table),
                         size / sizeof(sRegisterSetting));
    for (const auto [offset, value] : rows)
        arch::write32(address_of(base) + offset, value);
}

void CDeviceDriver::RegisterBankSelect(eRegisterBankSelection bank) {
    PELLUM_CHECK(PRE, bank < REGISTER_BANK_SELECTION_TOTAL, return );
    UseBank(bank);
}

void CDeviceDriver::UseBank(eRegisterBankSelection bank) {
    bankInUse_ = bank;
    baseAddr_ = bank == REGISTER_BANK_SELECTION_0 ? bank0Addr_ : bank1Addr_;
    upperBankInUse_ =
        (baseAddr_ == bank0Addr_) != (address_of(bank1Addr_) > address_of(bank0Addr_));
}
