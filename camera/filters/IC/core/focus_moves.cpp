// The machine "ICFocus": wakes the lens, moves it and parks it, a timed step at a time. The lens
// controller makes the moves; a step is repeated until the actuator has arrived.

#include "camera/filters/IC/core/common.h"

#include "camera/filters/LensController/CLensController.h"

using ic::FocusEvent;

#define STATE(...) IC_STATE(FocusState, __VA_ARGS__)
#define ON(...) IC_TRANSITION(FocusState, FocusEvent, __VA_ARGS__)
// clang-format off
constinit const sCFSMElem CImageCaptureAbrin::icFSMDefinitionFocus[] = {
    sCFSMElem::Header("ICFocus"),
    STATE(FOCUS_IDLE),
        ON(FOCUS_BEGIN,                FOCUS_RUN,         FSMFocusMovement2Next),
        ON(FOCUS_STANDBY2INFINITY,     FOCUS_RUN_STANDBY2INFINITY),
        ON(FOCUS_INFINITY2STANDBY,     FOCUS_RUN_PARKING, FSMFocusMovement2ParkDone),
        ON(FOCUS_PARK2STANDBY,         FOCUS_RUN_PARKING, FSMFocusMovement2Next),
    STATE(FOCUS_RUN),
        ON(FOCUS_BEGIN,                FOCUS_RUN),
        ON(FOCUS_DELAY_DONE,           FOCUS_RUN,         FSMFocusMovementDone),
        ON(FOCUS_MOVE,                 FOCUS_RUN,         FSMFocusMovement2Next),
        ON(FOCUS_PARK2STANDBY,         FOCUS_RUN_PARKING),
        ON(FOCUS_INFINITY2STANDBY,     FOCUS_RUN_PARKING),
        ON(FOCUS_END,                  FOCUS_IDLE),
    STATE(FOCUS_RUN_PARKING),
        ON(FOCUS_MOVE,                 FOCUS_RUN_PARKING, FSMFocusMovement2Next),
        ON(FOCUS_DELAY_DONE,           FOCUS_RUN_PARKING, FSMFocusMovement2ParkDone),
        ON(FOCUS_PARK2STANDBY,         FOCUS_RUN_PARKING),
        ON(FOCUS_END,                  FOCUS_IDLE),
    STATE(FOCUS_RUN_STANDBY2INFINITY, FSMFocusStandby2Inf),
        ON(FOCUS_DELAY_DONE,           FOCUS_RUN_STANDBY2INFINITY),
        ON(FOCUS_INFINITY2STANDBY,     FOCUS_RUN_PARKING),
        ON(FOCUS_PARK2STANDBY,         FOCUS_RUN_PARKING),
        ON(FOCUS_BEGIN,                FOCUS_RUN_STANDBY2INFINITY),
        ON(FOCUS_STANDBY2INFINITYDONE, FOCUS_RUN,         FSMFocusMovement2Next),
    sCFSMElem::End(),
};
// clang-format on
#undef STATE
#undef ON

namespace {

enum : ic::u32 { move_planned = 1, move_settled = 2, step_planned = 3 };
constexpr int small_move = 2;       // positions
constexpr ic::u32 most_steps = 200; // of one move; then the actuator is taken to be stuck

ic::u32 aps_mode(std::size_t channel) {
    return CLensService::instance != nullptr
               ? ic::u32{CLensService::instance->GetApsRunMode(channel)}
               : 0;
}

} // namespace

