/*
 * Keeps a count beside a lock so that its owner can nest takes, and uses that to run a set-up
 * routine once.
 */
#include "kernel/sync/once.h"

#include "kernel/abort.h"

void kor_runtime_mutex::take() {
    kor_runtime_mutex* const mtx = this;
    if (KOR_lock_lock(&lock) != KOR_ST_ALREADY_OWNED) return;
    KOR_ASSERT("thread_mutex", mtx->recursion < 1000000);
    recursion++;
}

void kor_runtime_mutex::give() {
    // Counts the takes beyond the first: after three it is 2, and the third give unlocks.
    if (recursion)
        recursion--;
    else
        KOR_lock_unlock(&lock);
}

void KOR_call_once(kor_once* flag, void (*routine)()) {
    if (flag->called) return;
    flag->mutex.take();
    if (!flag->called) {
        routine();
        flag->called = true;
    }
    flag->mutex.give();
    KOR_ASSERT("thread_mutex", flag->called == true);
}
