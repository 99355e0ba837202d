// Needs nothing of the firmware: the host's tools link it, too.

#include "camera/common/trace.h"

#include <iterator>

const char* GetString_eKTraceEventLog(unsigned long id) {
    static constexpr const char* names[] = {
#define EVENT(name) "KTRACE_EVENT_" #name,
#include "camera/common/trace_events.inc"
#undef EVENT
    };
    const unsigned long index = id - (KTRACE_EVENT_BEFORE_FIRST + 1);
    return index < std::size(names) ? names[index] : nullptr;
}
