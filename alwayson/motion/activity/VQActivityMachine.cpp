/*
 * Each pass reaches a machine in two steps: postMachineInput() brings the context and the sums so
 * far, then postClass() the class with the renewed sums. Both turn what they get into events for
 * the transition table, whose guards and actions read and change the stored input, the two
 * counters and the code. Without context a machine gets class events and driving_fades alone, so
 * it can't enter the by_ states. record() then folds the state into a word, and the by_ states
 * become driving with a vehicle kind.
 */
#include "alwayson/motion/activity/VQActivityMachine.h"

#include "alwayson/motion/activity/VQMotionClassifierUmbel2.h"

// A row holds state, event, next state, guard and action. Where a state has two rows for an event,
// the guarded one stands before the general one, so keep that order. The array takes its bound of
// 99 from the class: one row more doesn't compile, one less leaves an empty row at the end.
// Vehicle evidence is given up in stages: from by_modem, a first walking class leads to driving, a
// second to moving and a third to walking. The by_bluetooth state has rows for connection events
// alone, so classes and speeds have no say while the connection lasts.
const VQActivityMachine::Machine::Transition VQActivityMachine::table[] = {
    {still, rests, still},
    {still, no_class, moving},
    {still, is_fast, by_speed, Machine::always, &Self::beginStay},
    {still, was_fast, by_least_speed, Machine::always, &Self::beginStay},
    {still, modem_is_fast, by_modem, Machine::always, &Self::beginStay},
    {still, connected, by_bluetooth, Machine::always, &Self::connect},
    {still, strolls, moving},
    {still, walks, moving},
    {still, runs, moving},
    {still, drives, moving},
    {still, cycles, moving},

    {moving, rests, still},
    {moving, strolls, walking, &Self::newSteps, &Self::beginWalk},
    {moving, strolls, walking, Machine::always, &Self::beginStroll},
    {moving, drives, driving, &Self::drivingTrend},
    {moving, walks, walking, Machine::always, &Self::beginWalk},
    {moving, runs, running},
    {moving, cycles, cycling},
    {moving, is_fast, by_speed, Machine::always, &Self::beginStay},
    {moving, was_fast, by_least_speed, Machine::always, &Self::beginStay},
    {moving, modem_is_fast, by_modem, Machine::always, &Self::beginStay},
    {moving, connected, by_bluetooth, Machine::always, &Self::connect},

    {walking, strolls, walking, &Self::newSteps},
    {walking, strolls, walking, Machine::always, &Self::doubt},
    {walking, runs, running},
    {walking, rests, moving, &Self::longPause},
    {walking, rests, walking, Machine::always, &Self::pause},
    {walking, no_class, moving, &Self::longPause},
    {walking, no_class, walking, Machine::always, &Self::pause},
    {walking, cycles, moving},
    {walking, drives, moving},
    {walking, is_fast, by_speed, Machine::always, &Self::beginStay},
    {walking, was_fast, by_least_speed, Machine::always, &Self::beginStay},
    {walking, modem_is_fast, by_modem, Machine::always, &Self::beginStay},
    {walking, connected, by_bluetooth, Machine::always, &Self::connect},

    {running, strolls, walking, Machine::always, &Self::beginStroll},
    {running, walks, walking, Machine::always, &Self::beginWalk},
    {running, rests, moving},
    {running, no_class, moving},
    {running, cycles, moving},
    {running, drives, moving},
    {running, is_fast, by_speed, Machine::always, &Self::beginStay},
    {running, was_fast, by_least_speed, Machine::always, &Self::beginStay},
    {running, modem_is_fast, by_modem, Machine::always, &Self::beginStay},
    {running, connected, by_bluetooth, Machine::always, &Self::connect},

    {cycling, rests, moving},
    {cycling, no_class, moving},
    {cycling, walks, moving},
    {cycling, runs, moving},
    {cycling, drives, moving},
    {cycling, is_fast, by_speed, Machine::always, &Self::beginStay},
    {cycling, was_fast, by_least_speed, Machine::always, &Self::beginStay},
    {cycling, modem_is_fast, by_modem, Machine::always, &Self::beginStay},
    {cycling, connected, by_bluetooth, Machine::always, &Self::connect},

    {driving, rests, moving, &Self::longStay},
    {driving, no_class, moving, &Self::newSteps},
    {driving, connected, by_bluetooth, Machine::always, &Self::connect},
    {driving, walks, moving},
    {driving, runs, moving},
    {driving, cycles, moving, &Self::newSteps},
    {driving, cycles, driving},
    {driving, is_fast, by_speed, Machine::always, &Self::beginStay},
    {driving, was_fast, by_least_speed, Machine::always, &Self::beginStay},
    {driving, modem_is_fast, by_modem, Machine::always, &Self::beginStay},
    {driving, strolls, moving, &Self::newSteps},
    {driving, strolls, driving, Machine::always, &Self::doubt},
    {driving, driving_fades, moving},

    {by_speed, is_fast, by_speed, &Self::notFast, &Self::beginStay},
    {by_speed, walks, driving, &Self::notFast, &Self::doubt},
    {by_speed, runs, driving, &Self::notFast, &Self::doubt},
    {by_speed, cycles, driving, &Self::newSteps, &Self::doubt},
    {by_speed, connected, by_bluetooth, Machine::always, &Self::connect},
    {by_speed, rests, moving, &Self::parked},
    {by_speed, strolls, driving, &Self::walksOff, &Self::doubt},
    {by_speed, strolls, driving, &Self::notFast},
    {by_speed, driving_fades, driving},

    {by_least_speed, was_fast, by_least_speed, Machine::always, &Self::beginStay},
    {by_least_speed, is_fast, by_speed, Machine::always, &Self::beginStay},
    {by_least_speed, walks, driving, Machine::always, &Self::doubt},
    {by_least_speed, runs, driving, Machine::always, &Self::doubt},
    {by_least_speed, cycles, by_least_speed, Machine::always, &Self::doubt},
    {by_least_speed, connected, by_bluetooth, Machine::always, &Self::connect},
    {by_least_speed, rests, moving, &Self::parked},
    {by_least_speed, strolls, driving, &Self::walksOff, &Self::doubt},
    {by_least_speed, strolls, driving},
    {by_least_speed, driving_fades, driving},

    {by_modem, was_fast, by_least_speed, Machine::always, &Self::beginStay},
    {by_modem, is_fast, by_speed, Machine::always, &Self::beginStay},
    {by_modem, walks, driving, Machine::always, &Self::doubt},
    {by_modem, runs, driving, Machine::always, &Self::doubt},
    {by_modem, cycles, by_modem, Machine::always, &Self::doubt},
    {by_modem, connected, by_bluetooth, Machine::always, &Self::connect},
    {by_modem, rests, moving, &Self::parked},
    {by_modem, strolls, driving, &Self::walksOff, &Self::doubt},
    {by_modem, strolls, driving},
    {by_modem, driving_fades, driving},

    {by_bluetooth, unconnected, moving, &Self::walkedLately, &Self::getOut},
    {by_bluetooth, unconnected, driving, Machine::always, &Self::doubt},
    {by_bluetooth, connected, by_bluetooth, Machine::always, &Self::assure},
};

