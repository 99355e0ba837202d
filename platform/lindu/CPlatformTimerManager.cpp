#include "platform/lindu/CPlatformTimerManager.h"

#include "arch/change.h"
#include "arch/mmio.h"
#include "arch/wrapper/interrupt_registers.h"
#include "pellum/check.h"
#include "platform/lindu/registers.h"

#include <algorithm>
#include <limits>

namespace {

constexpr std::uint32_t unit = 256;
constexpr std::uint64_t units(std::uint64_t ticks) { return (ticks + unit / 2) / unit; }

// Control of the processor's timers.
constexpr std::uint32_t enabled = 1, masked = 2;

// The interrupt controller's part: two words for each of the two timers.
constexpr std::uintptr_t options = lindu::interrupt_controller + interrupt_registers::local_setting;
constexpr std::uintptr_t unmask =
    lindu::interrupt_controller + interrupt_registers::local_mask_clear;
constexpr std::uint32_t options_set = 0x0e, options_cleared = 0x30;

constexpr std::uintptr_t word_of(arch::Timer timer) {
    return timer == arch::Timer::physical ? 0 : 4;
}

arch::Timer timer_at(unsigned line) {
    PELLUM_CHECK_TEXT(
        ASSERT, "0", line == lindu::source::physical_timer || line == lindu::source::virtual_timer);
    return line == lindu::source::physical_timer ? arch::Timer::physical : arch::Timer::virtual_;
}

} // namespace

CPlatformTimerManager::CPlatformTimerManager(const char* name, CObject* parent,
                                             std::uint32_t minimum, std::uint32_t maximum,
                                             unsigned line, bool rtos)
    : CTimerManager(name, parent, minimum, maximum, static_cast<int>(line), rtos),
      timer_(timer_at(line)) {
    arch::timer_set_control(timer_, masked);
}

void CPlatformTimerManager::HWReset() {
    constexpr std::uint64_t second = 1'000'000'000, longest = std::numeric_limits<int>::max();
    HWStop();
    reload_ =
        static_cast<std::uint32_t>(std::clamp<std::uint64_t>(clock * period_ / second, 1, longest));
}

void CPlatformTimerManager::HWStart() {
    const std::uintptr_t word = options + word_of(timer_);
    const arch::IrqMask mask;
    arch::timer_set_control(timer_, masked);
    arch::change32(word, options_cleared, options_set);
    arch::timer_set_ticks(timer_, reload_);
    arch::timer_set_control(timer_, enabled);
    LetThrough();
}

void CPlatformTimerManager::HWStop() { arch::timer_set_control(timer_, masked); }

void CPlatformTimerManager::HWClearIRQ() {
    const arch::IrqMask mask;
    count_ += units(reload_);
    arch::timer_set_ticks(timer_, reload_);
    LetThrough();
}

void CPlatformTimerManager::LetThrough() const {
    arch::write32(unmask + word_of(timer_), interrupt_registers::local_masked);
}

std::uint64_t CPlatformTimerManager::CountInISRGet() const {
    // A period that is over counts whole, or the tick's interrupt would seem to have taken it.
    const auto left = static_cast<std::uint32_t>(std::max(arch::timer_ticks(timer_), 0));
    return count_ + (left <= reload_ ? units(reload_ - left) : 0);
}

std::uint64_t CPlatformTimerManager::CountsToMs(std::uint64_t counts) const {
    return clock != 0 ? counts * unit * 1000 / clock : 0;
}

int CPlatformTimerManager::Info() const {
    CTimerManager::Info();
    Outputter()("  Base address = %p\n",
                reinterpret_cast<void*>(lindu::interrupt_controller + word_of(timer_)));
    return Outputter()("  Reload mechanism = %s\n", "Manual");
}
