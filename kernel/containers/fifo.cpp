/*
 * Adding and removing take the same path: read both indices, claim a slot by swapping one index
 * forward, copy the item, then flip the slot's flag and signal the matching semaphore. The indices
 * decide who owns a slot, the flags when its bytes may be touched. Neither operation waits for
 * room or for an item: a lost race starts the loop again, and a full or empty ring is answered at
 * once.
 */
#include "kernel/containers/fifo.h"

#include "kernel/abort.h"
#include "kernel/containers/atomic.h"
#include "kernel/memory/malloc.h"

#include <climits>
#include <cstring>

namespace {

std::uint32_t load(const std::uint32_t& index) { return __atomic_load_n(&index, __ATOMIC_ACQUIRE); }

/// A flag byte is set while its slot holds a whole item.
bool holds_item(const std::byte* slot) {
    return __atomic_load_n(reinterpret_cast<const std::uint8_t*>(slot), __ATOMIC_ACQUIRE) != 0;
}
void mark(std::byte* slot, bool holds) {
    __atomic_store_n(reinterpret_cast<std::uint8_t*>(slot), holds ? 1 : 0, __ATOMIC_RELEASE);
}

/// Slots lie wherever they come to lie. For one word, the usual item, that takes no loop.
void copy(void* to, const void* from, std::size_t size) {
    if (size == sizeof(std::uint64_t))
        std::memcpy(to, from, sizeof(std::uint64_t));
    else
        std::memcpy(to, from, size);
}

std::byte* slot_at(const kor_fifo* fifo, std::uint32_t index) {
    // Indices run past the capacity, so the remainder picks the slot. With items of 8 bytes and
    // capacity 4, index 6 is slot 2, at byte 18.
    return fifo->slots + index % fifo->capacity * (fifo->item_size + 1);
}

} // namespace

kor_status _kor_fifo_init(kor_fifo* fifo, std::uint32_t items, std::size_t item_size) {
    const std::uint32_t capacity = items;
    // Room for 3 items takes 4 slots: the spare one lets equal indices mean empty and never full.
    KOR_ASSERT("fifo", capacity > 0);
    *fifo = {.capacity = capacity + 1,
             .item_size = item_size,
             .read_index = 0,
             .write_index = 0,
             .slots = static_cast<std::byte*>(_kor_calloc(capacity + 1, item_size + 1)),
             .items = {},
             .space = {}};
    if (!fifo->slots) return KOR_ST_NO_MEMORY;
    if (KOR_semaphore_init(&fifo->items, 0) == KOR_ST_OK) {
        if (KOR_semaphore_init(&fifo->space, 0) == KOR_ST_OK) return KOR_ST_OK;
        KOR_semaphore_uninit(&fifo->items);
    }
    _kor_free(fifo->slots);
    return KOR_ST_NO_MEMORY;
}

void _kor_fifo_destroy(kor_fifo* fifo) {
    KOR_semaphore_uninit(&fifo->space);
    KOR_semaphore_uninit(&fifo->items);
    _kor_free(fifo->slots);
}

std::uint32_t _kor_fifo_index_advance(std::uint32_t capacity, std::uint32_t index,
                                      std::uint32_t jump) {
    // A multiple of the capacity, so going back to 0 there keeps the slots in sequence. For
    // capacity 4 it is 4294967292: index 4294967291, slot 3, is followed by index 0, slot 0.
    const std::uint32_t bound = UINT_MAX - UINT_MAX % capacity;
    KOR_ASSERT("fifo", jump < bound);
    const std::uint64_t next = std::uint64_t{index} + jump;
    return static_cast<std::uint32_t>(next < bound ? next : next - bound);
}

bool _kor_fifo_is_empty(const kor_fifo* fifo) {
    return load(fifo->read_index) == load(fifo->write_index);
}

kor_status _kor_fifo_try_add(kor_fifo* fifo, const void* item) {
    for (;;) {
        std::uint32_t index = load(fifo->write_index);
        const std::uint32_t next = _kor_fifo_index_advance(fifo->capacity, index, 1);
        const std::uint32_t limit =
            _kor_fifo_index_advance(fifo->capacity, load(fifo->read_index), fifo->capacity);
        std::byte* const slot = slot_at(fifo, index);
        // A slot that is free but still marked: whoever removed its item is copying it.
        if (next == limit || holds_item(slot)) {
            // Full only counts if the write index hasn't moved meanwhile; otherwise the check used
            // an outdated slot. With capacity 4 and read index 0, write index 3 is full, as next
            // and limit are both 4.
            if (load(fifo->write_index) == index) return KOR_ST_FULL;
            continue;
        }
        if (!_kor_swap(&fifo->write_index, index, next)) continue;

        copy(slot + 1, item, fifo->item_size);
        // Must follow the copy: the release store pairs with the acquire in holds_item, so a
        // remover that sees the flag sees the whole item.
        mark(slot, true);
        KOR_semaphore_signal(&fifo->items);
        return KOR_ST_OK;
    }
}

kor_status _kor_fifo_try_remove(kor_fifo* fifo, void* item) {
    for (;;) {
        std::uint32_t index = load(fifo->read_index);
        if (index == load(fifo->write_index)) return KOR_ST_EMPTY;
        std::byte* const slot = slot_at(fifo, index);
        // A slot that is taken but not marked: whoever adds its item is copying it.
        if (!holds_item(slot)) {
            if (load(fifo->read_index) == index) return KOR_ST_EMPTY;
            continue;
        }
        const std::uint32_t next = _kor_fifo_index_advance(fifo->capacity, index, 1);
        if (!_kor_swap(&fifo->read_index, index, next)) continue;

        if (item) copy(item, slot + 1, fifo->item_size);
        // Until now the flag has kept adders that came round the ring from overwriting the item.
        mark(slot, false);
        KOR_semaphore_signal(&fifo->space);
        return KOR_ST_OK;
    }
}
