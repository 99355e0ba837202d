/*
 * Hands small items to a relay function on a workloop's thread. A post queues the item and signals
 * the source; relay_next then passes on one item per call and asks for another while any are left.
 */
#include "kernel/threads/event_queue.h"

namespace {

std::uint32_t relay_next(void* owner) {
    kor_event_queue& source = *static_cast<kor_event_queue*>(owner);
    alignas(std::uint64_t) std::byte item[kor_event_queue::item_size];
    if (KOR_queue_try_remove(&source.queue, item) != KOR_ST_OK) return 0;
    source.relay(source.context, item);
    // One item a call lets more urgent sources in between.
    return !_kor_fifo_is_empty(&source.queue);
}

} // namespace

kor_status _kor_callback_register(kor_event_queue* source, kor_event_queue::Relay relay,
                                  void* context, std::uint32_t items) {
    if (!source || !relay) return KOR_ST_INVALID_ARGUMENT;
    if (const kor_status status = KOR_queue_init(&source->queue, items, kor_event_queue::item_size))
        return status;
    // Resets the whole base, so a priority or a workloop can be given only after this.
    static_cast<kor_event_source&>(*source) = {.owner = source, .handler = relay_next};
    source->relay = relay;
    source->context = context;
    return KOR_ST_OK;
}

kor_status _kor_event_queue_post(kor_event_queue* source, const void* item) {
    if (!source->enabled || !source->relay) return KOR_ST_NOT_ACTIVE;
    if (const kor_status status = KOR_queue_try_add(&source->queue, item)) return status;
    return _kor_workloop_signal(source);
}
