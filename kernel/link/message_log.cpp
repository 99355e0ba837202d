#include "kernel/link/message_log.h"

#include "arch/processor.h"
#include "kernel/devices/timebase.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/link/route.h"
#include "kernel/memory/malloc.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

struct [[gnu::packed]] SectionHead {
    std::uint32_t inbox_control;
    std::uint32_t inbox_masks;
    std::uint32_t outbox_control;
    std::uint32_t host_window_status;
    std::uint32_t flags;
    std::uint32_t messages;
    std::uint32_t route;
};
static_assert(sizeof(SectionHead) == 28);

constexpr std::uint32_t inbox_never_active = 1 << 0;
constexpr std::uint32_t outbox_never_active = 1 << 1;
constexpr std::uint32_t no_host_window = 1 << 2;

/// 0 when it can't be read, and then `flag` says so.
std::uint32_t read(kor_device* mailbox, kor_mbox_register which, std::uint32_t flag,
                   std::uint32_t& flags) {
    std::uint32_t value = 0;
    if (KOR_DEV_CALL("mbi", kor_dispatch, mailbox, KOR_MBOX_READ_REGISTER,
                     static_cast<std::uint32_t>(which), &value) != KOR_ST_OK)
        flags |= flag;
    return value;
}

SectionHead head_of(const kor_mbi_route& route, std::uint32_t number) {
    std::uint32_t flags = 0;
    using enum kor_mbox_register;
    SectionHead head{};
    head.inbox_control = read(route.inbox, control, inbox_never_active, flags);
    head.inbox_masks = read(route.inbox, masks, inbox_never_active, flags);
    head.outbox_control = read(route.outbox, control, outbox_never_active, flags);
    head.host_window_status = read(route.outbox, ap_status, no_host_window, flags);
    head.flags = flags;
    head.messages = route.log ? route.log->count : 0;
    head.route = number;
    return head;
}

void free_log(kor_mbi_log* log) {
    if (log) _kor_free(log->entries);
    _kor_free(log);
}

} // namespace

kor_status KOR_mbi_create_log(std::uint32_t number, std::uint32_t entries,
                              std::uint32_t endpoint_mask) {
    if (entries == 0) return KOR_ST_INVALID_ARGUMENT;
    kor_mbi_route* route;
    if (const kor_status status = _kor_mbi_find(number, &route)) return status;
    free_log(std::exchange(route->log, nullptr));

    auto* const log = static_cast<kor_mbi_log*>(_kor_calloc(1, sizeof(kor_mbi_log)));
    if (!log) return KOR_ST_NO_MEMORY;
    log->capacity = entries;
    log->endpoint_mask = endpoint_mask;
    log->entries = static_cast<kor_mbi_log_entry*>(_kor_calloc(entries, sizeof(kor_mbi_log_entry)));
    if (!log->entries) {
        free_log(log);
        return KOR_ST_NO_MEMORY;
    }
    __atomic_store_n(&route->log, log, __ATOMIC_RELEASE); // from now on interrupts write to it
    return KOR_ST_OK;
}

void _kor_mbi_log_add(kor_mbi_log* log, kor_mbi_direction direction, std::uint32_t endpoint,
                      std::uint64_t message) {
    if (!log || !(log->endpoint_mask >> endpoint % 32 & 1)) return;
    const std::uint64_t time = KOR_DEV_CALL("mbi", kor_time::get_ticks, KOR_DEV_TIMEBASE);
    const std::uint32_t index = __atomic_fetch_add(&log->count, 1, __ATOMIC_RELAXED);
    log->entries[index % log->capacity] = {
        endpoint, message, (time & ~std::uint64_t{3}) | static_cast<std::uint64_t>(direction)};
}

std::size_t _kor_mbi_crashlog_callback(void* argument, std::byte* out, std::size_t room) {
    const auto number = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(argument));
    if (room < sizeof(SectionHead)) {
        _kor_crashlog_mark_truncated();
        return 0;
    }
    const kor_mbi_route& route = *_mbi_routes[number];
    const SectionHead head = head_of(route, number);
    std::memcpy(out, &head, sizeof head);
    std::size_t written = sizeof head;
    const kor_mbi_log* const log = route.log;
    if (!log) return written;

    for (std::uint32_t left = std::min(log->count, log->capacity); left > 0; --left) {
        // The writer takes a section that fills its room for a cut one.
        if (room - written <= sizeof(kor_mbi_log_entry)) {
            _kor_crashlog_mark_truncated();
            break;
        }
        const std::uint32_t index = (log->count - left) % log->capacity;
        std::memcpy(out + written, &log->entries[index], sizeof(kor_mbi_log_entry));
        written += sizeof(kor_mbi_log_entry);
    }
    return written;
}
