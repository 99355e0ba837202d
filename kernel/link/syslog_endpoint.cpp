#include "kernel/link/syslog_endpoint.h"

#include "arch/processor.h"
#include "arch/round_up.h"
#include "kernel/diagnostics/syslog.h"
#include "kernel/image.h"
#include "kernel/link/endpoint.h"
#include "kernel/link/host_buffer.h"
#include "kernel/link/management.h"
#include "kernel/link/mbi.h"
#include "kernel/link/route.h"
#include "kernel/link/syslog_ring.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/mmu.h"
#include "kernel/power/power.h"
#include "kernel/threads/scheduler.h"
#include "kernel/threads/workloop.h"

#include <utility>

namespace {

struct Device : kor_device {
    using kor_device::kor_device;

    kor_lock lock{}; ///< for writers; who waits for room keeps it
    kor_syslog_ring local{}, remote{};
    kor_host_buffer host_buffer{}; ///< the remote ring's
    bool shared = false;           ///< the host reads the local ring: there is no other
    bool is_refused = false;       ///< the host has no memory for the remote ring
    bool is_remote_awake = false;
    bool is_host_slow = false; ///< somebody has waited in vain, and it hasn't read all since
    std::uint32_t handle = 0;
    std::uint32_t host_settings[2] = {}; ///< kept for the host, without a meaning here
    kor_event_source loop{};

