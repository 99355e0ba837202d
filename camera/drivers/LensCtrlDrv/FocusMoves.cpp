/*
 * Carries a lens to its target as a loop of events. Start sets up a move and posts the event that
 * fits where the lens is. The table's actions then send a step through the owner and ask it for a
 * delay, and DelayDone brings the machine back to check the position and plan the next step. Begin
 * resets the state that these actions share, so a new target can replace the old one while a delay
 * is pending. Start doesn't interrupt parking: a move that comes meanwhile waits in afterParking_
 * until Arrived begins it.
 */
#include "camera/drivers/LensCtrlDrv/FocusMoves.h"

#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/devices/CAutoFocusDevice.h"
#include "pellum/objects/CLogger.h"
#include "pellum/objects/machine_rows.h"

#include <algorithm>
#include <utility>

using fsm::on, fsm::state;

// clang-format off
constinit const sCFSMElem FocusMoves::definition_[] = {
    sCFSMElem::Header("ICFocus"),
    state<State::FOCUS_IDLE>,
        on<Event::FOCUS_BEGIN,                State::FOCUS_RUN,         &FocusMoves::Step>,
        on<Event::FOCUS_STANDBY2INFINITY,     State::FOCUS_RUN_STANDBY2INFINITY>,
        on<Event::FOCUS_INFINITY2STANDBY,     State::FOCUS_RUN_PARKING, &FocusMoves::ParkStepDone>,
        on<Event::FOCUS_PARK2STANDBY,         State::FOCUS_RUN_PARKING, &FocusMoves::Step>,
    state<State::FOCUS_RUN>,
        on<Event::FOCUS_BEGIN,                State::FOCUS_RUN>,
        on<Event::FOCUS_DELAY_DONE,           State::FOCUS_RUN,         &FocusMoves::StepDone>,
        on<Event::FOCUS_MOVE,                 State::FOCUS_RUN,         &FocusMoves::Step>,
        on<Event::FOCUS_PARK2STANDBY,         State::FOCUS_RUN_PARKING>,
        on<Event::FOCUS_INFINITY2STANDBY,     State::FOCUS_RUN_PARKING>,
        on<Event::FOCUS_END,                  State::FOCUS_IDLE>,
    state<State::FOCUS_RUN_PARKING>,
        on<Event::FOCUS_MOVE,                 State::FOCUS_RUN_PARKING, &FocusMoves::Step>,
        on<Event::FOCUS_DELAY_DONE,           State::FOCUS_RUN_PARKING, &FocusMoves::ParkStepDone>,
        on<Event::FOCUS_PARK2STANDBY,         State::FOCUS_RUN_PARKING>,
        on<Event::FOCUS_END,                  State::FOCUS_IDLE>,
    state<State::FOCUS_RUN_STANDBY2INFINITY, &FocusMoves::Wake>,
        on<Event::FOCUS_DELAY_DONE,           State::FOCUS_RUN_STANDBY2INFINITY>,
        on<Event::FOCUS_INFINITY2STANDBY,     State::FOCUS_RUN_PARKING>,
        on<Event::FOCUS_PARK2STANDBY,         State::FOCUS_RUN_PARKING>,
        on<Event::FOCUS_BEGIN,                State::FOCUS_RUN_STANDBY2INFINITY>,
        on<Event::FOCUS_STANDBY2INFINITYDONE, State::FOCUS_RUN,         &FocusMoves::Step>,
    sCFSMElem::End(),
};
// clang-format on

namespace {

constexpr int small_move = 2; // positions
// Then the actuator is taken to be stuck.
constexpr std::uint32_t most_steps = 200;             // of one move
constexpr std::uint64_t longest_ramp = 1'000'000'000; // ns

std::uint32_t aps_mode(std::size_t channel) {
    return CLensService::instance != nullptr
               ? std::uint32_t{CLensService::instance->GetApsRunMode(channel)}
               : 0;
}

bool is_parked(CAutoFocusDevice& lens) { return lens.ResetStatusGet() == 1; }

} // namespace

