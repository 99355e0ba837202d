#include "kernel/link/route.h"

#include "arch/processor.h"
#include "arch/tag.h"
#include "kernel/abort.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/memory/malloc.h"
#include "kernel/threads/thread.h"

#include <algorithm>

kor_mbi_route* _mbi_routes[kor_mbi_route_count];

namespace {

kor_status operate(kor_device* mailbox, std::uint32_t operation, std::uint64_t argument = 0,
                   void* out = nullptr) {
    return KOR_DEV_CALL("mbi", kor_dispatch, mailbox, operation, argument, out);
}

// --- messages from the host -------------------------------------------------------------------

struct Message {
    std::uint64_t payload;
    std::uint32_t endpoint;

    static Message from(const arch::Word128& entry, kor_mailbox_kind kind) {
        if (kind == kor_mailbox_kind::pair)
            return {entry.low, static_cast<std::uint32_t>(entry.high)};
        return {entry.low & 0x00ffffffffffffff, static_cast<std::uint32_t>(entry.low >> 56)};
    }
};

void deliver(kor_mbi_route& route, const Message& message) {
    _kor_mbi_log_add(route.log, kor_mbi_direction::received, message.endpoint, message.payload);
    kor_mbi_endpoint* const endpoint = route.endpoint(message.endpoint);
    if (!endpoint) {
        route.state |= kor_mbi_route::unknown_endpoint;
        return;
    }
    if (endpoint->callback && (endpoint->callback(endpoint->argument, message.payload) & 1)) return;
    if (KOR_queue_try_add(&endpoint->queue, &message.payload) == KOR_ST_OK) return;
    endpoint->state |= kor_mbi_endpoint::overflowed;
    KOR_abort("MBI queue overflow:%s", endpoint->name);
}

/// Entries have arrived.
void receive(void* argument) {
    kor_mbi_route& route = *static_cast<kor_mbi_route*>(argument);
    arch::Word128 entries[8]; // more than that the mailbox doesn't hold
    auto count = static_cast<std::uint32_t>(std::size(entries));
    KOR_DEV_CALL("mbi", kor_mbox::receive_many, route.inbox, entries, &count);
    for (std::uint32_t i = 0; i < count; ++i)
        deliver(route, Message::from(entries[i], route.kind));
    operate(route.inbox, KOR_MBOX_ENABLE_DATA, 1);
}

// --- construction -----------------------------------------------------------------------------

kor_mbi_endpoint* make_endpoint(const kor_endpoint& description) {
    auto* const endpoint = static_cast<kor_mbi_endpoint*>(_kor_calloc(1, sizeof(kor_mbi_endpoint)));
    if (!endpoint) return nullptr;
    endpoint->name = description.name;
    endpoint->flag = description.flag;
    if (KOR_queue_init(&endpoint->queue, description.capacity, sizeof(std::uint64_t)) == KOR_ST_OK)
        return endpoint;
    _kor_free(endpoint);
    return nullptr;
}

void _kor_mbi_route_free(kor_mbi_route* route) {
    for (std::uint32_t number = 0; route->endpoints && number <= route->highest; ++number)
        if (kor_mbi_endpoint* const endpoint = route->endpoints[number]) {
            KOR_queue_destroy(&endpoint->queue);
            _kor_free(endpoint);
        }
    _kor_free(route->endpoints);
    _kor_free(route);
}

bool add_endpoints(kor_mbi_route& route, std::span<const kor_endpoint> table) {
    route.highest = std::ranges::max(table, {}, &kor_endpoint::number).number;
    route.endpoints =
        static_cast<kor_mbi_endpoint**>(_kor_calloc(route.highest + 1, sizeof(void*)));
    if (!route.endpoints) return false;
    for (const kor_endpoint& description : table) {
        kor_mbi_endpoint* const endpoint = make_endpoint(description);
        if (!endpoint) return false;
        route.endpoints[description.number] = endpoint;
        if (description.number < 64) route.bitmap |= std::uint64_t{1} << description.number;
    }
    return true;
}

kor_status set_started(std::uint32_t handle, bool started) {
    kor_mbi_route* route;
    kor_mbi_endpoint* endpoint;
    if (const kor_status status = _kor_mbi_find(handle, &route, &endpoint)) return status;
    {
        const arch::IrqMask masked;
        endpoint->state &= ~kor_mbi_endpoint::started;
        if (started) endpoint->state |= kor_mbi_endpoint::started;
    }
    _kor_thread_wakeup(endpoint);
    return KOR_ST_OK;
}

} // namespace

kor_status _kor_mbi_route_build(std::span<const kor_endpoint> table) {
    if (_mbi_routes[0]) return KOR_ST_ALREADY_BUILT;
    auto* const route = static_cast<kor_mbi_route*>(_kor_calloc(1, sizeof(kor_mbi_route)));
    if (!route) return KOR_ST_NO_MEMORY;
    route->outbox = KOR_DEV_WRAPPER_OUTBOX;
    route->inbox = KOR_DEV_WRAPPER_INBOX;
    std::uint32_t kind = 0;
    operate(route->inbox, KOR_MBOX_GET_KIND, 0, &kind);
    route->kind = kor_mailbox_kind{kind};
    if (!add_endpoints(*route, table)) {
        _kor_mbi_route_free(route);
        return KOR_ST_NO_MEMORY;
    }
    _mbi_routes[0] = route;
    constexpr std::uint32_t tag = arch::tag("Cmbx"), flags = 768;
    return KOR_crashlog_register_handler(tag, flags, _kor_mbi_crashlog_callback, nullptr);
}

kor_status _kor_mbi_find(std::uint32_t number, kor_mbi_route** route) {
    if (number >= kor_mbi_route_count) return KOR_ST_NOT_FOUND;
    *route = _mbi_routes[number];
    return *route ? KOR_ST_OK : KOR_ST_NOT_PRESENT;
}

kor_status _kor_mbi_find(std::uint32_t handle, kor_mbi_route** route, kor_mbi_endpoint** endpoint) {
    if (const kor_status status = _kor_mbi_find(_kor_mbi_route_of(handle), route)) return status;
    *endpoint = (*route)->endpoint(_kor_mbi_number_of(handle));
    return *endpoint ? KOR_ST_OK : KOR_ST_NOT_FOUND;
}

kor_status _kor_mbi_route_enable(std::uint32_t number, bool on) {
    kor_mbi_route* route;
    if (const kor_status status = _kor_mbi_find(number, &route)) return status;
    if (!on) {
        route->state &= ~kor_mbi_route::enabled;
        const kor_status status = operate(route->outbox, KOR_MBOX_STOP);
        return status ? status : operate(route->inbox, KOR_MBOX_STOP);
    }
    for (kor_device* const mailbox : {route->outbox, route->inbox})
        if (const kor_status status = operate(mailbox, KOR_DEV_START)) return status;
    if (const kor_status status =
            KOR_DEV_CALL("mbi", kor_mbox::attach, route->inbox, receive, route))
        return status;
    if (const kor_status status = operate(route->inbox, KOR_MBOX_SET_CONTROL, 0)) return status;
    route->state |= kor_mbi_route::enabled;
    arch::barrier();
    return operate(route->inbox, KOR_MBOX_ENABLE_DATA, 1);
}

kor_status _kor_mbi_endpoint_start(std::uint32_t handle) { return set_started(handle, true); }
kor_status _kor_mbi_endpoint_stop(std::uint32_t handle) { return set_started(handle, false); }
