/*
 * Allocates time capsules that start out zeroed; the accounting hooks have empty bodies, so
 * calling them charges nothing.
 */
#include "kernel/tracekit.h"

#include "kernel/malloc.h"

kor_time_capsule* _kor_tracekit_thread_init() {
    return static_cast<kor_time_capsule*>(_kor_calloc(1, sizeof(kor_time_capsule)));
}

// Nobody switches the accounting on yet.
void _kor_tracekit_transition_context(kor_context, bool, bool) {}
void _kor_tracekit_interrupt_timing_start(bool) {}
void _kor_tracekit_interrupt_timing_stop(bool) {}
