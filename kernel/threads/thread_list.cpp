/*
 * Keeps an array of threads in which a thread's id is its index. Adding takes the first free slot
 * and moves the array to a longer one when there is none; removing only empties the slot, so other
 * threads keep their ids. Changes are made under the list lock, while a reader may mask interrupts
 * instead.
 */
#include "kernel/threads/thread_list.h"

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/memory/malloc.h"
#include "kernel/threads/scheduler.h"

#include <algorithm>

constinit kor_thread** _kor_thread_list = nullptr;
constinit std::uint32_t _kor_thread_list_size = 0;
constinit kor_lock _kor_thread_list_lock;

namespace {

constexpr std::uint32_t growth = 8;

/// Handlers may walk the list while it moves: the old one stays whole until the new one is in
/// place.
kor_status grow(std::uint32_t size) {
    auto** const list = static_cast<kor_thread**>(_kor_calloc(size, sizeof(kor_thread*)));
    if (!list) return KOR_ST_NO_MEMORY;
    kor_thread** const old = _kor_thread_list;
    std::copy_n(old, _kor_thread_list_size, list);
    {
        // Pointer and length have to change as one for a handler that interrupts this code.
        const arch::IrqMask masked;
        _kor_thread_list = list;
        _kor_thread_list_size = size;
    }
    _kor_free(old);
    return KOR_ST_OK;
}

} // namespace

kor_thread* _kor_thread_by_index(std::uint32_t index) {
    KOR_ASSERT("thread",
               _kor_thread_list_lock.owner() == _kor_current_thread || !arch::irq_enabled());
    return index < _kor_thread_list_size ? _kor_thread_list[index] : KOR_THREAD_NONE;
}

kor_status _kor_thread_list_add(kor_thread* thread) {
    const kor_lock_guard guard(_kor_thread_list_lock);
    const auto find_free = [] {
        return static_cast<std::uint32_t>(
            std::find(_kor_thread_list, _kor_thread_list + _kor_thread_list_size, nullptr) -
            _kor_thread_list);
    };
    std::uint32_t id = find_free();
    // Without a free slot the search ends at the size, which is also the first new index after
    // growing: a full list of 8 becomes 16, and the thread gets id 8.
    if (id == _kor_thread_list_size) {
        if (const kor_status status = grow(id + growth)) return status;
    }
    thread->rt_id = id;
    _kor_thread_list[id] = thread;
    return KOR_ST_OK;
}

void _kor_thread_list_remove(const kor_thread* thread) {
    const kor_lock_guard guard(_kor_thread_list_lock);
    _kor_thread_list[thread->rt_id] = nullptr;
}

kor_status KOR_thread_preallocate_thread_lists(std::uint32_t count) {
    const kor_lock_guard guard(_kor_thread_list_lock);
    return count > _kor_thread_list_size ? grow(count) : KOR_ST_OK;
}
