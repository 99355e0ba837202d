#pragma once
// What keeps the main loop going: it waits only after a pass during which nobody has set the flag.

#include "kernel/sync/semaphore.h"

#include <atomic>

namespace dmaio {

struct Work {
    std::atomic<bool> flag = false;
    _kor_semaphore semaphore{};

    /// From interrupt handlers and other threads.
    void signal() {
        flag = true;
        KOR_semaphore_signal(&semaphore);
    }
};
extern Work work;

} // namespace dmaio
