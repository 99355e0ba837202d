#include "kernel/link/crashlog_endpoint.h"

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/diagnostics/crashlog_sections.h"
#include "kernel/image.h"
#include "kernel/link/endpoint.h"
#include "kernel/link/host_buffer.h"
#include "kernel/link/mbi.h"
#include "kernel/link/route.h"
#include "kernel/memory/cache.h"
#include "kernel/power/power.h"

namespace {

constexpr std::size_t wanted_size = 64 << 10;

using Command = kor_crashlog_command;
constexpr std::uint64_t command_bits = (std::uint64_t{1} << 56) - 1;

constinit kor_host_buffer host_buffer;

std::uint32_t take_message(void*, std::uint64_t message) {
    switch (static_cast<Command>(message & command_bits)) {
    case Command::crash:
        _kor_crashlog_request(kor_crash_type::requested_by_host);
        return 1;
    case Command::snapshot:
        _kor_crashlog_request(kor_crash_type::snapshot);
        return 1;
    case Command::clear:
        _kor_crashlog_clear();
        return 1;
    }
    host_buffer.take_offer(*_mbi_routes[0]->endpoint(kor_endpoints::crashlog), message);
    return 1;
}

kor_status install_host_buffer() {
    if (const kor_status status =
            host_buffer.borrow(kor_endpoints::crashlog, wanted_size, kor_mc::transient))
        return status;
    return KOR_crashlog_init(host_buffer.data, host_buffer.size);
}

void power_changed(void*, std::uint32_t previous, std::uint32_t next) {
    const std::span<std::byte> own = KOR_image.diagnostics.crashlog_buffer;
    if (next == KOR_POWER_ON && _kor_power_state_loses_buffers(previous)) {
        if (own.empty()) {
            install_host_buffer(); // a host without memory for it gets no crash log
            return;
        }
        const kor_status status =
            _kor_announce_memory(kor_endpoints::crashlog, own.data(), own.size());
        KOR_ASSERT("crashlog_mbi", status == KOR_ST_OK);
    } else if (own.empty() && next != previous && _kor_power_state_loses_buffers(next)) {
        KOR_crashlog_init(nullptr, 0);
        host_buffer.unmap();
    }
}

} // namespace

kor_status _kor_crashlog_endpoint_start(std::uint32_t handle) {
    if (const kor_status status = _kor_crashlog_add_memory_map()) return status;
    const std::span<std::byte> own = KOR_image.diagnostics.crashlog_buffer;
    if (!own.empty())
        if (const kor_status status = KOR_crashlog_init(own.data(), own.size())) return status;
    if (const kor_status status = KOR_mbi_endpoint_attach(handle, take_message, nullptr))
        return status;
    return KOR_power_register_callback(power_changed, nullptr);
}

kor_status _kor_crashlog_buffer_flush(const std::byte* buffer, std::size_t size) {
    KOR_cache_clean_invalidate(buffer, size);
    kor_status status;
    while ((status = _kor_announce_memory(kor_endpoints::crashlog, buffer, size, 0)) == KOR_ST_FULL)
        arch::relax();
    return status;
}