void FocusMoves::Create(std::size_t channel) {
    char name[CObject::nameSize];
    machine_.Create(definition_, object_.NameAppend(name, "FSMFocus"), this, 8, 64,
                    "hFSMFocus != 0");
    channel_ = channel;
}

void FocusMoves::SettingsRead(CAutoFocusDevice& lens) {
    const auto settings = [&](bool towardInfinity) -> Settings {
        CAutoFocusSoftwareSlewRateConfigGet slew = {};
        lens.SoftwareSlewRateControlConfigGet(&slew, towardInfinity);
        // The result is filled by position, so the order here must stay that of the fields in
        // Settings.
        return {slew.vcmStepSize,
                slew.vcmSoftLandingLimit,
                lens.SettlingTimeGet(),
                slew.vcmStepDelay,
                slew.buffer,
                slew.slrStepSize,
                slew.slrLandingLimit,
                slew.slrStepDelay,
                slew.stepControl != 0,
                static_cast<u8>(slew.maxStep),
                static_cast<u8>(slew.rate)};
    };
    infinitySettings = settings(true);
    macroSettings = settings(false);
}

// --- a move --------------------------------------------------------------------------------------

FocusMoves::u32 FocusMoves::Start(CAutoFocusDevice& lens, u16 target, bool finalMove) {
    const bool parks = target == 0 && finalMove;
    // The newest request wins: a waiting move is dropped even if this one only asks for parking
    // again.
    afterParking_.reset();
    if (machine_.In(State::FOCUS_RUN_PARKING)) {
        if (!parks) afterParking_ = {target, finalMove};
        return 0;
    }
    lens_ = &lens;
    return Begin(target, finalMove);
}

FocusMoves::u32 FocusMoves::Begin(u16 target, bool finalMove) {
    CAutoFocusDevice& lens = *lens_;
    startPosition_ = lens.CurrentPositionGet();
    targetPosition_ = target;
    // Positive towards infinity, which is position 0: from 300 to 100 it is 200, and
    // infinitySettings apply.
    delta_ = startPosition_ - target;
    fraction_ = 0;
    steps_ = 0;
    // Without a last step IsTaken answers false, so a place that the old move left behind isn't
    // put down to the host.
    lastStep_.reset();
    landing_ = false;
    ramp_ = 0;

    const u32 settlingTime = Prepare(finalMove);
    Record(startPosition_, nextPosition_, LENS_MOVE_STARTED, delay_);
    PELLUM_MESSAGE(object_.DbgLevelGet(),
                   "%s: (%s) targetPos = %d, settlingTime=%d, finalMove %d\n", object_.NameGet(),
                   machine_.Label(), target, settlingTime, finalMove);
    Event event = Event::FOCUS_BEGIN;
    if (is_parked(lens)) {
        const u32 mode = aps_mode(channel_);
        lens.Standby(false);
        // In these three modes a resting lens is only called out of standby and can step at once;
        // in the others the actuator is woken first, through Wake.
        if (mode != LC_APS_MODE_CLOSED_LOOP && mode != LC_APS_MODE_GCOL &&
            mode != LC_APS_MODE_VELOCITY)
            event = Event::FOCUS_STANDBY2INFINITY;
    } else if (target == 0 && finalMove) {
        // A lens that is already at 0 needs no step, so from idle this event goes straight to
        // ParkStepDone.
        event = startPosition_ == 0 ? Event::FOCUS_INFINITY2STANDBY : Event::FOCUS_PARK2STANDBY;
    }
    machine_.Post(event);
    return settlingTime;
}

FocusMoves::u32 FocusMoves::Jump(CAutoFocusDevice& lens, u16 target) {
    const u16 from = lens.CurrentPositionGet();
    owner_.FocusStep(target, 0, false);
    const u32 settlingTime = lens.SettlingTimeGet();
    Record(from, target, LENS_MOVE_STARTED, settlingTime);
    return settlingTime;
}

