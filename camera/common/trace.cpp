#include "camera/common/trace.h"

#include "camera/common/CTimeProfiler.h"
#include "camera/common/rpc/CRPCClient.h"

void TracePoint(eKTraceEventLog id) {
    if (CTimeProfiler* const profiler = CTimeProfiler::instance) {
        constexpr std::size_t prefix = sizeof("KTRACE_EVENT_") - 1;
        const char* const name = GetString_eKTraceEventLog(id);
        profiler->Profiling(name != nullptr ? name + prefix : "UNKNOWN_EVENT");
    }
    if (CRPCClient* const client = CRPCClient::instance)
        client->TracePost2Host(rpc::firmware_trace_channel, rpc::trace_point_type, id,
                               static_cast<std::uint32_t>(pellum::port::self()), 0, 0);
}