VQActivityMachine::VQActivityMachine() : fMachine(table) {}

void VQActivityMachine::postMachineInput(const Input& input, bool withContext,
                                         bool consumeBasebandSpeedInActivity) {
    // Stored before any event is posted, because the guards read it.
    fInput = input;
    // The code describes one pass. It starts as usual, and the actions of this pass's events,
    // including the one from postClass(), may make it doubtful or certain.
    fCode = VQActivityRecord::usual;
    if (withContext) postContext(consumeBasebandSpeedInActivity);
    // These sums don't include the present pass yet. The mean shortfall has to exceed 0.008 a
    // pass, which is 0.192 in the sums: 1.0 stowed, 1.0 arm and 1.2 semi-stationary give -0.4 and
    // let driving fade.
    const auto [stowed, arm, semi_stationary] = input.sums;
    if ((stowed + arm - 2 * semi_stationary) / driving_passes < -0.008f)
        fMachine.postEvent(*this, driving_fades);
    // Counts the settled passes before this one, since lastClass is the class of the last pass. It
    // comes after the context events, whose beginStay() may have reset the count, and before
    // postClass(), where longStay() reads it.
    fStayCount = input.lastClass == vq::word::settling ? fStayCount + 1 : 0;
}

void VQActivityMachine::postContext(bool consumesModem) {
    const auto has = [this](std::uint8_t flag) { return fInput.contextFlags & flag; };
    // One of the two is posted on every pass, not just on a change. This is how a lasting
    // connection renews the certain code each time.
    fMachine.postEvent(*this, has(VQActivityRecord::bluetooth) ? connected : unconnected);
    // The modem's guess counts only where nothing better is known.
    const bool knows_better = fInput.isRecent(fInput.gpsLowerBoundTime, 45) ||
                              fInput.isRecent(fInput.stepTime, 30) ||
                              fInput.isRecent(fInput.gpsSpeedTime, 10);
    // At most one speed event a pass, the strongest evidence first.
    if (has(VQActivityRecord::fast_gps))
        fMachine.postEvent(*this, is_fast);
    else if (has(VQActivityRecord::fast_lower_bound))
        fMachine.postEvent(*this, was_fast);
    else if (has(VQActivityRecord::vehicle_state) && consumesModem && !knows_better)
        fMachine.postEvent(*this, modem_is_fast);
}

