#include "kernel/link/io_reporting_endpoint.h"

#include "kernel/abort.h"
#include "kernel/devices/timebase.h"
#include "kernel/diagnostics/io_reporting.h"
#include "kernel/image.h"
#include "kernel/link/endpoint.h"
#include "kernel/link/host_buffer.h"
#include "kernel/link/mbi.h"
#include "kernel/link/route.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/power/power.h"
#include "kernel/threads/workloop.h"

#include <algorithm>
#include <cstring>

namespace {

// --- what the host reads ----------------------------------------------------------------------

using Header = kor_io_reports;
using Record = kor_io_record;

std::size_t size_of(const kor_reporter& reporter) {
    return sizeof(Record) + std::size_t{reporter.values} * Record::words_of(reporter.kind) * 8;
}

constexpr std::size_t name_size = 8;
/// The first character in the top byte.
std::uint64_t pack(const char* name) {
    std::uint64_t packed = 0;
    for (std::size_t i = 0; i < name_size; ++i)
        packed = packed << 8 | static_cast<std::uint8_t>(name && *name ? *name++ : '\0');
    return packed;
}

// --- the endpoint -----------------------------------------------------------------------------

constexpr std::size_t buffer_size = 0x4000;

struct State {
    kor_lock lock{}; ///< for the buffer
    kor_host_buffer buffer{};
    std::size_t used = 0;
    std::uint32_t records = 0;
    kor_list<kor_reporter, &kor_reporter::link> reporters;

    kor_event_source loop{};
    bool acknowledged = false; ///< the host knows of the latest report
};
constinit State state;

constexpr unsigned type_shift = 52;
enum class ToHost : std::uint8_t { refreshed = 4, added = 8, fresh_buffer = 12 };
/// Bits 54 and 55; when both are set, also the two below.
enum class FromHost : std::uint8_t { buffer, refresh, acknowledge };

FromHost type_of(std::uint64_t message) {
    const auto type = static_cast<std::uint8_t>(message >> type_shift & 0xf);
    return static_cast<FromHost>(type >= 12 ? type : type >> 2);
}

/// Its stop wakes who waits for it.
const kor_mbi_endpoint& endpoint() {
    return *_mbi_routes[0]->endpoint(kor_endpoints::io_reporting);
}

kor_status send(ToHost type) {
    return KOR_mbi_endpoint_send_msg(kor_endpoints::io_reporting,
                                     std::uint64_t{static_cast<std::uint8_t>(type)} << type_shift,
                                     KOR_FOREVER);
}

std::uint32_t take_message(void*, std::uint64_t message) {
    switch (type_of(message)) {
    case FromHost::buffer:
        state.buffer.take_offer(endpoint(), message);
        return 1;
    case FromHost::acknowledge:
        state.acknowledged = true;
        _kor_thread_wakeup(&endpoint());
        return 1;
    default:
        _kor_workloop_signal(&state.loop);
        return 0;
    }
}

/// Everything written so far is for the host to read.
kor_status release_buffer() {
    const Header header{Header::expected_magic, state.records,
                        KOR_timebase_get_time(KOR_DEV_TIMEBASE)};
    std::memcpy(state.buffer.data, &header, sizeof header);
    return KOR_mc_release(state.buffer.cookie);
}

// --- values -----------------------------------------------------------------------------------

std::uint64_t* value_at(const kor_reporter& reporter, std::uint32_t index) {
    return reinterpret_cast<std::uint64_t*>(state.buffer.data + reporter.place + sizeof(Record)) +
           index * Record::words_of(reporter.kind);
}

void refresh(const kor_reporter& reporter) {
    for (std::uint32_t i = 0; i < reporter.values; ++i) {
        std::uint64_t detail[2] = {};
        const std::uint64_t value = reporter.value(reporter, i, detail);
        std::uint64_t* const words = value_at(reporter, i);
        words[0] = value;
        if (reporter.kind == kor_reporter::detailed) words[1] = detail[0];
    }
}

void refresh_all() {
    const kor_lock_guard guard(state.lock);
    if (!state.buffer.data) return; // the host has taken it back
    for (const kor_reporter* reporter = state.reporters.first(); reporter;
         reporter = state.reporters.next(reporter))
        refresh(*reporter);
    kor_status status = release_buffer();
    if (status == KOR_ST_OK) status = send(ToHost::refreshed);
    if (status == KOR_ST_NOT_ACTIVE) return; // it no longer listens
    KOR_ASSERT("io_reporting", KOR_ST_OK == status);
}

std::uint32_t handle_messages(void*) {
    std::uint64_t message;
    while (KOR_mbi_endpoint_receive_msg(kor_endpoints::io_reporting, &message, 0) == KOR_ST_OK)
        if (type_of(message) == FromHost::refresh) refresh_all();
    return 0;
}

// --- reports ----------------------------------------------------------------------------------

kor_reporter* find(std::uint64_t key) {
    kor_reporter* reporter = state.reporters.first();
    while (reporter && reporter->key != key)
        reporter = state.reporters.next(reporter);
    return reporter;
}

template <std::size_t size>
void copy_text(char (&to)[size], const char* from) {
    std::memcpy(to, from, strnlen(from, size));
}

kor_status append(kor_reporter* reporter) {
    const kor_lock_guard guard(state.lock);
    if (!state.buffer.data) return KOR_ST_NOT_ACTIVE;
    if (find(reporter->key)) return KOR_ST_OVERLAP;
    if (size_of(*reporter) > state.buffer.size - state.used) return KOR_ST_NO_MEMORY;
    Record record{};
    record.key = reporter->key;
    record.kind = reporter->kind;
    record.unit = reporter->unit;
    copy_text(record.name, reporter->name);
    copy_text(record.group, reporter->group);
    record.scale = reporter->scale;
    record.values = reporter->values;
    reporter->place = static_cast<std::uint32_t>(state.used);
    std::memcpy(state.buffer.data + state.used, &record, sizeof record);
    state.used += size_of(*reporter);
    state.reporters.push_back(reporter);
    ++state.records;
    refresh(*reporter);
    return KOR_ST_OK;
}

/// In the gate of the endpoints' workloop.
std::uint32_t add(void* argument) {
    if (const kor_status status = append(static_cast<kor_reporter*>(argument))) return status;
    {
        const kor_lock_guard guard(state.lock);
        const kor_status status = release_buffer();
        KOR_ASSERT("io_reporting", (KOR_ST_OK == status));
    }
    state.acknowledged = false;
    const kor_status status = send(ToHost::added);
    if (status == KOR_ST_NOT_ACTIVE) return KOR_ST_OK; // who listens later reads all reports
    if (status != KOR_ST_OK) return status;
    _kor_workloop_sleep(&endpoint(), [] { return state.acknowledged || !endpoint().may_send(); });
    return KOR_ST_OK;
}

// --- power ------------------------------------------------------------------------------------

kor_status use_host_buffer() {
    return state.buffer.borrow(kor_endpoints::io_reporting, buffer_size,
                               kor_mc::shared | kor_mc::transient);
}

/// No report outlives the buffer that it was in.
void start_anew() {
    const kor_lock_guard guard(state.lock);
    while (kor_reporter* const reporter = state.reporters.first())
        state.reporters.remove(reporter);
    state.used = sizeof(Header);
    state.records = 0;
    std::memset(state.buffer.data, 0, state.buffer.size);
    release_buffer();
}

/// In the gate of the endpoints' workloop, where nobody waits for a host that has stopped
/// listening.
std::uint32_t tell_of_fresh_buffer(void*) { return send(ToHost::fresh_buffer); }

void power_changed(void*, std::uint32_t previous, std::uint32_t next) {
    const bool own_buffer = KOR_image.diagnostics.own_io_reports;
    if (next == KOR_POWER_ON && _kor_power_state_loses_buffers(previous)) {
        if (!own_buffer && use_host_buffer() != KOR_ST_OK) return; // then there are no reports
        start_anew();
        kor_status status = KOR_ST_OK;
        if (own_buffer)
            status = _kor_announce_memory(kor_endpoints::io_reporting, state.buffer.data,
                                          state.buffer.size);
        if (status == KOR_ST_OK) status = KOR_workloop_run_gated(tell_of_fresh_buffer, nullptr);
        KOR_ASSERT("io_reporting", KOR_ST_OK == status || KOR_ST_NOT_ACTIVE == status);
    } else if (!own_buffer && next != previous && _kor_power_state_loses_buffers(next)) {
        const kor_lock_guard guard(state.lock);
        state.buffer.unmap();
    }
}

kor_status allocate_own_buffer() {
    kor_host_buffer& buffer = state.buffer;
    buffer.size = buffer_size;
    buffer.data = static_cast<std::byte*>(
        _kor_aligned_alloc(std::max(_kor_mc_remote_alignment(), buffer_size), buffer_size));
    if (!buffer.data) return KOR_ST_NO_MEMORY;
    return _kor_mc_register_local(reinterpret_cast<std::uintptr_t>(buffer.data), buffer_size,
                                  &buffer.cookie, kor_mc::shared);
}

} // namespace