/// Answers the µs that the lens takes to settle.
ic::u32 CImageCaptureAbrin::StartMoveToPosition(u16 target, bool finalMove) {
    if (hFSMFocus.In(ic::FocusState::FOCUS_RUN_PARKING)) return 0;
    ic::MultiStepFocus& move = focus.afMultiStepCtrl;
    move.startPosition = hAutoFocus->CurrentPositionGet();
    move.targetPosition = target;
    move.delta = move.startPosition - target;
    move.fraction = 0;
    move.steps = 0;
    move.landing = false;
    if (focus.afMultiStepTimer == nullptr) {
        if (hLensController != nullptr) hLensController->MoveToPosition(channel, target);
        FocusLog(move.startPosition, target, move_planned, hAutoFocus->SettlingTimeGet());
        return hAutoFocus->SettlingTimeGet();
    }

    const u32 settlingTime = PrepareToMove(finalMove);
    FocusLog(move.startPosition, move.nextPosition, move_planned, move.delay);
    PELLUM_MESSAGE(debugLevel_, "%s: (%s) targetPos = %d, settlingTime=%d, finalMove %d\n",
                   NameGet(), hFSMFocus.Label(), target, settlingTime, finalMove);
    FocusEvent event = FocusEvent::FOCUS_BEGIN;
    if (FocusIsParked()) {
        const u32 mode = aps_mode(channel);
        hAutoFocus->Standby(false);
        if (mode != LC_APS_MODE_CLOSED_LOOP && mode != LC_APS_MODE_GCOL && mode != 7)
            event = FocusEvent::FOCUS_STANDBY2INFINITY;
    } else if (target == 0 && finalMove) {
        event = move.startPosition == 0 ? FocusEvent::FOCUS_INFINITY2STANDBY
                                        : FocusEvent::FOCUS_PARK2STANDBY;
    }
    hFSMFocus.Post(event);
    return settlingTime;
}

ic::u32 CImageCaptureAbrin::PrepareToMove(bool finalMove) {
    ic::MultiStepFocus& move = focus.afMultiStepCtrl;
    move.hwSlewRate = true;
    GetNextMove();
    if (move.targetPosition == 0 && finalMove)
        move.delay = hAutoFocus->InfinityToStandbyDelayGet() / 1000;
    else if (FocusIsParked())
        return move.delay = hAutoFocus->StandbyToInfinityDelayGet() / 1000;
    return move.delta == 0
               ? 0
               : (move.delta > 0 ? move.infinitySettings : move.macroSettings).stepDelay;
}

/// A move of one or two positions may go in quarters, which doesn't make the lens ring.
void CImageCaptureAbrin::GetNextMove() {
    ic::MultiStepFocus& move = focus.afMultiStepCtrl;
    const std::int64_t now = std::int64_t{hAutoFocus->CurrentPositionGet()} << 16 | move.fraction;
    const std::int64_t goal = std::int64_t{move.targetPosition} << 16;
    const int distance = std::abs(move.delta);
    const bool small = distance <= small_move;
    move.delay = focus.fastFocus
                     ? std::max(move.infinitySettings.stepDelay, move.macroSettings.stepDelay)
                 : small ? static_cast<u32>(u64{move.infinitySettings.stepDelay} * 95 / 400)
                         : (now > goal ? move.infinitySettings : move.macroSettings).stepDelay;
    u8 ringing = 0;
    hAutoFocus->EnableAFRingingControlGet(&ringing);
    const u32 mode = aps_mode(channel);
    const bool fractional = small && distance != 0 && move.infinitySettings.fineSteps &&
                            move.macroSettings.fineSteps && mode % 2 == 0 && mode <= 6 &&
                            focus.ringingControl && ringing;
    const std::int64_t step = focus.fastFocus ? 255 << 16 : std::int64_t{distance} << 14;
    const std::int64_t next = fractional ? std::clamp(goal, now - step, now + step) : goal;
    move.nextPosition = static_cast<u16>(next >> 16);
    move.fraction = static_cast<u16>(next);
    if (move.debugPrint)
        CLogger::Print("AFSoftLandingVCM:tgt %d  delay %d  nextPos %d\n", move.targetPosition,
                       move.delay, move.nextPosition);
}

