#pragma once
// The execution loop's trace points, for a host that has asked for their class.

#include "neural/common/framework/CRPCClient.h"

namespace neural {

enum class LoopTrace : std::uint32_t {
    request_received,
    event,
    request_sending,
    request_sent,
    abort_sending,
    abort_sent,
};

inline void trace_point(LoopTrace point, std::uint32_t first = 0, std::uint32_t second = 0) {
    constexpr std::uint32_t loop_class = 2;
    if (CRPCClient* const host = CRPCClient::Instance())
        host->TracePost2Host(loop_class, static_cast<std::uint32_t>(point), first, second, 0, 0);
}

} // namespace neural