kor_status _kor_ioreporting_start(std::uint32_t handle) {
    if (KOR_image.diagnostics.own_io_reports)
        if (const kor_status status = allocate_own_buffer()) return status;
    state.loop.handler = handle_messages;
    _kor_workloop_add_source(&_kor_endpoint_workloop, &state.loop);
    if (const kor_status status = KOR_mbi_endpoint_attach(handle, take_message, nullptr))
        return status;
    return KOR_power_register_callback(power_changed, nullptr);
}

kor_status _kor_ioreporting_add(kor_reporter* reporter) {
    if (!state.buffer.data) return KOR_ST_NOT_ACTIVE;
    return KOR_workloop_run_gated(add, reporter);
}

kor_status _kor_ioreporting_update(std::uint64_t key, std::uint32_t first,
                                   std::span<const char* const> names) {
    const kor_lock_guard guard(state.lock);
    if (!state.buffer.data) return KOR_ST_NOT_ACTIVE;
    const kor_reporter* const reporter = find(key);
    if (!reporter) return KOR_ST_NOT_FOUND;
    if (reporter->kind == kor_reporter::single) return KOR_ST_NOT_SUPPORTED;
    if (first > reporter->values || names.size() > reporter->values - first)
        return KOR_ST_INVALID_ARGUMENT;
    const std::uint32_t name_word = Record::words_of(reporter->kind) - 1;
    auto& record = *reinterpret_cast<Record*>(state.buffer.data + reporter->place);
    for (const char* const name : names) {
        std::uint64_t& shown = value_at(*reporter, first++)[name_word];
        const std::uint64_t packed = pack(name);
        if (shown != packed) record.flags |= Record::names_changed;
        shown = packed;
    }
    return KOR_ST_OK;
}

kor_status _kor_ioreporting_update_one(std::uint64_t key, std::uint32_t index, const char* name) {
    return _kor_ioreporting_update(key, index, {&name, 1});
}
