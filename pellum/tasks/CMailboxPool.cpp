#include "pellum/tasks/CMailboxPool.h"

#include "pellum/check.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/mailbox.h"

CMailboxPool* CMailboxPool::instance = nullptr;

CMailboxPool::CMailboxPool(const char* name, CObject* parent, std::size_t maxmbox)
    : CRTOSObjectPool(name, parent) {
    PELLUM_CHECK(PRE, maxmbox > 0);
    queue_ = CQueuePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, queue_ != (PELLUMQUEUE)0);
    Start(1, maxmbox);
    instance = this;
}

CMailboxPool::~CMailboxPool() {
    PELLUM_CHECK(PRE, instance != 0);
    Stop();
    CQueuePool::Instance()->Return(queue_);
    instance = nullptr;
}

int CMailboxPool::Return(MBOX number) {
    PELLUM_CHECK_TEXT(ASSERT, "mailbox <= CRTOSObjectPool::Managed()",
                      number > 0 && static_cast<std::size_t>(number) <= Managed(), return -1);
    PELLUM_CHECK_TEXT(ASSERT, "mheader[mailbox].nesema == NULLSEMA",
                      pellum::mailbox(number).attached() == 0, (void)0);
    return ObjectReturn(number);
}