// Plans the first step, then replaces its delay if the lens is to park or to wake; the actuator
// gives these in nanoseconds. Later steps keep the delay from PlanStep, and StepAgain clears
// hwSlewRate_ for them.
FocusMoves::u32 FocusMoves::Prepare(bool finalMove) {
    hwSlewRate_ = true;
    PlanStep();
    if (targetPosition_ == 0 && finalMove)
        delay_ = lens_->InfinityToStandbyDelayGet() / 1000;
    else if (is_parked(*lens_))
        return delay_ = lens_->StandbyToInfinityDelayGet() / 1000;
    return delta_ == 0 ? 0 : (delta_ > 0 ? infinitySettings : macroSettings).stepDelay;
}

/// A move of one or two positions may go in quarters, which doesn't make the lens ring.
void FocusMoves::PlanStep() {
    // Positions are 16.16 fixed point here: fraction_ is what the last step sent beyond the whole
    // position that the lens reports.
    const std::int64_t now = std::int64_t{lens_->CurrentPositionGet()} << 16 | fraction_;
    const std::int64_t goal = std::int64_t{targetPosition_} << 16;
    const int distance = std::abs(delta_);
    const bool small = distance <= small_move;
    // With a stepDelay of 3000 a small move waits 3000 * 95 / 400 = 712 µs a step.
    delay_ = fast    ? std::max(infinitySettings.stepDelay, macroSettings.stepDelay)
             : small ? static_cast<u32>(std::uint64_t{infinitySettings.stepDelay} * 95 / 400)
                     : (now > goal ? infinitySettings : macroSettings).stepDelay;
    u8 damped = 0;
    lens_->EnableAFRingingControlGet(&damped);
    const u32 mode = aps_mode(channel_);
    const bool fractional = small && distance != 0 && infinitySettings.fineSteps &&
                            macroSettings.fineSteps && mode % 2 == 0 && mode <= 6 &&
                            ringingControl && damped;
    // Unless fast is set, a quarter of the whole move, since distance is counted from the start
    // and not from here. From 100 to 102 a step is 2 << 14 = 32768, half a position, so the lens
    // goes to 100.5, 101, 101.5 and 102. The clamp below keeps a step from passing the goal.
    const std::int64_t step = fast ? 255 << 16 : std::int64_t{distance} << 14;
    const std::int64_t next = fractional ? std::clamp(goal, now - step, now + step) : goal;
    nextPosition_ = static_cast<u16>(next >> 16);
    fraction_ = static_cast<u16>(next);
    if (debugPrint)
        CLogger::Print("AFSoftLandingVCM:tgt %d  delay %d  nextPos %d\n", targetPosition_, delay_,
                       nextPosition_);
}

void FocusMoves::Step() {
    lens_->SlewRateControlSet(hwSlewRate_);
    lastStep_ = {lens_->CurrentPositionGet(), nextPosition_, aps_mode(channel_)};
    // If nobody can step, the count is filled up, so that StepAgain gives up after the delay
    // unless the lens is at its target already.
    if (!owner_.FocusStep(nextPosition_, fraction_, std::abs(delta_) <= small_move))
        steps_ = most_steps;
    PELLUM_MESSAGE(object_.DbgLevelGet(), "%s: nextPos=%d, delay=%d, hwSlewRate %d, @0x%llx\n",
                   object_.NameGet(), nextPosition_, delay_, hwSlewRate_,
                   static_cast<unsigned long long>(IspTimeCodeGet()));
    // Multiplied in 64 bits and capped at the largest u32, about 4.29 s; a wrapped product would
    // end the wait far too early.
    owner_.FocusDelay(static_cast<u32>(std::min<std::uint64_t>(std::uint64_t{delay_} * 1000, ~0u)));
}

