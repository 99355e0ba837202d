#include "camera/drivers/Timer/CISPTimer.h"

#include "arch/processor.h"
#include "pellum/check.h"
#include "pellum/hardware/CISRManager.h"

#include <algorithm>

namespace {

constexpr std::uint32_t timer_auto_reload = 1 << 8, timer_triggered = 1 << 16;
constexpr std::uint32_t timer_running = 1, timer_clear = 0x10;
constexpr std::uint64_t nanoseconds = 1'000'000'000;

/// To the nearest, within 32 bits.
std::uint32_t rounded_quotient(std::uint64_t dividend, std::uint64_t divisor) {
    if (divisor == 0) return 0;
    return static_cast<std::uint32_t>(
        std::min<std::uint64_t>((dividend + divisor / 2) / divisor, UINT32_MAX));
}

} // namespace

CISPTimer::CISPTimer(const char* name, CObject* parent, void* base, int line,
                     unsigned int frequency)
    : CDeviceDriver(name, parent, base), line_(static_cast<unsigned int>(line)),
      frequency_(frequency), minPeriod_(rounded_quotient(nanoseconds, frequency)),
      maxPeriod_(frequency == 0 ? 0
                                : static_cast<std::uint32_t>(std::min<std::uint64_t>(
                                      (nanoseconds << 32) / frequency, UINT32_MAX))),
      isrhandle(CISRManager::Instance()->Register(line_, ISR, this)) {
    PELLUM_CHECK(ASSERT, isrhandle != 0);
    CISPTimer::ClockDivisorSet(0);
    Halt();
}

CISPTimer::~CISPTimer() {
    Stop();
    CISRManager::Instance()->Unregister(isrhandle);
}

int CISPTimer::Start(unsigned int period, int count, Callback callback, void* context,
                     eTrigger trigger, eExternalTriggerSource source, eExternalTriggerEdge edge) {
    const arch::IrqMask mask;
    if (count == 0 || running_) return -1;
    callback_ = callback;
    context_ = context;
    tick_ = 0;
    period_ = std::clamp(period, minPeriod_, maxPeriod_);
    remaining_ = count;
    ModeConfig(trigger, AUTO_RELOAD_ON);
    TriggerSelect(source, edge);
    SetTarget(rounded_quotient(std::uint64_t{period_} * frequency_, nanoseconds));
    InterruptEnable(TIMER_INT_TARGET);
    running_ = true;
    Enable(true);
    return 0;
}

void CISPTimer::Stop() {
    const arch::IrqMask mask;
    if (running_) Halt();
}

void CISPTimer::Halt() {
    Enable(false);
    InterruptDisable(TIMER_INT_ALL);
    ClearAllInt();
    callback_ = nullptr;
    remaining_ = 0;
    running_ = false;
}

int CISPTimer::ISR(void* timer) {
    auto& self = *static_cast<CISPTimer*>(timer);
    self.ClearInt();
    ++self.tick_;
    if (self.callback_ != nullptr) self.callback_(self.tick_, self.context_);
    if (self.remaining_ > 0 && --self.remaining_ == 0) self.Halt();
    return 1;
}

int CISPTimer::Info() const {
    const PellumPrinter print = Outputter();
    CDeviceDriver::Info();
    print("  Interrupt line = %lu [handle = %lu]\n", std::uint64_t{line_},
          std::uint64_t{isrhandle});
    print("  Interrupt Cnt = %d\n", static_cast<int>(tick_));
    if (!running_)
        print("  started = NO\n");
    else if (remaining_ == endless || callback_ == nullptr)
        print("  started = %s\n", "YES [indefinite]");
    else
        print("  started = YES [%ld to go]\n", long{remaining_});
    if (callback_ != nullptr) print("  call-back = %p\n", reinterpret_cast<void*>(callback_));
    print("  max period [ns] = %ld\n", long{maxPeriod_});
    print("  min period [ns] = %ld\n", long{minPeriod_});
    return print("  cur period [ns] = %ld\n", long{period_});
}

// --- the registers -------------------------------------------------------------------------------

void CISPTimer::Clear() { Registers().set(CONTROL, timer_clear); }

void CISPTimer::Enable(bool on) {
    if (on)
        CISRManager::Instance()->Unmask(line_);
    else
        CISRManager::Instance()->Mask(line_);
    Registers().set(CONTROL, timer_running, on);
}

void CISPTimer::ModeConfig(eTrigger trigger, eAutoReload reload) {
    Registers().change(CONFIG, timer_triggered | timer_auto_reload,
                       (trigger == TRIGGER_EXTERNAL ? timer_triggered : 0) |
                           (reload == AUTO_RELOAD_ON ? timer_auto_reload : 0));
}

void CISPTimer::TriggerSelect(eExternalTriggerSource source, eExternalTriggerEdge edge) {
    constexpr std::uint32_t field = TRIGGER_SOURCE_3;
    PELLUM_CHECK_TEXT(ASSERT, "0", (source & ~field) == 0);
    Registers().change(CONFIG, field, source);
    EdgeSelect(1 << 24, edge);
}

void CISPTimer::EdgeSelect(std::uint32_t bit, eExternalTriggerEdge edge) {
    PELLUM_CHECK_TEXT(ASSERT, "0", edge <= TRIGGER_EDGE_FALLING);
    Registers().set(CONFIG, bit, edge == TRIGGER_EDGE_FALLING);
}

void CISPTimer::ClockDivisorSet(unsigned char divisor) { Registers().change(CONFIG, 0xF, divisor); }

std::uint32_t CISPTimer::TickGet() const { return Registers().read(TIMER_VAL); }

void CISPTimer::SetTarget(unsigned int ticks) {
    Registers().write(TARGET, ticks);
    Clear();
}

void CISPTimer::InterruptEnable(eTimerInterruptSource source) {
    Registers().set(INT_EN, InterruptBits(source));
}

void CISPTimer::InterruptDisable(eTimerInterruptSource source) {
    Registers().clear(INT_EN, InterruptBits(source));
}

void CISPTimer::ClearInt() { Registers().acknowledge(INT_STATUS); }

void CISPTimer::ClearAllInt() { Registers().write(INT_STATUS, InterruptBits(TIMER_INT_ALL)); }
