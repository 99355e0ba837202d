#include "kernel/power/power_callbacks.h"

#include "kernel/abort.h"
#include "kernel/memory/malloc.h"

kor_status kor_power_callbacks::add(kor_power_callback callback, void* argument) {
    constexpr std::uint32_t step = 10;
    if (!callback) return KOR_ST_INVALID_ARGUMENT;
    const kor_lock_guard guard(lock);
    if (count == capacity) {
        kor_power_callbacks* const handlers = this;
        capacity += step;
        callbacks = static_cast<Entry*>(_kor_realloc(callbacks, capacity * sizeof(Entry)));
        KOR_ASSERT("power", NULL != handlers->callbacks);
    }
    callbacks[count++] = {callback, argument, 0};
    return KOR_ST_OK;
}

bool kor_power_callbacks::call(std::uint32_t index, std::uint32_t previous, std::uint32_t next) {
    Entry entry;
    {
        const kor_lock_guard guard(lock);
        if (index >= count) return false;
        callbacks[index].last_state = next;
        entry = callbacks[index]; // the table may move meanwhile
    }
    entry.callback(entry.argument, previous, next);
    return true;
}

void kor_power_callbacks::call_in_order(std::uint32_t previous, std::uint32_t next,
                                        std::uint32_t first) {
    for (std::uint32_t index = first; call(index, previous, next);)
        ++index;
}

void kor_power_callbacks::call_in_reverse(std::uint32_t previous, std::uint32_t next) {
    for (std::uint32_t index = count; index-- > 0;)
        call(index, previous, next);
}

bool kor_power_callbacks::try_in_reverse(std::uint32_t previous, std::uint32_t next,
                                         bool (*may_go_on)()) {
    for (std::uint32_t index = count; index-- > 0;) {
        if (!may_go_on()) {
            call_in_order(next, previous, index + 1);
            return false;
        }
        call(index, previous, next);
    }
    return true;
}
