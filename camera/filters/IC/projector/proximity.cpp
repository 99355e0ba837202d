// The proximity sensor can't measure while the projector shines. It is told when that is on, and
// of the window before each pulse.

#include "camera/filters/IC/projector/common.h"

#include "camera/filters/MotionCapture/CMotionCaptureBase.h"

namespace {

constexpr ic::u32 windows_taken = 0x70000000; ///< of ic::Projector::proximityWindow

} // namespace

void CProjectorControl::ProximityStart() {
    proximity_ = {.window = proximity_.window}; // a tool may have set it
    filter_.projector.windowRequest = noId;
    CMotionCaptureBase* const link = CMotionCaptureBase::pInstance;
    if (link == nullptr || Has(ignoresProximity)) return;
    link->QuentiReportSubscribe();
    proximity_.subscribed = true;
    proximity_.sentPeriod = period_;
    if (enabled_ && table_.Exists()) QuentiSignal(1, on, period_);
}

void CProjectorControl::ProximityStop() {
    SignalOff();
    CMotionCaptureBase* const link = CMotionCaptureBase::pInstance;
    if (std::exchange(proximity_.subscribed, false) && link != nullptr)
        link->QuentiReportUnsubscribe();
}

void CProjectorControl::SignalOff() {
    if (proximity_.id != noId) QuentiSignal(proximity_.id, off);
}

bool CProjectorControl::QuentiSignal(u32 id, Signal signal, u32 value) {
    if (signal <= on && id == proximity_.id && signal == proximity_.last &&
        (signal == off || value == proximity_.sentPeriod))
        return true;
    if (signal > on && proximity_.last == off) return false;
    if (signal == off && !firstFramePending_) TimerStop();
    if (signal == on) proximity_.justOn = true, proximity_.sentPeriod = value;
    proximity_.id = signal == off ? noId : id;
    proximity_.last = signal;
    PROJECTOR_TRACE(tracesSignals, "ProjectorQuentiSignal %d %d %d @ %llu\n", id, signal, value,
                    ic::now_us());
    if (CMotionCaptureBase::pInstance != nullptr && !Has(silent))
        CMotionCaptureBase::pInstance->SendTarsaSignalToQuenti(id, signal, value);
    return true;
}

/// That it is on: under a new name, for the first time, or at another rate.
void CProjectorControl::Announce() {
    const u32 requested = std::exchange(filter_.projector.windowRequest, noId);
    if (requested != noId)
        QuentiSignal(requested, on, period_);
    else if (proximity_.id == noId)
        QuentiSignal(1, on, period_);
    else if (proximity_.sentPeriod != period_)
        QuentiSignal(proximity_.id, on, period_);
}

/// Then the windows are the driver's own.
bool CProjectorControl::MeasuresCapacitance() const {
    constexpr u32 shortest = 200;
    return Has(measuresCapacitance) &&
           (filter_.projector.proximityWindow & windows_taken) == windows_taken &&
           proximity_.window >= shortest;
}

void CProjectorControl::WindowsTake(bool capacitance, u32 value) {
    const CScopedLock guard(mutex_);
    if (capacitance) {
        filter_.projector.controlWord |= measuresCapacitance;
        proximity_.window = value;
    } else if (value != 0 && CMotionCaptureBase::pInstance != nullptr) {
        CMotionCaptureBase::pInstance->SendTarsaSignalToQuenti(1, on, value);
    }
    filter_.projector.controlWord |= ignoresDepth | ignoresProximity;
    filter_.projector.proximityWindow |= windows_taken;
    WindowsPrint("disable");
}

void CProjectorControl::WindowsReturn() {
    const CScopedLock guard(mutex_);
    filter_.projector.controlWord &= ~u32{ignoresDepth | ignoresProximity};
    filter_.projector.proximityWindow &= ~windows_taken;
    WindowsPrint("enable");
}

void CProjectorControl::WindowsPrint(const char* change) const {
    CLogger::Print("%s: %s quenti window %x %x\n", filter_.NameGet(), change,
                   filter_.projector.controlWord, filter_.projector.proximityWindow);
}

void CProjectorControl::WindowUpdate() {
    constexpr std::int64_t margin = 1020, firstFrameLead = 7000, shortest = 100;
    const auto passed = static_cast<std::int64_t>(ic::now_us() - frameStart_);
    if (MeasuresCapacitance()) {
        driver_.SpecialFn(9, 3, 2, 0);
        return TimerStart(static_cast<u32>(std::max(proximity_.window - passed, shortest)));
    }
    if (Has(noWindows)) return;
    if (driver_.ProjectorIsFiring(filter_.currentFrameRate, nullptr, nullptr)) Announce();
    std::int64_t& window = proximity_.window;
    window =
        std::int64_t{period_} - Configured().mode - passed - firstFramePending_ * firstFrameLead;
    if (window < std::max<std::int64_t>(filter_.projector.proximityWindow, margin + 1)) return;
    window -= margin;
    if (QuentiSignal(proximity_.id, windowOpen, static_cast<u32>(window)))
        TimerStart(static_cast<u32>(window));
}

void CProjectorControl::WindowEnd() {
    if (MeasuresCapacitance())
        driver_.SpecialFn(9, 3, 1, 0);
    else
        QuentiSignal(proximity_.id, windowClosed);
}
