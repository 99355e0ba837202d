/*
 * Starts the port layer, creates the queues and mailboxes, and then builds the pools with the
 * counts from profile. The order matters: the timer pool and guard_tree both acquire a mutex from
 * the resource pool, so that one is built before them.
 */
#include "pellum/tasks/pools.h"

#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CObjectTree.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CMailboxPool.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTaskPool.h"
#include "pellum/tasks/CTimerPool.h"
#include "pellum/tasks/mailbox.h"

namespace pellum {

namespace {

template <typename Pool, typename Count>
void build(const char* name, CObject* parent, Count count) {
    pellum::create<Pool>("pool != 0", name, parent, count);
}

void guard_tree() {
    const PELLUMMUTEX tree_resource = CResourcePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, tree_resource != (PELLUMMUTEX)0);
    CObjectTree::Initialize(port::lock, port::unlock, tree_resource);
}

} // namespace

void start_pools(CObject* parent) {
    const PoolCounts& counts = profile.pools;
    port::start(counts);
    // The arrays come before the pools that hand out numbers into them.
    create_queues(counts.queues);
    create_mailboxes(counts.mailboxes);

    build<CQueuePool>("QueuePool", parent, counts.queues);
    build<CMailboxPool>("MailboxPool", parent, counts.mailboxes);
    build<CResourcePool>("ResourcePool", parent, counts.resources);
    // Takes one mutex out of the resource pool for good, so one less is left for everybody else.
    guard_tree();
    build<CSemaphorePool>("SemaphorePool", parent, counts.semaphores);
    build<CSignalPool>("SignalPool", parent, counts.signals);
    build<CTimerPool>("TimerPool", parent, counts.timers);
    build<CTaskPool>("TaskPool", parent, static_cast<int>(counts.tasks));
}

} // namespace pellum
