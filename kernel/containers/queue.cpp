#include "kernel/containers/queue.h"

#include "kernel/abort.h"
#include "kernel/containers/atomic.h"
#include "kernel/memory/malloc.h"

#include <cstring>

namespace {

/// Queues stay within one core, which sees its own accesses in order: only the compiler has to
/// keep it.
template <typename T>
T load(const T& word) {
    return *static_cast<const volatile T*>(&word);
}

/// A flag byte is set while its slot holds a whole item.
bool holds_item(const std::byte* slot) { return load(*slot) != std::byte{}; }
void mark(std::byte* slot, bool holds) {
    __atomic_store_n(reinterpret_cast<std::uint8_t*>(slot), holds ? 1 : 0, __ATOMIC_RELEASE);
}

/// Slots aren't aligned. An item of one or two words, the usual one, takes two moves that may
/// overlap, and no call.
constexpr bool is_usual(std::size_t size) { return size - 8 <= 8; }
void copy_usual(void* to, const void* from, std::size_t size) {
    std::memcpy(to, from, 8);
    std::memcpy(static_cast<std::byte*>(to) + (size - 8),
                static_cast<const std::byte*>(from) + (size - 8), 8);
}

std::byte* slot_at(const kor_queue* queue, std::uint32_t counter) {
    return queue->slots + counter % queue->slot_count * (queue->item_size + 1);
}

std::uint32_t advance(std::uint32_t counter, std::uint32_t steps, std::uint32_t slot_count) {
    std::uint32_t sum;
    if (__builtin_add_overflow(counter, steps, &sum)) [[unlikely]]
        sum += UINT32_MAX % slot_count + 1;
    return sum;
}

[[gnu::noinline]] kor_status signal(_kor_semaphore& semaphore) {
    KOR_semaphore_signal(&semaphore);
    return KOR_ST_OK;
}

/// Mostly nobody waits, and an earlier signal is still there.
kor_status notify(_kor_semaphore& semaphore) {
    return load(semaphore.value) == KOR_SEMAPHORE_STATE_SIGNALLED ? KOR_ST_OK : signal(semaphore);
}

[[gnu::noinline]] kor_status add_in_any_case(kor_queue* queue, const void* item) {
    const std::uint32_t slot_count = queue->slot_count;
    for (;;) {
        const std::uint32_t counter = load(queue->write_counter);
        const std::uint32_t next = advance(counter, 1, slot_count);
        const std::uint32_t limit = advance(load(queue->read_counter), slot_count, slot_count);
        std::byte* const slot = slot_at(queue, counter);
        // A slot that is free but still marked: whoever removed its item is copying it.
        if (next == limit || holds_item(slot)) {
            if (load(queue->write_counter) == counter) return KOR_ST_FULL;
            continue;
        }
        if (!_kor_swap_if(&queue->write_counter, counter, next)) continue;

        std::memcpy(slot + 1, item, queue->item_size);
        mark(slot, true);
        return notify(queue->items);
    }
}

[[gnu::noinline]] kor_status remove_in_any_case(kor_queue* queue, void* item) {
    for (;;) {
        const std::uint32_t counter = load(queue->read_counter);
        std::byte* const slot = slot_at(queue, counter);
        // A slot that is claimed but not marked: whoever adds its item is copying it.
        if (counter == load(queue->write_counter) || !holds_item(slot)) {
            if (load(queue->read_counter) == counter) return KOR_ST_EMPTY;
            continue;
        }
        if (!_kor_swap_if(&queue->read_counter, counter, advance(counter, 1, queue->slot_count)))
            continue;

        if (item) std::memcpy(item, slot + 1, queue->item_size);
        mark(slot, false);
        return notify(queue->space);
    }
}

} // namespace

kor_status KOR_queue_init(kor_queue* queue, std::uint32_t capacity, std::size_t item_size) {
    KOR_ASSERT("fifo", capacity > 0);
    *queue = {.slot_count = capacity + 1,
              .item_size = item_size,
              .slots = static_cast<std::byte*>(_kor_calloc(capacity + 1, item_size + 1))};
    if (!queue->slots) return KOR_ST_NO_MEMORY;
    if (KOR_semaphore_init(&queue->items, 0) == KOR_ST_OK) {
        if (KOR_semaphore_init(&queue->space, 0) == KOR_ST_OK) return KOR_ST_OK;
        KOR_semaphore_uninit(&queue->items);
    }
    _kor_free(queue->slots);
    return KOR_ST_NO_MEMORY;
}

void KOR_queue_destroy(kor_queue* queue) {
    KOR_semaphore_uninit(&queue->space);
    KOR_semaphore_uninit(&queue->items);
    _kor_free(queue->slots);
}

// Both take the usual case in one straight line: a usual item, no counter that wraps, and nobody
// who comes in between.

kor_status KOR_queue_try_add(kor_queue* queue, const void* item) {
    const std::size_t size = queue->item_size;
    const std::uint32_t counter = load(queue->write_counter), next = counter + 1;
    std::byte* const slot = slot_at(queue, counter);
    if (!is_usual(size) || next == 0 || next - load(queue->read_counter) >= queue->slot_count ||
        holds_item(slot) || !_kor_swap_if(&queue->write_counter, counter, next)) [[unlikely]]
        return add_in_any_case(queue, item);
    copy_usual(slot + 1, item, size);
    mark(slot, true);
    return notify(queue->items);
}

kor_status KOR_queue_try_remove(kor_queue* queue, void* item) {
    const std::size_t size = queue->item_size;
    const std::uint32_t counter = load(queue->read_counter);
    std::byte* const slot = slot_at(queue, counter);
    if (!is_usual(size) || counter >= load(queue->write_counter) || !holds_item(slot) ||
        !_kor_swap_if(&queue->read_counter, counter, counter + 1)) [[unlikely]]
        return remove_in_any_case(queue, item);
    if (item) copy_usual(item, slot + 1, size);
    mark(slot, false);
    return notify(queue->space);
}

std::uint32_t KOR_queue_count(const kor_queue* queue) {
    std::uint32_t read, write;
    do {
        read = load(queue->read_counter);
        write = load(queue->write_counter);
    } while (read != load(queue->read_counter));
    const std::uint32_t slot_count = queue->slot_count;
    return (write % slot_count + slot_count - read % slot_count) % slot_count;
}

bool _kor_fifo_is_empty(const kor_queue* queue) {
    return load(queue->read_counter) == load(queue->write_counter);
}

// One signal may stand for several items or free slots, so a thread that has taken a signal passes
// it on if something is left.

kor_status KOR_queue_add(kor_queue* queue, const void* item) {
    if (KOR_queue_try_add(queue, item) == KOR_ST_OK) return KOR_ST_OK;
    do {
        if (const kor_status status = KOR_semaphore_wait(&queue->space)) return status;
    } while (KOR_queue_try_add(queue, item) != KOR_ST_OK);
    if (KOR_queue_count(queue) < queue->slot_count - 1) notify(queue->space);
    return KOR_ST_OK;
}

kor_status KOR_queue_remove(kor_queue* queue, void* item) {
    if (KOR_queue_try_remove(queue, item) == KOR_ST_OK) return KOR_ST_OK;
    do {
        if (const kor_status status = KOR_semaphore_wait(&queue->items)) return status;
    } while (KOR_queue_try_remove(queue, item) != KOR_ST_OK);
    if (!_kor_fifo_is_empty(queue)) notify(queue->items);
    return KOR_ST_OK;
}
