// Starts at once, whatever trigger is asked for, and has only this generation's registers.

#include "camera/drivers/Timer/CISPTimer.h"

#include "arch/mmio.h"
#include "arch/processor.h"
#include "pellum/check.h"
#include "pellum/hardware/CISRManager.h"

#include <algorithm>

namespace {

enum : std::uintptr_t {
    config = 0x00,
    control = 0x04,
    target = 0x0c,
    int_enable = 0x10,
    int_status = 0x14,
};
constexpr std::uint32_t auto_reload = 1 << 8;
constexpr std::uint32_t enable = 1, clear = 0x10;
constexpr std::uint32_t target_interrupt = 0x10, all_interrupts = 0x1111;

constexpr std::uint64_t giga = 1'000'000'000;

} // namespace

CISPTimer::CISPTimer(const char* name, CObject* parent, void* base, int line,
                     unsigned int frequency)
    : CDeviceDriver(name, parent, base), line_(static_cast<unsigned int>(line)),
      frequency_(frequency), isrhandle_(CISRManager::Instance()->Register(line_, ISR, this)) {
    PELLUM_CHECK(ASSERT, isrhandle_ != 0);
    // Halt() and not Stop(), which does nothing for a timer that isn't marked as running: the
    // registers are quietened whatever state they were left in.
    Halt();
}

CISPTimer::~CISPTimer() {
    // Comes first, so that the line is masked before its handler goes.
    Stop();
    CISRManager::Instance()->Unregister(isrhandle_);
}

std::uintptr_t CISPTimer::At(std::uintptr_t offset) const {
    return reinterpret_cast<std::uintptr_t>(baseAddr_) + offset;
}

int CISPTimer::Start(unsigned int period, int count, Callback callback, void* context, eTrigger,
                     eExternalTriggerSource, eExternalTriggerEdge) {
    // Keeps the interrupt out while fields and registers are being set, so that ISR() finds them
    // complete.
    const arch::IrqMask mask;
    if (count == 0 || running_) return -1;
    callback_ = callback;
    context_ = context;
    remaining_ = count;
    tick_ = 0;
    running_ = true;
    // `period` is in nanoseconds and is rounded to the nearest tick: at 24 MHz, 1,000 become 24
    // ticks, and 10 become 0, which the clamp below raises to 1.
    const std::uint64_t ticks = (std::uint64_t{period} * frequency_ + giga / 2) / giga;
    arch::write32(At(config), auto_reload);
    arch::write32(At(target), static_cast<std::uint32_t>(std::clamp<std::uint64_t>(ticks, 1, ~0u)));
    arch::write32(At(int_enable), target_interrupt);
    CISRManager::Instance()->Unmask(line_);
    arch::write32(At(control), enable | clear);
    return 0;
}

void CISPTimer::Stop() {
    const arch::IrqMask mask;
    if (running_) Halt();
}

void CISPTimer::Halt() {
    CISRManager::Instance()->Mask(line_);
    arch::write32(At(control), 0);
    arch::write32(At(int_enable), 0);
    arch::write32(At(int_status), all_interrupts);
    callback_ = nullptr;
    remaining_ = 0;
    running_ = false;
}

int CISPTimer::ISR(void* timer) {
    auto& self = *static_cast<CISPTimer*>(timer);
    // Acknowledged before the callback runs, so that a tick which falls into a long callback can
    // raise the interrupt again.
    arch::write32(self.At(int_status), arch::read32(self.At(int_status)));
    ++self.tick_;
    if (self.callback_ != nullptr) self.callback_(self.tick_, self.context_);
    // A count of 3 halts after the third tick; a negative one is never used up and runs until
    // Stop(). If the callback has called Stop(), `remaining_` is 0 already and nothing is halted
    // twice.
    if (self.remaining_ > 0 && --self.remaining_ == 0) self.Halt();
    return 1;
}
