#pragma once
// Marks of progress. Whoever passes one says so with TracePoint(): the time profiler keeps its
// name, and the host gets its number if it has asked for such traces.

#include <cstdint>

enum eKTraceEventLog : std::uint32_t {
    KTRACE_EVENT_BEFORE_FIRST = 255,
#define EVENT(name) KTRACE_EVENT_##name,
#include "camera/common/trace_events.inc"
#undef EVENT
};

/// The enumerator's name; null when there is none.
const char* GetString_eKTraceEventLog(unsigned long id);

/// In any task, at any time of the firmware's life; not in interrupts.
void TracePoint(eKTraceEventLog id);
