#pragma once
// For set-up that several threads may be the first to need.

#include "kernel/sync/lock.h"

#include <cstdint>

/// A lock that its owner may take again, as often as it gives it back.
struct kor_runtime_mutex {
    kor_lock lock;
    std::uint32_t recursion = 0;

    void take();
    void give();
};

struct kor_once {
    kor_runtime_mutex mutex;
    bool called = false;
};

/// Runs the routine the first time only. Concurrent callers wait until it has run.
void KOR_call_once(kor_once* flag, void (*routine)());
