// Firmware without a kernel: sleeps, counts the ticks of its timer, and answers each message of the
// host: {value, 1} with the value plus the number of ticks, {address, 2} after it has counted the
// word there up by one, {value, 3} with the number of its fast interrupts. {0, 0} stops it.
#include "arch/mmio.h"
#include "arch/processor.h"
#include "arch/wrapper/interrupt_registers.h"
#include "arch/wrapper/mailbox_registers.h"

extern "C" volatile std::uint64_t guest_fiqs;

namespace {

constexpr std::uintptr_t wrapper = 0x236400000;
constexpr std::uintptr_t event = wrapper + interrupt_registers::event;
constexpr std::uintptr_t local_mask_clear = wrapper + interrupt_registers::local_mask_clear;
constexpr std::uintptr_t mailbox = wrapper + 0x4000;
constexpr std::uintptr_t inbox_control = mailbox + mailbox_registers::inbox_control;
constexpr std::uintptr_t inbox = mailbox + mailbox_registers::inbox_dequeue;
constexpr std::uintptr_t outbox = mailbox + mailbox_registers::outbox_enqueue;

constexpr std::uint32_t timer = 0x70000;

std::uint32_t tick_length; ///< in counter ticks, from the host
std::uint64_t ticks;
bool done;

void arm_timer() {
    arch::timer_set_ticks(arch::Timer::virtual_, tick_length);
    arch::timer_set_control(arch::Timer::virtual_, 1);
    arch::write32(local_mask_clear, 2);
}

void answer() {
    while (!(arch::read32(inbox_control) & mailbox_registers::empty)) {
        const auto message = arch::read128(inbox);
        const auto kind = message.high & 0xffffffff;
        if (kind == 0) done = true;
        if (kind == 2) {
            auto* const word = reinterpret_cast<volatile std::uint64_t*>(message.low);
            *word = *word + 1;
        }
        arch::write128(outbox, {message.low + (kind == 3 ? guest_fiqs : ticks), kind});
    }
}

} // namespace

extern "C" void guest_interrupt() {
    for (auto next = arch::read32(event); next != 0; next = arch::read32(event)) {
        if (next == mailbox_registers::inbox_events) answer();
        if (next == timer) {
            ++ticks;
            arm_timer();
        }
    }
}

extern "C" void guest_main(std::uint64_t argument) {
    tick_length = static_cast<std::uint32_t>(argument);
    arm_timer();
    arch::write32(mailbox + mailbox_registers::mask_clear, mailbox_registers::inbox_data);
    arch::fiq_enable();
    // Masked while it looks, so that no interrupt comes between the look and the sleep.
    for (arch::irq_disable(); !done; arch::irq_disable()) {
        arch::wait_for_interrupt();
        arch::irq_enable();
    }
}
