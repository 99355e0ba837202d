/*
 * Hands out numbered keys and keeps one word per key for each thread. A bitmap, changed under a
 * lock, records the keys taken; the values hang on the running thread's own record, so reaching
 * them needs no lock. The first four keys have inline slots, and each further group of four gets a
 * block when a thread first stores something other than zero there.
 */
#include "kernel/threads/thread_key.h"

#include "kernel/memory/malloc.h"
#include "kernel/sync/lock.h"
#include "kernel/threads/scheduler.h"

#include <bit>

namespace {

constinit kor_lock keys_lock;
constinit std::uint32_t allocated_keys = 0; ///< a bit for each

/// Where the calling thread keeps the key's value. Null while its block is missing.
std::uintptr_t* slot_of(std::uint32_t key) {
    kor_thread_specific& specific = _kor_current_thread->rt_specific;
    if (key < kor_thread_specific::block) return &specific.inline_values[key];
    // Key 6 gives 6 / 4 - 1 = 0 and 6 % 4 = 2: the third value of the first block.
    std::uintptr_t* const block = specific.blocks[key / kor_thread_specific::block - 1];
    return block ? &block[key % kor_thread_specific::block] : nullptr;
}

kor_status add_block(std::uint32_t key) {
    // Zeroed, so that the block's other keys still read 0.
    auto* const block = static_cast<std::uintptr_t*>(
        _kor_calloc(kor_thread_specific::block, sizeof(std::uintptr_t)));
    if (!block) return KOR_ST_NO_MEMORY;
    _kor_current_thread->rt_specific.blocks[key / kor_thread_specific::block - 1] = block;
    return KOR_ST_OK;
}

} // namespace

kor_status _kor_thread_key_create(std::uint32_t* key) {
    const kor_lock_guard guard(keys_lock);
    // The run of low one bits gives the lowest free key: with 0b0111 taken it is 3, with all
    // sixteen taken 16, which is refused.
    const auto free = static_cast<std::uint32_t>(std::countr_one(allocated_keys));
    if (!key || free >= KOR_THREAD_KEYS) return KOR_ST_NO_FREE_KEY;
    allocated_keys |= 1u << free;
    *key = free;
    return KOR_ST_OK;
}

// Without the lock: keys are never given back, and who logs with interrupts masked can't wait.
bool _kor_thread_specific_key_valid(std::uint32_t key) {
    return key < KOR_THREAD_KEYS && (allocated_keys >> key & 1) != 0;
}

std::uintptr_t _kor_thread_specific_get(std::uint32_t key) {
    if (key >= KOR_THREAD_KEYS || _kor_current_thread == KOR_THREAD_INIT_THREAD) return 0;
    const std::uintptr_t* const slot = slot_of(key);
    return slot ? *slot : 0;
}

kor_status _kor_thread_specific_slot(std::uint32_t key, std::uintptr_t value) {
    if (!_kor_thread_specific_key_valid(key)) return KOR_ST_NO_KEY;
    if (_kor_current_thread == KOR_THREAD_INIT_THREAD) return KOR_ST_OK;
    if (!slot_of(key)) {
        // A missing block reads as 0 already, so storing 0 needs no memory.
        if (!value) return KOR_ST_OK;
        if (const kor_status status = add_block(key)) return status;
    }
    *slot_of(key) = value;
    return KOR_ST_OK;
}
