#include "camera/drivers/FE/CConfigDrv.h"

#include "pellum/check.h"
#include "pellum/objects/CRoot.h"

#include <atomic>
#include <numeric>

CConfigDrv::Source::Source() { std::iota(next.begin(), next.end(), none); }

CConfigDrv::CConfigDrv(const char* name, CObject* parent, void* base)
    : CDeviceDriver(name, parent, base) {
    instance = this;
}

CConfigDrv::~CConfigDrv() {
    for (std::size_t i = 0; i < maskCount.size(); ++i)
        PELLUM_CHECK(ASSERT, maskCount[i] == 0);
    if (instance == this) instance = nullptr;
}

CConfigDrv* CConfigDrv::Instance(CObject* parent) {
    if (instance == nullptr)
        instance = CConfigDrvHxInit(parent != nullptr ? parent : CRoot::Instance());
    PELLUM_CHECK(ASSERT, instance);
    return instance;
}

int CConfigDrv::ISRCallbackWithSource(void* driver, unsigned int line) {
    static_cast<CConfigDrv*>(driver)->ServiceRoutine(static_cast<int>(line));
    return 1;
}

int CConfigDrv::InterruptRegister(eQispInterruptSource source, Callback callback, void* context) {
    PELLUM_CHECK(PRE, (size_t)source < INTERRUPT_SRC_TOTAL, return 0);
    Source& lists = sources_[source];
    const Index index = lists.free;
    if (index == none) return 0;
    lists.free = lists.next[index - 1];
    lists.entries[index - 1] = {callback, context};
    lists.next[index - 1] = lists.registered;
    // The interrupt may walk the list at any time: the entry is whole before it is linked.
    std::atomic_signal_fence(std::memory_order_release);
    lists.registered = index;
    return static_cast<int>(source << 8 | index);
}

void CConfigDrv::InterruptUnregister(int id) {
    PELLUM_CHECK(PRE, ID_GET_SOURCE(id) < INTERRUPT_SRC_TOTAL, return );
    PELLUM_CHECK_TEXT(PRE, "ID_GET_REGISTERED_INDEX(id) < ISR_CALLBACK_MAX_ENTRIES",
                      ID_GET_REGISTERED_INDEX(id) <= ISR_CALLBACK_MAX_ENTRIES, return );
    Source& lists = sources_[ID_GET_SOURCE(id)];
    Index* link = &lists.registered;
    while (*link != none && *link != ID_GET_REGISTERED_INDEX(id))
        link = &lists.next[*link - 1];
    const Index index = *link;
    if (index == none) return;
    *link = lists.next[index - 1];
    std::atomic_signal_fence(std::memory_order_release);
    lists.next[index - 1] = lists.free;
    lists.free = index;
}

void CConfigDrv::Dispatch(eQispInterruptSource source, std::uint32_t status) const {
    const Source& lists = sources_[source];
    for (Index index = lists.registered; index != none; index = lists.next[index - 1]) {
        const Entry& entry = lists.entries[index - 1];
        entry.callback(entry.context, status, source);
    }
}
