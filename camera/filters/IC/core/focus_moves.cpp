// What the lens's moves need of the capture filter. The lens controller makes the steps.

#include "camera/filters/IC/core/common.h"

#include "camera/filters/LensController/CLensController.h"

/// Answers the µs that the lens takes to settle.
ic::u32 CImageCaptureAbrin::StartMoveToPosition(u16 target, bool finalMove) {
    return focus.afMultiStepTimer != nullptr ? hFSMFocus.Start(*hAutoFocus, target, finalMove)
                                             : hFSMFocus.Jump(*hAutoFocus, target);
}

bool CImageCaptureAbrin::FocusStep(u16 position, u16 fraction, bool fine) {
    if (hLensController == nullptr) return false;
    if (fine)
        hLensController->MoveToPosition(channel, position, fraction);
    else
        hLensController->MoveToPosition(channel, position);
    return true;
}

void CImageCaptureAbrin::FocusDelay(u32 nanoseconds) {
    constexpr u32 shortest = 200'000; // the lens controller's task needs a turn
    const auto expired = [](unsigned long, void* filter) {
        static_cast<CImageCaptureAbrin*>(filter)->Signal(ic::afTimerSema);
    };
    focus.afMultiStepTimer->Stop();
    focus.afMultiStepTimer->Start(std::max(nanoseconds, shortest), 1, expired, this);
}

void CImageCaptureAbrin::FocusArrived() { hFSM.Post(Event::FOCUS_SETTLED); }
