#include "graphics/core/threads.h"

#include "arch/processor.h"
#include "graphics/core/bodies.h"
#include "kernel/threads/scheduler.h"

#include <algorithm>

namespace graphics {

std::array<kor_thread*, wire::context_count> kqoThreads;
kor_lock kqoInterruptLock, kqoCommandLock, kqoSlotAccountingLock, kqoTraceLock;

Context current_context() {
    if (!arch::in_thread_context()) return Context::exception;
    const auto found = std::ranges::find(kqoThreads, _kor_current_thread);
    return found == kqoThreads.end() ? Context::background
                                     : static_cast<Context>(found - kqoThreads.begin());
}

void create_threads() {
    struct Description {
        Context context;
        const char* name;
        kor_thread_entry body;
        std::uint32_t priority;
    };
    static constexpr Description descriptions[] = {
        {Context::recovery, "recovery", kqoRecoveryThread, 18},
        {Context::interrupt, "interrupt", kqoInterruptThread, 17},
        {Context::power, "prax_power", kqoPowerThread, 16},
        {Context::sampler, "sampler", kqoSamplerThread, 2},
    };
    constexpr std::size_t stack_size = 4096;
    // Each starts at once, and may ask who it is.
    const bool was_paused = _kor_scheduler_pause();
    for (const auto& [context, name, body, priority] : descriptions) {
        kor_thread* const thread =
            KOR_thread_create(name, body, nullptr, nullptr, stack_size, priority);
        KOR_ASSERT("graphics", thread != KOR_THREAD_NONE);
        kqoThreads[static_cast<std::size_t>(context)] = thread;
    }
    _kor_scheduler_resume(was_paused);
}

void kqoRunThreadUntilWaiting(kor_thread* thread) {
    if (!thread || thread == _kor_current_thread) return;
    const std::uint8_t priority = thread->rt_base_priority;
    if (priority == KOR_THREAD_PRIORITY_MAX) return;
    _kor_thread_set_base_priority(thread, KOR_THREAD_PRIORITY_MAX);
    while (thread->rt_state == KOR_THRSTATE_RUNNABLE && !thread->rt_wait_obj)
        _kor_thread_yield();
    _kor_thread_set_base_priority(thread, priority);
}

} // namespace graphics