    kor_syslog_ring& active() { return shared ? local : remote; }
};
Device& self(kor_device* device) { return *static_cast<Device*>(device); }

// --- messages ---------------------------------------------------------------------------------

constexpr unsigned type_shift = 52;
constexpr std::uint64_t line_type = 5, geometry_type = 8;

kor_status send(const Device& device, std::uint64_t type, std::uint64_t fields,
                std::uint32_t time) {
    return KOR_mbi_endpoint_send_msg(device.handle, type << type_shift | fields, time);
}

/// Who waits for the host waits for this: a stop of the endpoint wakes them, too.
const kor_mbi_endpoint& endpoint(const Device& device) {
    kor_mbi_route* route;
    kor_mbi_endpoint* found;
    const kor_status status = _kor_mbi_find(device.handle, &route, &found);
    KOR_ASSERT("dev_syslog_mbi", KOR_ST_OK == status);
    return *found;
}

/// Waits until the host has read what it was told of, or listens no more.
template <typename Condition>
void wait_for_reader(const Device& device, Condition has_read) {
    const kor_mbi_endpoint& host = endpoint(device);
    _kor_wait_until(&host, [&] { return has_read() || !host.may_send(); });
}

/// Bits 54 and 55 tell what the host sends.
enum class FromHost : std::uint8_t { buffer, consumed, settings, unknown };

// --- writing ----------------------------------------------------------------------------------

/// A thread that keeps others from running, or the host's messages from being handled, would wait
/// for ever.
bool may_wait() {
    return arch::in_thread_context() && arch::irq_enabled() && !_kor_scheduler.paused &&
           _kor_current_thread != KOR_THREAD_INIT_THREAD &&
           !KOR_workloop_in_gate(&_kor_endpoint_workloop);
}

/// Microseconds that a line waits for a slow host. A watched loop may log much at once, or wait for
/// a thread that does: so nobody waits again before the host has read everything.
constexpr std::uint32_t patience = 20'000;

void lose_line() { __atomic_fetch_add(&_kor_syslog_lost_lines, 1, __ATOMIC_RELAXED); }

void write(Device& instance, bool waits, std::uint32_t flags, const char* file, std::uint32_t line,
           const char* format, std::va_list* arguments) {
    const bool awake = instance.is_remote_awake;
    kor_syslog_ring& ring = awake ? instance.active() : instance.local;
    const kor_time_limit limit(waits && awake && !instance.is_host_slow ? patience : 0);
    if (limit.left() != 0)
        instance.is_host_slow =
            !_kor_wait_until(&endpoint(instance), limit, [&] { return !ring.full(); });
    if (ring.full()) return lose_line();
    const std::uint32_t index = ring.write(flags, file, line, format, arguments);
    if (!awake || send(instance, line_type, index, limit.left()) == KOR_ST_OK) return;
    instance.is_host_slow = true;
    ring.release(index);
    lose_line();
}

void log(kor_device* device, std::uint32_t flags, const char* file, std::uint32_t line,
         const char* format, std::va_list* arguments) {
    Device& instance = self(device);
    if (!instance.local.base) return;
    const bool waits = may_wait() && !(flags & kor_syslog::never_wait);
    if (!arch::in_thread_context()) { // nobody can come between
        if (instance.lock.owner()) return lose_line();
        return write(instance, false, flags, file, line, format, arguments);
    }
    if ((waits ? KOR_lock_lock : KOR_lock_try)(&instance.lock) != KOR_ST_OK) return lose_line();
    write(instance, waits, flags, file, line, format, arguments);
    KOR_lock_unlock(&instance.lock);
}

kor_status flush(Device& instance) {
    const kor_lock_guard guard(instance.lock);
    if (instance.is_remote_awake)
        wait_for_reader(instance, [&] { return instance.active().empty(); });
    return KOR_ST_OK;
}

// --- what the host sends, on the endpoints' workloop ------------------------------------------

void use_buffer(Device& instance, kor_buffer_message message) {
    if (instance.shared || instance.remote.base) return; // nobody has asked for it
    const kor_status status =
        instance.host_buffer.map(message.address(), instance.remote.bytes(), kor_mc::transient);
    instance.is_refused = KOR_ST_IS_ERROR(status);
    if (!instance.is_refused) {
        instance.remote.base = instance.host_buffer.data;
        instance.remote.reset();
    }
    _kor_thread_wakeup(&endpoint(instance));
}

void consume(Device& instance, std::uint32_t index) {
    kor_syslog_ring& ring = instance.active();
    if (!ring.base || index >= ring.entries) return;
    const kor_syslog_entry* const entry = ring.at(index);
    KOR_ASSERT("dev_syslog_mbi", entry->type != SYSLOG_ENTRY_TYPE_UNUSED);
    ring.release(index);
    if (ring.empty()) instance.is_host_slow = false;
    _kor_thread_wakeup(&endpoint(instance));
}

std::uint32_t handle_messages(void* argument) {
    Device& instance = *static_cast<Device*>(argument);
    std::uint64_t message;
    while (KOR_mbi_endpoint_receive_msg(instance.handle, &message, 0) == KOR_ST_OK) {
        const auto number = static_cast<std::uint32_t>(message);
        const auto type = static_cast<FromHost>(message >> 54 & 3);
        switch (type) {
        case FromHost::buffer:
            use_buffer(instance, {message});
            break;
        case FromHost::consumed:
            consume(instance, number);
            break;
        case FromHost::settings:
            instance.host_settings[0] = number & 7;
            instance.host_settings[1] = number >> 3 & 0x7ffffff;
            break;
        case FromHost::unknown:
            // Where the host's tools know this line from.
            constexpr std::uint32_t flags = 22, line = 492;
            _kor_syslog_guarded_log(flags, "dev_syslog_mbi", line,
                                    "syslogd: Unknown command received: %u",
                                    static_cast<unsigned>(type));
            break;
        }
    }
    return 0;
}

// --- power ------------------------------------------------------------------------------------

/// Tells the host how the lines lie, and where; or asks it for a place, which it may not have. A
/// host that has stopped the endpoint is told at a later wake, as this one has to end.
void meet_host(Device& instance) {
    if (!endpoint(instance).may_send()) return;
    const kor_syslog_ring& ring = instance.active();
    const auto* const own =
        reinterpret_cast<const std::byte*>(instance.shared ? ring.base : nullptr);
    constexpr unsigned size_shift = 24;
    const std::uint64_t geometry = ring.entries | std::uint64_t{ring.message_size} << size_shift;
    kor_status status = send(instance, geometry_type, geometry, KOR_FOREVER);
    KOR_ASSERT("dev_syslog_mbi", KOR_ST_OK == status);
    instance.is_refused = false;
    status = _kor_announce_memory(instance.handle, own, ring.bytes());
    KOR_ASSERT("dev_syslog_mbi", KOR_ST_OK == status);
    wait_for_reader(instance, [&] { return ring.base || instance.is_refused; });
}

/// In the gate of the endpoints' workloop, where nobody waits for a host that has stopped
/// listening.
std::uint32_t announce_kept_lines(void* argument) {
    Device& instance = *static_cast<Device*>(argument);
    kor_syslog_ring& ring = instance.active();
    for (std::uint32_t index = ring.rdptr; index != ring.wrptr; index = ring.after(index)) {
        if (send(instance, line_type, index, KOR_FOREVER) == KOR_ST_OK) continue;
        ring.release(index);
        lose_line();
    }
    return 0;
}

void wake(Device& instance, std::uint32_t previous) {
    const bool both_are_awake =
        _kor_host_power_state == KOR_POWER_ON && management_endpoint.power_state == KOR_POWER_ON;
    if (!both_are_awake || instance.is_remote_awake) return;
    kor_syslog_ring& ring = instance.active();
    if (!instance.shared && ring.base) ring.reset();
    if (_kor_power_state_loses_buffers(previous) || !ring.base) meet_host(instance);
    if (!ring.base) return; // the lines stay here until the next wake, which asks again

    const kor_lock_guard guard(instance.lock);
    KOR_ASSERT("dev_syslog_mbi", false == instance.is_remote_awake);
    if (!instance.shared) ring.take_from(instance.local);
    KOR_workloop_run_gated(announce_kept_lines, &instance);
    instance.is_remote_awake = true;
}

void sleep(Device& instance, std::uint32_t next) {
    kor_syslog_ring& ring = instance.active();
    bool was_awake;
    std::uint32_t announced;
    {
        const kor_lock_guard guard(instance.lock);
        was_awake = std::exchange(instance.is_remote_awake, false);
        announced = ring.wrptr;
    }
    if (was_awake) wait_for_reader(instance, [&] { return ring.rdptr == announced; });
    if (instance.shared || !ring.base) return;
    KOR_cache_clean(ring.base, ring.bytes());
    if (!_kor_power_state_loses_buffers(next)) return;
    ring.base = nullptr;
    ring.wrptr = ring.rdptr = 0;
    instance.host_buffer.unmap();
}

/// Hears of the coprocessor's power, and of its host's.
void power_changed(void* device, std::uint32_t previous, std::uint32_t next) {
    if (previous == next || previous == KOR_POWER_IDLE || next == KOR_POWER_IDLE) return;
    Device& instance = *static_cast<Device*>(device);
    if (next == KOR_POWER_ON)
        wake(instance, previous);
    else if (next < previous)
        sleep(instance, next);
}

// --- the device -------------------------------------------------------------------------------

kor_status make_local_ring(Device& instance, const kor_diagnostics::Syslog& settings) {
    if (settings.message_size % 4 != 0) return KOR_ST_INVALID_ARGUMENT;
    KOR_ASSERT_VALUES("dev_syslog_mbi",
                      settings.shared || settings.local_entries <= settings.remote_entries,
                      settings.local_entries, settings.remote_entries);
    kor_syslog_ring ring{nullptr, settings.local_entries, settings.message_size};
    const std::size_t page = KOR_mmu_get_page_size();
    const std::size_t size = settings.shared ? arch::round_up(ring.bytes(), page) : ring.bytes();
    if (!settings.buffer.empty()) {
        if (settings.buffer.size() < size) return KOR_ST_BUFFER_TOO_SMALL;
        ring.base = settings.buffer.data();
    } else {
        ring.base = static_cast<std::byte*>(settings.shared ? _kor_aligned_alloc(page, size)
                                                            : _kor_malloc(size));
    }
    if (!ring.base) return KOR_ST_NO_MEMORY;
    ring.reset();
    instance.local = ring;
    return KOR_ST_OK;
}

kor_status start(Device& instance) {
    const kor_diagnostics::Syslog& settings = KOR_image.diagnostics.syslog;
    instance.shared = settings.shared;
    instance.remote = {nullptr, settings.remote_entries, settings.message_size};
    if (const kor_status status = make_local_ring(instance, settings)) return status;
    instance.loop.owner = &instance;
    instance.loop.handler = handle_messages;
    _kor_workloop_add_source(&_kor_endpoint_workloop, &instance.loop);
    const auto take_message = [](void* loop, std::uint64_t) {
        _kor_workloop_signal(static_cast<kor_event_source*>(loop));
        return 0u;
    };
    if (const kor_status status =
            KOR_mbi_endpoint_attach(instance.handle, take_message, &instance.loop))
        return status;
    if (const kor_status status = KOR_power_register_callback(power_changed, &instance))
        return status;
    return _kor_power_register_host_callback(power_changed, &instance);
}

kor_status dispatch(kor_device* device, std::uint32_t operation, std::uint64_t argument,
                    void* out) {
    switch (operation) {
    case KOR_DEV_START:
        return start(self(device));
    case KOR_DEV_NOTHING:
    case KOR_DEV_RESTART:
    case KOR_DEV_HIBERNATE:
    case KOR_DEV_RESUME:
        return KOR_ST_OK;
    case KOR_SYSLOG_FLUSH:
        return flush(self(device));
    default:
        return _kor_dev_common_dispatch(device, operation, argument, out);
    }
}

KOR_METHOD_TABLE kor_method block[] = {KOR_METHOD(dispatch), _kor_dev_bad_method,
                                       _kor_dev_bad_method, KOR_METHOD(log)};
constinit Device KOR_dev_syslog_mbi(block);

} // namespace

constinit std::uint32_t _kor_syslog_lost_lines = 0;
constinit kor_device* const KOR_DEV_SYSLOG = &KOR_dev_syslog_mbi;

kor_status _kor_syslog_endpoint_start(std::uint32_t handle) {
    KOR_dev_syslog_mbi.handle = handle;
    if (const kor_status status = _kor_syslog_guard_init()) return status;
    return KOR_DEV_CALL("endpoint", kor_dispatch, KOR_DEV_SYSLOG, KOR_DEV_START, 0, nullptr);
}
