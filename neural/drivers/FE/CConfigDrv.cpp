/*
 * Creates the one driver on demand and keeps interrupt registrations in two linked lists, free and
 * used, so that registering allocates nothing. The list code takes no lock itself; the derived
 * class holds mutex_ around it.
 */
#include "neural/drivers/FE/CConfigDrv.h"

#include "pellum/objects/CRoot.h"

CConfigDrv* CConfigDrv::instance = nullptr;

CConfigDrv* CConfigDrv::Instance(CObject* parent) {
    if (instance == nullptr)
        instance = CConfigDrvHxInit(parent != nullptr ? parent : CRoot::Instance());
    PELLUM_CHECK(ASSERT, instance);
    return instance;
}

CConfigDrv::~CConfigDrv() { instance = nullptr; }

std::uint32_t CConfigDrv::InterruptRegister(unsigned source, Callback callback, void* argument) {
    Registration* const record = free_;
    if (source != 0 || record == nullptr) return 0;
    free_ = record->next;
    *record = {record->id, callback, argument, used_};
    used_ = record;
    ++registered_;
    return record->id;
}

void CConfigDrv::InterruptUnregister(std::uint32_t id) {
    // Bits 8-15 of an id name its source: 0x0103 belongs to source 1 and fails the check.
    const std::uint32_t source = id >> 8 & 0xff;
    PELLUM_CHECK(PRE, source == 0, return );
    for (Registration** link = &used_; *link != nullptr; link = &(*link)->next) {
        Registration* const record = *link;
        if (record->id != id) continue;
        *link = record->next;
        record->next = free_;
        free_ = record;
        --registered_;
        return;
    }
}
