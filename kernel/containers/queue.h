#pragma once
// A bounded queue of items of one size. Several contexts may add and remove at once, interrupt
// handlers included: a slot is claimed by compare-and-swap on a counter, and a flag in the slot
// tells when its item has been copied.

#include "kernel/status.h"
#include "kernel/sync/semaphore.h"

#include <cstddef>
#include <cstdint>

struct kor_queue {
    std::uint32_t slot_count = 0; ///< one of them always stays free
    std::size_t item_size = 0;
    // Both run freely, and stay continuous modulo the slot count where they wrap.
    std::uint32_t read_counter = 0;
    std::uint32_t write_counter = 0;
    std::byte* slots = nullptr; ///< each a flag byte, then the item
    _kor_semaphore items{};     ///< signalled by every add
    _kor_semaphore space{};     ///< signalled by every removal
};

/// KOR_ST_NO_MEMORY leaves nothing behind.
kor_status KOR_queue_init(kor_queue* queue, std::uint32_t capacity, std::size_t item_size);
/// No thread may be waiting on the queue. Its items are dropped.
void KOR_queue_destroy(kor_queue* queue);

// Safe everywhere.
kor_status KOR_queue_try_add(kor_queue* queue, const void* item); ///< or KOR_ST_FULL
/// Copies the oldest item unless `item` is null, or answers KOR_ST_EMPTY.
kor_status KOR_queue_try_remove(kor_queue* queue, void* item);
std::uint32_t KOR_queue_count(const kor_queue* queue);
bool _kor_fifo_is_empty(const kor_queue* queue);

// These wait for room or for an item: threads only.
kor_status KOR_queue_add(kor_queue* queue, const void* item);
kor_status KOR_queue_remove(kor_queue* queue, void* item);