/// False: the lens has arrived, or never will.
bool FocusMoves::StepAgain() {
    const u16 position = lens_->CurrentPositionGet();
    // Both must match: on the way down from 102 to 100, the step to 100.5 has the target's whole
    // position already, but fraction_ is still 32768.
    if (position == targetPosition_ && fraction_ == 0) return false;
    if (++steps_ > most_steps) {
        PELLUM_ERROR(object_.DbgLevelGet(), "%s: the lens is at %d, and doesn't get to %d",
                     object_.NameGet(), position, targetPosition_);
        return false;
    }
    hwSlewRate_ = false;
    PlanStep();
    Record(position, nextPosition_, LENS_MOVE_PARK, delay_);
    machine_.Post(Event::FOCUS_MOVE);
    return true;
}

void FocusMoves::StepDone() {
    if (IsTaken() || !StepAgain()) Arrived();
}

/// The host has sent the lens to a height or a distance since, and doesn't want the move's end any
/// more. If it has changed the mode as well, the move goes on.
bool FocusMoves::IsTaken() const {
    const u16 position = lens_->CurrentPositionGet();
    return lens_->HasGcol() && lastStep_ && lastStep_->mode == aps_mode(channel_) &&
           position != lastStep_->from && position != lastStep_->to;
}

// --- rest and back -------------------------------------------------------------------------------

void FocusMoves::ParkStepDone() {
    // Runs after each delay of a parking move: at first it steps towards 0, and once landing_ is
    // set it only works on the actuator's ramp.
    if (!landing_ && StepAgain()) return;
    // Waking counts in ramp_ too, so the sum starts from zero at the landing; later passes keep
    // it, for the limit of one second.
    if (!std::exchange(landing_, true)) ramp_ = 0;
    const bool stuck = lens_->CurrentPositionGet() != 0 || ramp_ > longest_ramp;
    if (stuck) lens_->Standby(true); // no ramp
    // Some actuators say that it is done while the lens is still under way, and rest at the next
    // call.
    bool done = stuck || is_parked(*lens_);
    for (u32 tries = 0; !done && tries < 0x10000; ++tries) {
        u32 delay = 0;
        done = lens_->InfinityToStandby(&delay);
        ramp_ += delay;
        // A delay ends this action, and the FOCUS_DELAY_DONE that follows comes back here to call
        // the actuator again. Only calls that ask for no wait are repeated in the loop, and their
        // number is bounded so that it can't spin forever.
        if (delay != 0) return owner_.FocusDelay(delay);
    }
    Arrived();
}

void FocusMoves::Wake() {
    u32 delay = 0;
    // Waits only while the actuator isn't done and names a delay. If it is done, names none or has
    // used up its second, the move goes on with the step that Prepare planned.
    if (ramp_ <= longest_ramp && !lens_->StandbyToInfinity(&delay) && delay != 0) {
        ramp_ += delay;
        return owner_.FocusDelay(delay);
    }
    machine_.Post(Event::FOCUS_STANDBY2INFINITYDONE);
}

void FocusMoves::Arrived() {
    const u16 position = lens_->CurrentPositionGet();
    Record(position, position, LENS_MOVE_DONE, 0);
    machine_.Post(Event::FOCUS_END);
    owner_.FocusArrived();
    if (const auto next = std::exchange(afterParking_, {})) Begin(next->target, next->final);
}

void FocusMoves::Record(u16 from, u16 to, eLensMoveType kind, u32 microseconds) const {
    _sLenPositionZ entry = {};
    entry.startPos = from;
    entry.targetPos = to;
    entry.moveType = kind;
    entry.ispTimeStamp = IspTimeCodeGet();
    entry.moveTimeUs = microseconds;
    owner_.FocusRecordFill(entry);
    if (CLensService::instance != nullptr) CLensService::instance->AddLenZPos(&entry, channel_);
}
