/*
 * Builds threads and takes them apart. Creation allocates the record, enters it in the thread
 * list, fills the stack and prepares a frame that starts in the trampoline; enqueueing comes last,
 * so the scheduler meets only finished threads. The trampoline calls the entry and, once that
 * returns, the hook that the terminator installs. The boot context takes the same path but keeps
 * its stack and goes on running as the new thread.
 */
#include "kernel/threads/thread.h"

#include "kernel/abort.h"
#include "kernel/diagnostics/thread_dump.h"
#include "kernel/image.h"
#include "kernel/memory/malloc.h"
#include "kernel/threads/scheduler.h"
#include "kernel/threads/stack_watermark.h"
#include "kernel/threads/thread_list.h"

#include <span>

void (*_kor_thread_entry_returned)() = nullptr;

namespace {

constexpr std::size_t stack_alignment = 16;
constexpr std::uint8_t initial_mode = 1;

// Zero passes as well, which lets a null stack base through to be allocated later. A size of 1000
// leaves 8 and is refused, 1008 is accepted; such sizes also satisfy _kor_stack_fill, which needs
// multiples of 8.
bool aligned(std::uintptr_t value) { return value % stack_alignment == 0; }

void _kor_thread_trampoline(void* argument, kor_thread_entry entry) {
    entry(argument);
    if (_kor_thread_entry_returned) _kor_thread_entry_returned();
    KOR_abort("ThEx:%u", _kor_current_thread->rt_id);
}

// Also takes the half-built records of allocate_record, in which whatever could not be allocated
// is null. A stack that the caller provided is left alone.
void free_record(kor_thread* thread) {
    if (thread->rt_flags & KOR_THRFLAG_OWNS_STACK) _kor_free(thread->rt_stack_base);
    _kor_free(thread->rt_time_capsule);
    _kor_free(thread->rt_context);
    _kor_free(thread);
}

/// A record with everything that comes from the heap, or null.
kor_thread* allocate_record(std::byte* stack_base, std::size_t stack_size) {
    // The zeroes count: state 0 is KOR_THRSTATE_RUNNABLE, so the thread can be enqueued as it is,
    // and it starts without flags, joiner or termination callback.
    auto* const thread = static_cast<kor_thread*>(_kor_calloc(1, sizeof(kor_thread)));
    if (!thread) return KOR_THREAD_NONE;
    thread->rt_stack_base = stack_base;
    thread->rt_stack_size = stack_size;
    if (!stack_base) {
        thread->rt_stack_base =
            static_cast<std::byte*>(_kor_aligned_alloc(stack_alignment, stack_size));
        thread->rt_flags |= KOR_THRFLAG_OWNS_STACK;
    }
    thread->rt_context = static_cast<kor_frame*>(_kor_calloc(1, sizeof(kor_frame)));
    thread->rt_time_capsule = _kor_tracekit_thread_init();
    if (thread->rt_stack_base && thread->rt_context && thread->rt_time_capsule) return thread;
    free_record(thread);
    return KOR_THREAD_NONE;
}

/// What has run since the start goes on as this thread.
void adopt_boot_context(kor_thread* thread) {
    _kor_frame_adopt_boot_context(thread->rt_context);
    _kor_current_thread = thread;
    // The start code masks fast interrupts. With them the host gets a report from a thread that
    // hangs.
    arch::fiq_enable();
}

} // namespace

void _kor_thread_reap(kor_thread* thread) {
    // A suspended thread is in none of the scheduler's lists, so freeing its record leaves no link
    // pointing at it.
    KOR_ASSERT("thread", thread->rt_state == KOR_THRSTATE_SUSPENDED);
    _kor_thread_list_remove(thread);
    for (std::uintptr_t* const values : thread->rt_specific.blocks)
        _kor_free(values);
    _kor_frame_release(thread->rt_context);
    free_record(thread);
}

kor_thread* KOR_thread_create(const char* name, kor_thread_entry entrypoint, void* argument,
                              void* stack_base, std::size_t stack_size, std::uint32_t priority) {
    KOR_ASSERT("thread", entrypoint != NULL);
    if (priority < KOR_THREAD_PRIORITY_MIN || priority > KOR_THREAD_PRIORITY_MAX)
        return KOR_THREAD_NONE;

    std::span stack(static_cast<std::byte*>(stack_base), stack_size);
    const bool adopts = stack_size == 0;
    if (adopts) {
        // Works once: adopting replaces the marker that is tested here with a real thread.
        if (_kor_current_thread != KOR_THREAD_INIT_THREAD) return KOR_THREAD_NONE;
        stack = std::span(_kor_init_stack, KOR_image.layout.init_stack_size);
        stack_size = stack.size();
    } else if (!aligned(reinterpret_cast<std::uintptr_t>(stack_base)) || !aligned(stack_size)) {
        return KOR_THREAD_NONE;
    }
    // Room for one exception's bookkeeping at least.
    KOR_ASSERT("thread", stack_size > 128);

    kor_thread* const thread = allocate_record(stack.data(), stack.size());
    if (!thread) return KOR_THREAD_NONE;
    thread->rt_name = name;
    thread->rt_priority = thread->rt_base_priority = static_cast<std::uint8_t>(priority);
    thread->rt_mode = initial_mode;
    if (_kor_thread_list_add(thread) != KOR_ST_OK) {
        free_record(thread);
        return KOR_THREAD_NONE;
    }
    _kor_thread_dump_register();

    // The boot stack is in use: the start code has filled it.
    if (!adopts) {
        _kor_stack_fill(thread->rt_stack_base, stack_size);
        _kor_frame_prepare(thread->rt_context, _kor_thread_trampoline, entrypoint, argument,
                           thread->rt_stack_base, stack_size);
    }

    // Masked until the switch is done, so that no interrupt handler sees a more urgent thread in
    // line while the current one still runs.
    const bool was_enabled = arch::irq_disable();
    _kor_thread_enqueue(thread);
    if (adopts) adopt_boot_context(thread);
    // Threads created under the boot context could not preempt it, so adoption has to look for
    // them. If the boot context becomes a thread of priority 10 and one of 20 or an earlier one of
    // 10 is in line, that one runs first.
    if (adopts || _kor_thread_preempts(thread)) _kor_thread_reschedule_masked(was_enabled);
    arch::irq_restore(was_enabled);
    return thread;
}

std::uint32_t KOR_thread_get_id_from_thread_pointer(const kor_thread* thread) {
    if (!thread) thread = _kor_current_thread;
    // The marker is tested first because it is a mere number, with no record behind it to read an
    // id from.
    return thread == KOR_THREAD_INIT_THREAD ? ~0u : thread->rt_id;
}

void _kor_scheduler_init(std::uint32_t flags) {
    constexpr std::uint32_t without_static_threads = 1;
    if (flags & without_static_threads) return;
    // Threads of the same priority line up in the order of this table, as each is enqueued at the
    // end. While the boot context is still running, they are only put in line and start once it
    // has been adopted.
    for (const kor_static_thread& wanted : KOR_image.static_threads) {
        kor_thread* const thread =
            KOR_thread_create(wanted.name, wanted.entry, wanted.argument, wanted.stack_base,
                              wanted.stack_size, wanted.priority);
        KOR_ASSERT("thread", thread != KOR_THREAD_NONE);
    }
}
