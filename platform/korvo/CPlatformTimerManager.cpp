/*
 * Runs the framework's timer on a periodic timer of the kernel's. Its callback is irqc with the
 * platform's timer source, so an expiry takes the same way through the interrupt manager as a line
 * does.
 */
#include "platform/korvo/CPlatformTimerManager.h"

#include "arch/processor.h"
#include "platform/korvo/CPlatformISRManager.h"
#include "platform/korvo/platform.h"

#include <algorithm>

CPlatformTimerManager::CPlatformTimerManager(const char* name, CObject* parent,
                                             std::uint32_t minimum, std::uint32_t maximum,
                                             bool rtos)
    : CTimerManager(name, parent, minimum, maximum, static_cast<int>(korvo::platform.timer_source),
                    rtos) {
    period_ = 1'000'000;
    timer_.callback = irqc;
    timer_.argument = reinterpret_cast<void*>(std::uintptr_t{korvo::platform.timer_source});
}

std::uint64_t CPlatformTimerManager::CountInISRGet() const { return arch::counter(); }

void CPlatformTimerManager::HWStart() {
    // From nanoseconds to microseconds: 1'000'000 becomes 1000. A period of 100 would become 0 and
    // is raised to 1.
    KOR_timer_call_every(&timer_, std::max(period_ / 1000, 1u));
}
