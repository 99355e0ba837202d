/*
 * Body of the recovery thread: it waits for recovery events and passes them through a table to one
 * of two handlers. Both end in KQOHALWaitForIdle, which does the actual recovery; they differ in
 * whether the failure is already certain when they call it.
 */
#include "graphics/core/bodies.h"
#include "graphics/core/events.h"
#include "graphics/core/gpu.h"
#include "graphics/core/interrupts.h"
#include "graphics/core/reports.h"
#include "graphics/recovery/wait_for_idle.h"

namespace graphics {

namespace {

template <typename Step>
void traced(std::uint32_t number, Step step) {
    trace(TraceCode::recovery_step_begins, number);
    step();
    trace(TraceCode::recovery_step_ends, number);
}

void give_up_on_gpu() {
    // Setting the state first settles the matter: evaluate_stop returns at once on failed and
    // can't turn it back into stopping or normal.
    firmware_status().state = wire::FirmwareStatus::failed;
    kqoGPUHalted = true;
}

void kqoRecoverFromFault(std::uint32_t, std::uint32_t* pending) {
    traced(1, [] {
        give_up_on_gpu();
        // Bits are added to those already collected, and the mask drops status bits that aren't
        // among the wanted interrupts.
        kqoFaultStatus |= read(gpu::interrupt_status) & interrupt_mask();
        KQOHALWaitForIdle();
    });
    *pending = 0;
}

void kqoHandleStopRequest(std::uint32_t, std::uint32_t*) {
    traced(2, [] {
        // Without a request the state stays as it is, and evaluate_stop decides whether the GPU is
        // stuck.
        if (firmware_status().stop_requested) give_up_on_gpu();
        KQOHALWaitForIdle();
    });
}

constexpr kqoEventHandlerEntry kqoRecoveryEventTable[] = {
    {recovery_event::fault, kqoRecoverFromFault, 0},
    {recovery_event::stop, kqoHandleStopRequest, 0},
};

} // namespace

void kqoRecoveryThread(void*) {
    for (;;)
        dispatch(kqoRecoveryEventTable, kqoWaitEvents(kqoRecoveryEvents));
}

} // namespace graphics
