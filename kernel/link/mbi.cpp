/*
 * Sends and receives messages for many endpoints that share one mailbox. A send goes straight to
 * the route's outbox, once the host has started the endpoint, while a receive only looks into the
 * endpoint's own queue. Both need an enabled route, but a callback can be attached before that.
 */
#include "kernel/link/mbi.h"

#include "arch/processor.h"
#include "kernel/link/route.h"
#include "kernel/threads/workloop.h"

namespace {

constexpr unsigned endpoint_shift = 56; ///< in an entry of 64 bits

/// KOR_ST_BAD_CONFIGURATION for a mailbox of an unknown kind.
kor_status make_entry(kor_mailbox_kind kind, std::uint32_t endpoint, std::uint64_t message,
                      arch::Word128* entry) {
    switch (kind) {
    case kor_mailbox_kind::pair:
        *entry = {message, endpoint};
        return KOR_ST_OK;
    case kor_mailbox_kind::word_1:
    case kor_mailbox_kind::word_2:
    case kor_mailbox_kind::word_18:
        // The number shares the word with the message, which keeps its low 56 bits: endpoint 3 and
        // message 0x1234 give 0x0300000000001234. A pair has a word for each and cuts nothing off.
        entry->low = std::uint64_t{endpoint} << endpoint_shift |
                     (message & ((std::uint64_t{1} << endpoint_shift) - 1));
        return KOR_ST_OK;
    }
    return KOR_ST_BAD_CONFIGURATION;
}

/// Both, or why they can't be used now.
kor_status find_enabled(std::uint32_t handle, kor_mbi_route** route, kor_mbi_endpoint** endpoint) {
    // Errors of the lookup come first, so KOR_ST_NOT_ACTIVE means that the route exists but is
    // switched off.
    if (const kor_status status = _kor_mbi_find(handle, route, endpoint)) return status;
    return (*route)->state & kor_mbi_route::enabled ? KOR_ST_OK : KOR_ST_NOT_ACTIVE;
}

} // namespace

kor_status KOR_mbi_endpoint_attach(std::uint32_t handle, kor_mbi_callback callback,
                                   void* argument) {
    kor_mbi_route* route;
    kor_mbi_endpoint* endpoint;
    if (const kor_status status = _kor_mbi_find(handle, &route, &endpoint)) return status;
    // Keeps an interrupt on this processor from seeing the new callback with the old argument.
    const arch::IrqMask masked;
    endpoint->callback = callback;
    endpoint->argument = argument;
    return KOR_ST_OK;
}

kor_status KOR_mbi_endpoint_send_msg(std::uint32_t handle, std::uint64_t message,
                                     std::uint32_t time) {
    kor_mbi_route* route;
    kor_mbi_endpoint* endpoint;
    if (const kor_status status = find_enabled(handle, &route, &endpoint)) return status;
    if (time != 0 && !arch::in_thread_context()) return KOR_ST_INVALID_ARGUMENT;

    // One limit covers both waits: if 300 of 1000 microseconds pass until the endpoint is started,
    // 700 are left for room in the mailbox.
    const kor_time_limit limit(time);
    // The host's request to start an endpoint comes to the endpoints' workloop itself.
    const bool may_wait = time != 0 && !KOR_workloop_in_gate(&_kor_endpoint_workloop);
    if (!endpoint->may_send() &&
        (!may_wait || !_kor_wait_until(endpoint, limit, [&] { return endpoint->may_send(); })))
        return KOR_ST_NOT_ACTIVE;

    const std::uint32_t number = _kor_mbi_number_of(handle);
    arch::Word128 entry;
    if (const kor_status status = make_entry(route->kind, number, message, &entry)) return status;
    const kor_status status =
        KOR_DEV_CALL("mbi", kor_mbox::send, route->outbox, &entry, limit.left());
    // Only messages that the mailbox has accepted are logged.
    if (status == KOR_ST_OK) _kor_mbi_log_add(route->log, kor_mbi_direction::sent, number, message);
    return status;
}

kor_status KOR_mbi_endpoint_receive_msg(std::uint32_t handle, std::uint64_t* message,
                                        std::uint32_t time) {
    kor_mbi_route* route;
    kor_mbi_endpoint* endpoint;
    if (const kor_status status = find_enabled(handle, &route, &endpoint)) return status;
    kor_queue& queue = endpoint->queue;
    kor_status status = KOR_queue_try_remove(&queue, message);
    // In interrupt context any time counts as 0, unlike in a send, which refuses it.
    if (time == 0 || !arch::in_thread_context()) return status;

    const kor_time_limit limit(time);
    // A wakeup doesn't promise a message, since another receiver may have taken it first. So the
    // queue is tried again, with whatever time is left.
    for (; status != KOR_ST_OK; status = KOR_queue_try_remove(&queue, message)) {
        const std::uint32_t left = limit.left();
        if (left == 0) return KOR_ST_TIMED_OUT;
        if (left == KOR_FOREVER)
            KOR_semaphore_wait(&queue.items);
        else
            KOR_semaphore_wait_timeout(&queue.items, left);
    }
    // One signal may have stood for several messages.
    if (!_kor_fifo_is_empty(&queue)) KOR_semaphore_signal(&queue.items);
    return KOR_ST_OK;
}
