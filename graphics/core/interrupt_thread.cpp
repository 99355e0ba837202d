#include "graphics/core/bodies.h"
#include "graphics/core/events.h"
#include "graphics/core/gpu.h"
#include "graphics/core/interrupts.h"
#include "graphics/core/reports.h"
#include "graphics/core/threads.h"
#include "graphics/work/command_processor.h"
#include "graphics/work/data_master_events.h"

namespace graphics {

namespace {

template <typename Step>
void traced(std::uint32_t kind, Step step) {
    trace(TraceCode::interrupt_step_begins, kind, kqoGPUEvents);
    step();
    trace(TraceCode::interrupt_step_ends, kind, kqoGPUEvents);
}

void kqoHandleGPUInterrupt(std::uint32_t, std::uint32_t*) {
    kqoGPUEvents |= read(gpu::interrupt_status) & interrupt_mask();
    if ((kqoGPUEvents & fault_bits()) == 0) {
        write(gpu::interrupt_acknowledge, kqoGPUEvents);
        enable_gpu_interrupt();
    } else if (!has_failed()) {
        // A fault keeps the line masked: the recovery thread takes over. If it came right behind
        // another event, the interrupt's handler hasn't seen it.
        kqoPostEvent(kqoRecoveryEvents, recovery_event::fault);
    }
    if (kqoGPUEvents & gpu::interrupt::vertex_slots)
        traced(0, [] { kqoHandleDataMasterEvents(EventKind::vertex_slots, false); });
    if (kqoGPUEvents & gpu::interrupt::mark)
        traced(2, [] { kqoGPUEvents &= ~gpu::interrupt::mark; });
    if (kqoGPUEvents & gpu::interrupt::commands) traced(3, process_commands);
    // Stopped work gives its slot up without a word, and the off phase waits for just that.
    if (kqoInterruptPowerState & power_state::draining)
        kqoPostEvent(kqoMainEvents, main_event::wake);
}

void kqoHandleDataMasterEvent(std::uint32_t kind, std::uint32_t*) {
    trace(TraceCode::interrupt_step_begins, kind);
    kqoHandleDataMasterEvents(static_cast<EventKind>(kind), true);
    trace(TraceCode::interrupt_step_ends, kind);
}

void kqoResetInterruptPowerState(std::uint32_t, std::uint32_t*) {
    kqoInterruptPowerState = power_state::off;
}

void kqoSetInterruptPowerState(std::uint32_t event, std::uint32_t*) {
    if (event == interrupt_event::draining)
        kqoInterruptPowerState |= power_state::draining;
    else
        kqoInterruptPowerState =
            event == interrupt_event::powered_on ? power_state::on : power_state::off;
}

constexpr kqoEventHandlerEntry kqoInterruptEventTable[] = {
    {interrupt_event::gpu, kqoHandleGPUInterrupt, 0},
    {interrupt_event::reset, kqoResetInterruptPowerState, 0},
    {interrupt_event::powered_on, kqoSetInterruptPowerState, interrupt_event::powered_on},
    {interrupt_event::powered_off, kqoSetInterruptPowerState, interrupt_event::powered_off},
    {interrupt_event::draining, kqoSetInterruptPowerState, interrupt_event::draining},
    {interrupt_event::vertex_slots, kqoHandleDataMasterEvent,
     static_cast<std::uint32_t>(EventKind::vertex_slots)},
    {interrupt_event::commands, kqoHandleDataMasterEvent,
     static_cast<std::uint32_t>(EventKind::commands)},
};

} // namespace

void kqoInterruptThread(void*) {
    for (;;) {
        const std::uint32_t pending = kqoWaitEvents(kqoInterruptEvents);
        const kor_lock_guard guard(kqoInterruptLock);
        dispatch(kqoInterruptEventTable, pending);
    }
}

} // namespace graphics