void CImageCaptureAbrin::FSMFocusMovement2Next() {
    const ic::MultiStepFocus& move = focus.afMultiStepCtrl;
    hAutoFocus->SlewRateControlSet(move.hwSlewRate);
    if (hLensController != nullptr && std::abs(move.delta) <= small_move)
        hLensController->MoveToPosition(channel, move.nextPosition, move.fraction);
    else if (hLensController != nullptr)
        hLensController->MoveToPosition(channel, move.nextPosition);
    PELLUM_MESSAGE(debugLevel_, "%s: nextPos=%d, delay=%d, hwSlewRate %d, @0x%llx\n", NameGet(),
                   move.nextPosition, move.delay, move.hwSlewRate,
                   static_cast<unsigned long long>(IspTimeCodeGet()));
    FocusTimerStart(static_cast<u32>(std::min<u64>(u64{move.delay} * 1000, ic::none32)));
}

/// False: the lens has arrived, or never will.
bool CImageCaptureAbrin::FocusStepAgain() {
    ic::MultiStepFocus& move = focus.afMultiStepCtrl;
    const u16 position = hAutoFocus->CurrentPositionGet();
    if (position == move.targetPosition && move.fraction == 0) return false;
    if (hLensController == nullptr || ++move.steps > most_steps) {
        PELLUM_ERROR(debugLevel_, "%s: the lens is at %d, and doesn't get to %d", NameGet(),
                     position, move.targetPosition);
        return false;
    }
    move.hwSlewRate = false;
    GetNextMove();
    FocusLog(position, move.nextPosition, step_planned, move.delay);
    hFSMFocus.Post(FocusEvent::FOCUS_MOVE);
    return true;
}

void CImageCaptureAbrin::FSMFocusMovementDone() {
    if (!FocusStepAgain()) FocusSettled();
}

void CImageCaptureAbrin::FSMFocusMovement2ParkDone() {
    ic::MultiStepFocus& move = focus.afMultiStepCtrl;
    if (!move.landing && FocusStepAgain()) return;
    move.landing = true;
    if (hAutoFocus->CurrentPositionGet() != 0) hAutoFocus->Standby(true); // stuck: no ramp
    // Some actuators say that it is done while the lens is still under way, and rest at the next
    // call.
    bool done = FocusIsParked();
    for (u32 tries = 0; !done && tries < 0x10000; ++tries) {
        u32 delay = 0;
        done = hAutoFocus->InfinityToStandby(&delay);
        if (delay != 0) return FocusTimerStart(delay);
    }
    FocusSettled();
}

void CImageCaptureAbrin::FSMFocusStandby2Inf() {
    if (u32 delay = 0; !hAutoFocus->StandbyToInfinity(&delay) && delay != 0)
        return FocusTimerStart(delay);
    hFSMFocus.Post(FocusEvent::FOCUS_STANDBY2INFINITYDONE);
}

void CImageCaptureAbrin::FocusSettled() {
    const u16 position = hAutoFocus->CurrentPositionGet();
    FocusLog(position, position, move_settled, 0);
    hFSMFocus.Post(FocusEvent::FOCUS_END);
    hFSM.Post(Event::FOCUS_SETTLED);
}

void CImageCaptureAbrin::FocusLog(u16 from, u16 to, u32 kind, u32 microseconds) {
    _sLenPositionZ entry = {};
    entry.startPos = from;
    entry.targetPos = to;
    entry.moveType = static_cast<eLensMoveType>(kind);
    entry.ispTimeStamp = IspTimeCodeGet();
    entry.moveTimeUs = microseconds;
    if (CLensService::instance != nullptr) CLensService::instance->AddLenZPos(&entry, channel);
}

void CImageCaptureAbrin::FocusTimerStart(u32 nanoseconds) {
    constexpr u32 shortest = 200'000; // the lens controller's task needs a turn
    const auto expired = [](unsigned long, void* filter) {
        static_cast<CImageCaptureAbrin*>(filter)->Signal(ic::afTimerSema);
    };
    focus.afMultiStepTimer->Stop();
    focus.afMultiStepTimer->Start(std::max(nanoseconds, shortest), 1, expired, this);
}
