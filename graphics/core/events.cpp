/*
 * Passes work between contexts through words of event bits: posting sets bits and wakes the
 * waiter, which takes them all and dispatches them by table.
 */
#include "graphics/core/events.h"

#include "graphics/core/gpu.h"
#include "kernel/sync/wait.h"

namespace graphics {

kqoEventWord kqoMainEvents, kqoInterruptEvents, kqoPowerEvents, kqoRecoveryEvents, kqoSamplerEvents;

void kqoPostEvent(kqoEventWord& word, std::uint32_t bits) {
    __atomic_fetch_or(&word, bits, __ATOMIC_ACQ_REL);
    _kor_thread_wakeup(&word);
}

void post_commands() {
    if (!kqoGPUHalted) kqoPostEvent(kqoInterruptEvents, interrupt_event::commands);
}

std::uint32_t kqoWaitEvents(kqoEventWord& word) {
    std::uint32_t taken = 0;
    _kor_wait_until(&word, [&] {
        // Reads and clears in one atomic step, so bits posted later stay for the next wait.
        taken = __atomic_exchange_n(&word, 0, __ATOMIC_ACQ_REL);
        return taken != 0;
    });
    return taken;
}

void dispatch(std::span<const kqoEventHandlerEntry> table, std::uint32_t pending) {
    for (const kqoEventHandlerEntry& entry : table) {
        if (pending == 0) return;
        if ((entry.mask & pending) == 0) continue;
        entry.handler(entry.argument, &pending);
        // Cleared after the handler, so bits that it adds reach only later entries, and not
        // through its own mask.
        pending &= ~entry.mask;
    }
}

} // namespace graphics
