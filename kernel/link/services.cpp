#include "kernel/link/services.h"

#include "kernel/abort.h"
#include "kernel/image.h"
#include "kernel/link/crashlog_endpoint.h"
#include "kernel/link/io_reporting_endpoint.h"
#include "kernel/link/management.h"
#include "kernel/link/route.h"
#include "kernel/link/syslog_endpoint.h"
#include "kernel/threads/workloop.h"

#include <algorithm>

namespace {

/// What serves an endpoint of the kernel's own, on the workloop's thread.
struct Service {
    std::uint32_t endpoint;
    kor_status (*start)(std::uint32_t handle);
};
constexpr Service services[] = {
    {kor_endpoints::management, _kor_management_start},
    {kor_endpoints::crashlog, _kor_crashlog_endpoint_start},
    {kor_endpoints::syslog, _kor_syslog_endpoint_start},
    {kor_endpoints::io_reporting, _kor_ioreporting_start},
};

// With room for a crash log, which is written on the stack of whoever gives up.
constexpr std::size_t stack_size = 4096;
constexpr std::uint32_t priority = 57;

void start_service(std::uint32_t endpoint) {
    const auto* const service = std::ranges::find(services, endpoint, &Service::endpoint);
    if (service == std::end(services)) return;
    const kor_status status = service->start(endpoint);
    KOR_ASSERT("endpoint", ((KOR_ST_OK == status) || (KOR_ST_NOT_SUPPORTED == status)));
}

} // namespace

kor_status _kor_link_start() {
    const std::span<const kor_endpoint> endpoints = KOR_image.endpoints;
    if (endpoints.empty()) return KOR_ST_OK;
    if (const kor_status status = _kor_mbi_route_build(endpoints)) return status;

    const auto is_system = [](const kor_endpoint& endpoint) {
        return endpoint.number <= kor_endpoints::last_system;
    };
    if (std::ranges::none_of(endpoints, is_system)) return KOR_ST_OK;
    if (const kor_status status = _kor_workloop_init(&_kor_endpoint_workloop, "kor_ep_work",
                                                     nullptr, stack_size, priority))
        return status;
    for (const kor_endpoint& endpoint : endpoints)
        start_service(endpoint.number);
    return KOR_ST_OK;
}
