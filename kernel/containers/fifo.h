#pragma once
// A ring of items of one size. Several contexts may add and remove at once, interrupt handlers
// included: an index is claimed by compare-and-swap, and a flag in each slot tells when its item
// has been copied.

#include "kernel/status.h"
#include "kernel/sync/semaphore.h"

#include <cstddef>
#include <cstdint>

struct kor_fifo {
    std::uint32_t capacity; ///< slots; one of them always stays free
    std::size_t item_size;
    std::uint32_t read_index;
    std::uint32_t write_index;
    std::byte* slots;     ///< each a flag byte, then the item
    _kor_semaphore items; ///< signalled by every add
    _kor_semaphore space; ///< signalled by every removal
};

/// Room for `items` items. KOR_ST_NO_MEMORY leaves nothing behind.
kor_status _kor_fifo_init(kor_fifo* fifo, std::uint32_t items, std::size_t item_size);
/// No thread may be waiting on the fifo. Its items are dropped.
void _kor_fifo_destroy(kor_fifo* fifo);

/// Indices run on and wrap where they stay continuous modulo the capacity.
std::uint32_t _kor_fifo_index_advance(std::uint32_t capacity, std::uint32_t index,
                                      std::uint32_t jump);

bool _kor_fifo_is_empty(const kor_fifo* fifo);
kor_status _kor_fifo_try_add(kor_fifo* fifo, const void* item); ///< or KOR_ST_FULL
/// Copies the oldest item unless `item` is null, or answers KOR_ST_EMPTY.
kor_status _kor_fifo_try_remove(kor_fifo* fifo, void* item);
