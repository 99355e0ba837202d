#pragma once
// Which thread serves which work task.

#include "neural/ssi/src/rtxc/system.h"
#include "pellum/objects/CObject.h"

class CWorkTaskCore;

class CWorkThreadInfo final : public CObject {
  public:
    CWorkThreadInfo(const char* name, CObject* parent);
    ~CWorkThreadInfo() override;

    /// Enters the calling thread. False when it is there already, or the table is full.
    bool AddWorkThread(const CWorkTaskCore* pThread, std::uint32_t tag);
    /// False when the calling thread isn't that core's.
    bool DeleteCurrThread(const CWorkTaskCore* pThread);

    static CWorkThreadInfo* pInstance;

  private:
    struct Entry {
        TASK thread;
        const CWorkTaskCore* core; ///< null: unused
        std::uint32_t tag;
    };
    Entry* OwnEntry();

    const mutexId_t threadLock;
    Entry entries_[128] = {};
};