// Translates a class into one event, and the order of the tests matters. The speed comes first: a
// walking code at 4 m/s is posted as cycles, at 1 m/s as walks. The vague classes come before the
// groups whose bits they may share. A cycling code that gets past both counts as drives, since its
// speed doesn't fit a bicycle. The speed limits themselves are excluded.
void VQActivityMachine::postClass(std::uint32_t code, float speed, const VQDrivingSums& sums) {
    namespace word = vq::word;
    using Types = VQMotionClassifierUmbel2;
    const bool is_other = code == Types::kTypeOtherMoving;
    const bool may_cycle =
        is_other || (code & (word::walking | word::walking_slowly | word::cycling));
    const bool is_vague =
        is_other || code == word::walking_slowly || code == Types::kTypeCyclingCarried;
    // Renewed before the event, because drivingTrend() decides by them.
    fInput.sums = sums;
    fMachine.postEvent(*this, may_cycle && speed > 2.5f && speed < 7         ? cycles
                              : is_vague                                     ? strolls
                              : code & word::walking                         ? walks
                              : code & word::running                         ? runs
                              : code & (word::vehicle_group | word::cycling) ? drives
                              : code & word::stationary_group                ? rests
                                                                             : no_class);
}

// Lets a moving device start to drive if stowed, arm or both together outweigh semi-stationary.
// With 0.12 stowed against 0.10 semi-stationary the surplus is 0.02 / 24, about 0.00083 a pass,
// which just exceeds 0.0008. The divisor stays 24 while the history is still filling, so a short
// one needs a larger surplus in each pass.
bool VQActivityMachine::drivingTrend() const {
    const auto exceeds = [this](float sum, float margin) {
        return (sum - fInput.sums.semiStationary) / driving_passes > margin;
    };
    return exceeds(fInput.sums.arm, 0.0012f) || exceeds(fInput.sums.stowed, 0.0008f) ||
           exceeds(fInput.sums.arm + fInput.sums.stowed, 0.0021f);
}

/// Two minutes at rest end a drive; five, if the device has long been in its holder.
bool VQActivityMachine::longStay() const {
    // A pass comes every 2.56 s. A count above 45 is reached after 46 settled passes, about 118 s,
    // and one above 116 after 117 passes, about 300 s. The device counts as mounted once it has
    // been steady for 92 passes, 235.52 s.
    const bool is_mounted = vq::age(fInput.now, fInput.steadySince) >= 235'520'000;
    return fStayCount > (is_mounted ? 116 : 45);
}

VQActivityRecord VQActivityMachine::record() const {
    namespace word = vq::word;
    // Indexed by the state, so the order must match the first six enumerators. The later ones are
    // cut down to driving by std::min; a new state that isn't a kind of driving belongs before it,
    // with a word of its own here.
    constexpr std::uint32_t words[] = {word::settling, word::moving,  word::walking,
                                       word::running,  word::cycling, word::driving};
    const State state = fMachine.state();
    return {.word = words[std::min(state, driving)],
            .code = fCode,
            .inVehicle = isInVehicle(),
            .moving = state != still,
            .vehicleKind = state == by_bluetooth ? 4u
                           : state == by_speed   ? 2u
                                                 : isInVehicle(),
            .sums = fInput.sums};
}
