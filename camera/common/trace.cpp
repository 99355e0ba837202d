#include "camera/common/trace.h"

#include "camera/common/CTimeProfiler.h"
#include "camera/common/rpc/CRPCClient.h"

#include <iterator>
#include <string_view>

#define PREFIX "KTRACE_EVENT_"

namespace {

constexpr const char* names[] = {
#define EVENT(name) PREFIX #name,
#include "camera/common/trace_events.inc"
#undef EVENT
};

} // namespace

const char* GetString_eKTraceEventLog(unsigned long id) {
    const unsigned long index = id - (KTRACE_EVENT_BEFORE_FIRST + 1);
    return index < std::size(names) ? names[index] : nullptr;
}

void TracePoint(eKTraceEventLog id) {
    if (CTimeProfiler* const profiler = CTimeProfiler::instance) {
        const char* const name = GetString_eKTraceEventLog(id);
        profiler->Profiling(name != nullptr ? name + std::string_view(PREFIX).size()
                                            : "UNKNOWN_EVENT");
    }
    if (CRPCClient* const client = CRPCClient::instance)
        client->TracePost2Host(rpc::firmware_trace_channel, rpc::trace_point_type, id,
                               static_cast<std::uint32_t>(pellum::port::self()), 0, 0);
}
