// Remembers every initialised semaphore, for whoever inspects a running or stopped firmware.

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/memory/malloc.h"
#include "kernel/sync/lock.h"
#include "kernel/sync/semaphore.h"
#include "kernel/sync/semaphore_waiters.h"

#include <algorithm>
#include <span>

namespace {

constexpr std::uint32_t usual_growth = 8;

struct Registry {
    kor_lock lock;
    _kor_semaphore** slots = nullptr;
    std::uint32_t size = 0;
    std::uint32_t num_free = 0;
    std::uint32_t first_free = 0; ///< no slot before it is free

    // Answers the index, or size when there is no match. Given nullptr it looks for a free slot.
    std::uint32_t find(const _kor_semaphore* semaphore, std::uint32_t from = 0) const {
        return static_cast<std::uint32_t>(std::find(slots + from, slots + size, semaphore) - slots);
    }

    // Adds empty slots at the end. When memory runs out no field has changed yet, and the table
    // goes on with its old size.
    kor_status grow(std::uint32_t growth) {
        auto** const wider = static_cast<_kor_semaphore**>(
            _kor_realloc(slots, (size + growth) * sizeof(_kor_semaphore*)));
        if (!wider) return KOR_ST_NO_MEMORY;
        std::fill_n(wider + size, growth, nullptr);
        slots = wider;
        size += growth;
        num_free += growth;
        return KOR_ST_OK;
    }
};
constinit Registry registry;

kor_status _kor_semaphore_register(_kor_semaphore* semaphore) {
    const kor_lock_guard guard(registry.lock);
    const kor_status result =
        registry.find(semaphore) == registry.size ? KOR_ST_NOT_FOUND : KOR_ST_OK;
    // A second registration stops here, since unregistering clears just one slot and would leave
    // the other behind.
    KOR_ASSERT("semaphore", KOR_ST_NOT_FOUND == result);
    if (registry.num_free == 0) {
        if (const kor_status status = registry.grow(usual_growth)) return status;
    }
    // Must find a slot: num_free is above 0 here and none lies before first_free. With slots 2 and
    // 5 free and first_free at 2, it takes 2 and sets first_free to 3, and the next call finds 5.
    const std::uint32_t slot = registry.find(nullptr, registry.first_free);
    registry.slots[slot] = semaphore;
    registry.first_free = slot + 1;
    registry.num_free--;
    return KOR_ST_OK;
}

kor_status _kor_semaphore_unregister(const _kor_semaphore* semaphore) {
    const kor_lock_guard guard(registry.lock);
    const std::uint32_t slot = registry.find(semaphore);
    if (slot == registry.size) return KOR_ST_NOT_FOUND;
    registry.slots[slot] = nullptr;
    // The minimum keeps the rule for first_free: freeing slot 2 while it is 6 moves it back to 2,
    // freeing slot 7 leaves it at 6.
    registry.first_free = std::min(registry.first_free, slot);
    registry.num_free++;
    return KOR_ST_OK;
}

} // namespace

kor_status KOR_semaphore_init(_kor_semaphore* semaphore, std::uint32_t) {
    // Registered first, so that a failure leaves the word untouched.
    if (const kor_status status = _kor_semaphore_register(semaphore)) return status;
    semaphore->value = KOR_SEMAPHORE_STATE_EMPTY;
    return KOR_ST_OK;
}

kor_status KOR_semaphore_uninit(_kor_semaphore* semaphore) {
    const std::uint64_t value = semaphore->value;
    KOR_ASSERT("semaphore", 0 == _kor_semaphore_value_get_waiter(value));
    // With no waiter and bit 1 clear only 0 and 1 are left, so at most a kept signal is dropped
    // below.
    KOR_ASSERT("semaphore",
               _kor_semaphore_value_get_waiter_type(value) == KOR_SEMAPHORE_WAITER_TYPE_THREAD);
    semaphore->value = KOR_SEMAPHORE_STATE_EMPTY;
    return _kor_semaphore_unregister(semaphore);
}

kor_status KOR_semaphore_preallocate(std::uint32_t semaphores, std::uint32_t waiters) {
    // The guard lives as long as this if statement, so the lock is given back before IRQ is
    // masked. Slots in use count too: with 8 slots and 20 wanted it adds 12.
    if (const kor_lock_guard guard(registry.lock); semaphores > registry.size) {
        if (const kor_status status = registry.grow(semaphores - registry.size)) return status;
    }
    const bool was_enabled = arch::irq_disable();
    const kor_status status =
        _kor_wait_nubs_reserve(std::size_t{semaphores} * waiters, was_enabled);
    arch::irq_restore(was_enabled);
    return status;
}
