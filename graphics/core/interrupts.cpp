#include "graphics/core/interrupts.h"

#include "graphics/core/events.h"
#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "kernel/interrupts/handlers.h"

namespace graphics {

std::uint32_t interrupt_mask() {
    return gpu::interrupt::commands | gpu::interrupt::vertex_slots | gpu::interrupt::mark |
           fault_bits();
}

namespace {

void kqoGPUInterruptHandler(void*) {
    kqoPostEvent(kqoInterruptEvents, interrupt_event::gpu);
    KOR_interrupt_disable(interrupt_line::gpu);
    if (read(gpu::interrupt_status) & fault_bits())
        kqoPostEvent(kqoRecoveryEvents, recovery_event::fault);
}

void kqoXICInterruptHandler(void*) {
    KOR_interrupt_disable(interrupt_line::alarm);
    constexpr Register32 pending{4};
    constexpr std::uint32_t number = 0x1ff, alarm = 0x162;
    const std::uint32_t source = read(pending, wire::Window::interrupt_controller) & number;
    fatal_error("kqoXICInterruptHandler",
                source == alarm ? "Received MTR Alarm interrupt from XIC but no match found in MTR "
                                  "hardware!"
                                : "XIC unexpected interupt received!");
}

} // namespace

void kqoRegisterInterrupts() {
    for (const std::uint32_t line : interrupt_line::unused)
        KOR_interrupt_disable(line);
    KOR_interrupt_attach(interrupt_line::alarm, kqoXICInterruptHandler, nullptr);
    KOR_interrupt_attach(interrupt_line::gpu, kqoGPUInterruptHandler, nullptr);
    KOR_interrupt_enable(interrupt_line::alarm);
    KOR_interrupt_enable(interrupt_line::gpu);
}

void enable_gpu_interrupt() { KOR_interrupt_enable(interrupt_line::gpu); }

void enable_interrupts() {
    write(gpu::interrupt_mask, interrupt_mask());
    enable_gpu_interrupt();
    KOR_interrupt_enable(interrupt_line::alarm);
}

} // namespace graphics
