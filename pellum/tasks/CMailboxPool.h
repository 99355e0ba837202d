#pragma once
// Mailboxes for commands.

#include "pellum/tasks/CRTOSObjectPool.h"

class CMailboxPool final : public CRTOSObjectPool {
  public:
    CMailboxPool(const char* name, CObject* parent, std::size_t maxmbox);
    ~CMailboxPool() override;
    int Return(MBOX number); ///< with no event attached any more
    static CMailboxPool* Instance() { return instance; }
    static CMailboxPool* instance;
};
