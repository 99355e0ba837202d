/*
 * Builds the pools and takes them down again in the opposite order. The kernel's tables come
 * first, sized by the profile's counts. Once the resource pool stands, it gives the mutex that
 * guards the object tree, so the pools before it are built while that lock isn't installed yet.
 */
#include "pellum/pools.h"

#include "pellum/CMailboxPool.h"
#include "pellum/CObjectTree.h"
#include "pellum/CQueuePool.h"
#include "pellum/CResourcePool.h"
#include "pellum/CSemaphorePool.h"
#include "pellum/CSignalPool.h"
#include "pellum/CTaskPool.h"
#include "pellum/CTimerPool.h"
#include "pellum/check.h"
#include "pellum/mailbox.h"
#include "pellum/port/port.h"

#include <new>

namespace pellum {

namespace {

template <typename Pool, typename Count>
void build(const char* name, CObject* parent, Count count) {
    Pool* const pool = new (std::nothrow) Pool(name, parent, count);
    PELLUM_CHECK(ASSERT, pool != 0);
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
    create_queues(counts.queues);
    create_mailboxes(counts.mailboxes);

    build<CQueuePool>("QueuePool", parent, counts.queues);
    build<CMailboxPool>("MailboxPool", parent, counts.mailboxes);
    build<CResourcePool>("ResourcePool", parent, counts.resources);
    // Stands directly behind the resource pool, which it needs, so that all later pools are built
    // under the lock.
    guard_tree();
    build<CSemaphorePool>("SemaphorePool", parent, counts.semaphores);
    build<CSignalPool>("SignalPool", parent, counts.signals);
    build<CTimerPool>("TimerPool", parent, counts.timers);
    build<CTaskPool>("TaskPool", parent, static_cast<int>(counts.tasks));
}

void stop_pools() {
    delete CTaskPool::Instance();
    delete CTimerPool::Instance();
    delete CSignalPool::Instance();
    delete CSemaphorePool::Instance();
    // The handle is read before Initialize() is given 0 in its place. The tree must let go of the
    // lock before the mutex returns to its pool, or the deletions below could use a mutex that is
    // no longer held for the tree.
    const PELLUMMUTEX tree_resource = CObjectTree::mutexHandle;
    CObjectTree::Initialize(nullptr, nullptr, 0);
    CResourcePool::Instance()->ObjectReturn(tree_resource);
    delete CResourcePool::Instance();
    delete CMailboxPool::Instance();
    delete CQueuePool::Instance();
}

} // namespace pellum
