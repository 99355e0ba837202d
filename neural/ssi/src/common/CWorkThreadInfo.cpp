#include "neural/ssi/src/common/CWorkThreadInfo.h"

#include "neural/ssi/src/common/check_abort.h"
#include "pellum/port/port.h"

#include <algorithm>

CWorkThreadInfo* CWorkThreadInfo::pInstance = nullptr;

CWorkThreadInfo::CWorkThreadInfo(const char* name, CObject* parent)
    : CObject(name, parent), threadLock(mutexCreate()) {
    if (SOFT_CHECK_TEXT("__null == pInstance", pInstance == nullptr)) pInstance = this;
    SOFT_CHECK_TEXT("((mutexId_t) -1) != threadLock", threadLock != mutexId_Invalid);
}

CWorkThreadInfo::~CWorkThreadInfo() {
    if (SOFT_CHECK(this == pInstance)) pInstance = nullptr;
    mutexDelete(threadLock);
}

CWorkThreadInfo::Entry* CWorkThreadInfo::OwnEntry() {
    const TASK self = pellum::port::self();
    for (Entry& entry : entries_)
        if (entry.core != nullptr && entry.thread == self) return &entry;
    return nullptr;
}

bool CWorkThreadInfo::AddWorkThread(const CWorkTaskCore* pThread, std::uint32_t tag) {
    if (!SOFT_CHECK_TEXT("__null != pThread", pThread != nullptr)) return false;
    const MutexHold hold(threadLock);
    Entry* const unused = std::ranges::find(entries_, nullptr, &Entry::core);
    if (OwnEntry() != nullptr || unused == std::end(entries_)) return false;
    *unused = {pellum::port::self(), pThread, tag};
    return true;
}

bool CWorkThreadInfo::DeleteCurrThread(const CWorkTaskCore* pThread) {
    const MutexHold hold(threadLock);
    Entry* const entry = OwnEntry();
    if (entry == nullptr || entry->core != pThread) return false;
    *entry = {};
    return true;
}
