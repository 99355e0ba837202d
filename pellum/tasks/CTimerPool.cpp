/*
 * Lends out kernel timers up to a fixed number and keeps each one in a table until it comes back.
 * Acquire and Return search that table under mutex_, which the constructor draws from the resource
 * pool, so that pool has to be built first and must still be there when the destructor gives the
 * mutex back. A null place in the table is a free one.
 */
#include "pellum/tasks/CTimerPool.h"

#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"

#include <algorithm>

namespace port = pellum::port;

CTimerPool* CTimerPool::instance = nullptr;

CTimerPool::CTimerPool(const char* name, CObject* parent, std::size_t maxtimers)
    : CObject(name, parent), tot_(maxtimers), available_(maxtimers) {
    PELLUM_CHECK(PRE, maxtimers > 0);
    mutex_ = CResourcePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, mutex_ != (PELLUMMUTEX)0);
    timerArray_ = pellum::create_array<port::Timer*>("timerArray_ != 0", maxtimers);
    instance = this;
}

CTimerPool::~CTimerPool() {
    PELLUM_CHECK(PRE, available_ == tot_, (void)0);
    delete[] timerArray_;
    CResourcePool::Instance()->ObjectReturn(mutex_);
    instance = nullptr;
}

port::Timer* CTimerPool::Acquire() {
    const CScopedLock guard(mutex_);
    if (available_ == 0) return nullptr;
    port::Timer** const end = timerArray_ + tot_;
    port::Timer** const place = std::find(timerArray_, end, nullptr);
    PELLUM_CHECK_TEXT(ASSERT, "i < tot", place != end, return nullptr);
    *place = port::allocate_timer();
    // A failed allocation leaves the place null and the counts untouched, so a later call can use
    // it.
    if (*place == nullptr) return nullptr;
    --available_;
    ++exchanged_;
    watermark_ = std::max(watermark_, tot_ - available_);
    return *place;
}

void CTimerPool::Return(port::Timer* timer) {
    const CScopedLock guard(mutex_);
    PELLUM_CHECK_TEXT(POST, "0", available_ != tot_, return );
    port::Timer** const end = timerArray_ + tot_;
    port::Timer** const place = std::find(timerArray_, end, timer);
    // Null has to be turned away separately, because the search for it would stop at a free place.
    PELLUM_CHECK_TEXT(ASSERT, "i < tot", place != end && timer != nullptr, return );
    port::free_timer(timer);
    *place = nullptr;
    ++available_;
}

int CTimerPool::Info() const {
    const PellumPrinter print = Outputter();
    CObject::Info();
    print("  pool = %d\n", static_cast<int>(tot_));
    print("  in-use = %ld, watermark = %ld\n", static_cast<long>(tot_ - available_),
          static_cast<long>(watermark_));
    print("  free = %ld\n", static_cast<long>(available_));
    return print("  exchanged = %ld\n", static_cast<long>(exchanged_));
}
