/*
 * Lists the threads for a crash log. Once _kor_thread_dump_register() has succeeded, the log can
 * call _kor_thread_dump(), which walks the thread list and puts down a Record for each thread,
 * with the entries of its call chain right behind. Pieces thus differ in length: the next one
 * starts 72 bytes, plus 8 for each entry, further on.
 */
#include "kernel/diagnostics/thread_dump.h"

#include "arch/tag.h"
#include "kernel/diagnostics/backtrace.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/threads/scheduler.h"
#include "kernel/threads/stack_watermark.h"
#include "kernel/threads/thread_list.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr std::uint32_t tag = arch::tag("Ckor");
constexpr std::uint32_t section_flags = 768;
constexpr std::uint32_t current_thread_bit = 1u << 31;

struct Record {
    std::uint32_t id;
    std::uint32_t base_priority;
    std::uint32_t priority;
    std::uint32_t state;
    std::uint64_t wait_obj;
    std::uint64_t stack_size;
    std::uint64_t stack_used;
    std::uint32_t backtrace_entries;
    char name[28]; // always ends with a zero
};
// Records go out as raw bytes, so no field may move: 16 + 24 + 4 + 28 = 72, without padding.
static_assert(sizeof(Record) == 72);
static_assert(offsetof(Record, wait_obj) == 16);
static_assert(offsetof(Record, backtrace_entries) == 40);
static_assert(offsetof(Record, name) == 44);

Record describe(const kor_thread& thread) {
    Record record{};
    record.id = thread.rt_id | (&thread == _kor_current_thread ? current_thread_bit : 0);
    record.base_priority = thread.rt_base_priority;
    record.priority = thread.rt_priority;
    record.state = thread.rt_state;
    record.wait_obj = reinterpret_cast<std::uintptr_t>(thread.rt_wait_obj);
    record.stack_size = thread.rt_stack_size;
    record.stack_used = _kor_stack_used(thread.rt_stack_base, thread.rt_stack_size);
    // Copies at most 27 characters. The record starts out zeroed, so the last byte stays 0, and a
    // thread without a name gets an empty one.
    if (thread.rt_name) std::strncpy(record.name, thread.rt_name, sizeof record.name - 1);
    return record;
}

/// The crash itself records the running thread's stack.
std::size_t backtrace(const kor_thread& thread, std::byte* out, std::size_t room) {
    if (&thread == _kor_current_thread) return 0;
    return _kor_arch_backtrace(thread.rt_context, reinterpret_cast<std::uint64_t*>(out),
                               room / sizeof(std::uint64_t));
}

} // namespace

std::size_t _kor_thread_dump(void*, std::byte* out, std::size_t room) {
    std::size_t used = 0;
    for (std::uint32_t i = 0; i < _kor_thread_list_size; i++) {
        const kor_thread* const thread = _kor_thread_by_index(i);
        if (!thread) continue;
        // With 100 bytes left, the record takes 72 and the other 28 hold up to 3 entries.
        if (room - used <= sizeof(Record)) {
            _kor_crashlog_mark_truncated();
            break;
        }
        Record record = describe(*thread);
        std::byte* const entries = out + used + sizeof record;
        // The chain is written first, in its final place, because the record has to carry its
        // length.
        record.backtrace_entries =
            static_cast<std::uint32_t>(backtrace(*thread, entries, room - used - sizeof record));
        std::memcpy(out + used, &record, sizeof record);
        used += sizeof record + record.backtrace_entries * sizeof(std::uint64_t);
    }
    return used;
}

void _kor_thread_dump_register() {
    static constinit bool registered = false;
    if (registered) return;
    // A failed attempt leaves this false, so the next call tries again.
    registered =
        KOR_crashlog_register_handler(tag, section_flags, _kor_thread_dump, nullptr) == KOR_ST_OK;
}
