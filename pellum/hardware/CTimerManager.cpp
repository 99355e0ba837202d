/*
 * Runs a hardware timer that either drives the kernel's tick or calls a callback at every period.
 * The constructor's `rtos` flag picks the handler registered for the interrupt line, and
 * rtosInstance marks the tick timer for the other methods. A new period is accepted only while the
 * timer stands still. Run, Stop and Pause switch the hardware, the line and started_ together
 * under an interrupt mask, since the handler shares this state and may stop the timer itself.
 */
#include "pellum/hardware/CTimerManager.h"

#include "arch/processor.h"
#include "pellum/check.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/port/port.h"

namespace port = pellum::port;

CTimerManager* CTimerManager::rtosInstance = nullptr;

CTimerManager::CTimerManager(const char* name, CObject* parent, std::uint32_t minimum,
                             std::uint32_t maximum, int line, bool rtos)
    : CObject(name, parent), minimum_(minimum), maximum_(maximum),
      line_(static_cast<unsigned>(line)) {
    handle_ =
        CISRManager::Instance()->Register(line_, rtos ? ServiceRoutine : TimerIteration, this);
    if (!rtos) return;
    // Set before the timestamp function is handed over, because that function reads the count
    // through rtosInstance without a null check.
    rtosInstance = this;
    port::set_timestamps(RTOSCountInISRTimestamp);
}

CTimerManager::~CTimerManager() {
    PELLUM_CHECK(ASSERT, started_ == false);
    if (CISRManager::Instance() != nullptr) CISRManager::Instance()->Unregister(handle_);
    if (this != rtosInstance) return;
    port::set_timestamps(nullptr);
    rtosInstance = nullptr;
}

bool CTimerManager::IsAllowed(std::uint32_t nanosecs) const {
    PELLUM_CHECK_TEXT(PRE, "nanosecs >= minimum", nanosecs >= minimum_, return false);
    PELLUM_CHECK_TEXT(PRE, "nanosecs <= maximum", nanosecs <= maximum_, return false);
    return !started_;
}

int CTimerManager::PeriodSet(std::uint32_t nanosecs) {
    if (!IsAllowed(nanosecs)) return -1;
    if (this == rtosInstance) {
        // Whole ticks per second, the remainder dropped: 1,000,000 ns gives 1000, the most the
        // check accepts, and 3,000,000 ns gives 333.
        const std::uint32_t clkrate = 1'000'000'000 / nanosecs;
        PELLUM_CHECK(ASSERT, clkrate <= 1000); // the kernel's times have this resolution
        port::set_tick_rate(clkrate);
    }
    period_ = nanosecs;
    HWReset();
    return 0;
}

int CTimerManager::Start(std::uint32_t nanosecs, int count, Callback callback, void* argument) {
    PELLUM_CHECK(PRE, this != rtosInstance, return -1);
    // A count of 0 is refused because TimerIteration would take it, like any number below 1, for
    // endless.
    if (count == 0 || callback == nullptr || !IsAllowed(nanosecs)) return -1;
    period_ = nanosecs;
    HWReset();
    count_ = count;
    iteration_ = 0;
    callback_ = callback;
    argument_ = argument;
    Run();
    return 0;
}

int CTimerManager::Start() {
    // Pause keeps the callback and Stop clears it, so a timer with a callback can go on from here
    // after Pause but not after Stop.
    const bool somebody_waits = this == rtosInstance || callback_ != nullptr;
    if (started_ || period_ == 0 || !somebody_waits) return -1;
    Run();
    return 0;
}

void CTimerManager::Run() {
    const arch::IrqMask mask;
    CISRManager::Instance()->Unmask(line_);
    HWStart();
    started_ = true;
}

void CTimerManager::Stop() {
    const arch::IrqMask mask; // the last period may end at the same time
    if (!started_) return;
    HWStop();
    CISRManager::Instance()->Mask(line_);
    callback_ = nullptr;
    count_ = 0;
    started_ = false;
}

bool CTimerManager::Pause() {
    const arch::IrqMask mask;
    if (!started_) return false;
    HWStop();
    CISRManager::Instance()->Mask(line_);
    started_ = false;
    return true;
}

void CTimerManager::Resume() { Start(); }

int CTimerManager::ServiceRoutine(void* timer) {
    static_cast<CTimerManager*>(timer)->HWClearIRQ();
    port::tick();
    return 1;
}

int CTimerManager::TimerIteration(void* timer) {
    CTimerManager& it = *static_cast<CTimerManager*>(timer);
    it.HWClearIRQ();
    if (it.callback_ == nullptr) return 1; // stopped while its last interrupt was on the way
    it.callback_(++it.iteration_, it.argument_);
    // With a count of 3 the callback sees iterations 1, 2 and 3, then the count reaches 0 and the
    // timer stops. If the callback calls Stop itself, the count is already 0 here.
    if (it.count_ >= 1 && --it.count_ == 0) it.Stop();
    return 1;
}

std::uint32_t CTimerManager::RTOSCountInISRTimestamp() {
    return static_cast<std::uint32_t>(rtosInstance->CountInISRGet());
}

int CTimerManager::Info() const {
    const PellumPrinter print = Outputter();
    CObject::Info();
    print("  RTOS timer = %s\n", this == rtosInstance ? "YES" : "NO");
    print("  Interrupt line = %lu [handle = %lu]\n", static_cast<unsigned long>(line_),
          static_cast<unsigned long>(handle_));
    if (started_ && count_ != endless && callback_ != nullptr)
        print("  started = YES [%ld to go]\n", static_cast<long>(count_));
    else
        print("  started = %s\n", started_ ? "YES [indefinite]" : "NO");
    if (callback_ != nullptr) print("  call-back = %p\n", reinterpret_cast<void*>(callback_));
    print("  max period [ns] = %ld\n", static_cast<long>(maximum_));
    print("  min period [ns] = %ld\n", static_cast<long>(minimum_));
    return print("  cur period [ns] = %ld\n", static_cast<long>(period_));
}
