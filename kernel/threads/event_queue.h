#pragma once
// An event source that carries a few small items to its workloop's thread.

#include "kernel/containers/queue.h"
#include "kernel/threads/workloop.h"

struct kor_event_queue : kor_event_source {
    static constexpr std::uint32_t capacity = 4;
    static constexpr std::size_t item_size = 24;
    using Relay = void (*)(void* context, const void* item);

    kor_queue queue{};
    Relay relay = nullptr;
    void* context = nullptr;
};

/// Prepares the source; adding it to a workloop is left to the caller.
kor_status _kor_callback_register(kor_event_queue* source, kor_event_queue::Relay relay,
                                  void* context, std::uint32_t items = kor_event_queue::capacity);
/// KOR_ST_NOT_ACTIVE while the source is disabled, or KOR_ST_FULL. Safe everywhere.
kor_status _kor_event_queue_post(kor_event_queue* source, const void* item);
