#pragma once

#include "kernel/status.h"
#include "kernel/sync/lock.h"

#include <cstdint>

using kor_power_callback = void (*)(void* argument, std::uint32_t previous, std::uint32_t next);

/// The callbacks for changes of a power state. A callback may register others: on the way up
/// they take part at once.
struct kor_power_callbacks {
    kor_status add(kor_power_callback callback, void* argument);
    void call_in_order(std::uint32_t previous, std::uint32_t next, std::uint32_t first = 0);
    void call_in_reverse(std::uint32_t previous, std::uint32_t next);
    /// Gives up, and takes back what was told, as soon as `may_go_on` says no. False then.
    bool try_in_reverse(std::uint32_t previous, std::uint32_t next, bool (*may_go_on)());

    struct Entry {
        kor_power_callback callback;
        void* argument;
        std::uint32_t last_state; ///< that it has been told
    };
    /// One of them; false behind the last.
    bool call(std::uint32_t index, std::uint32_t previous, std::uint32_t next);

    kor_lock lock{}; ///< for the table alone: callbacks run without it
    Entry* callbacks = nullptr;
    std::uint32_t count = 0;
    std::uint32_t capacity = 0;
};
