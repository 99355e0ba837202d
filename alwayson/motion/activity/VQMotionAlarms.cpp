/*
 * Each new activity state updates, for every trigger, the time since when its condition has held.
 * That time is then compared with the duration stored for the trigger in the service; a condition
 * that has held long enough wakes the host and reports once. Episodes remember when a kind of
 * activity began and ended, for triggers that need one to follow another.
 */
#include "alwayson/motion/activity/VQMotionAlarms.h"

void VQMotionAlarms::Episode::update(bool holdsNow, std::uint64_t time) {
    if (holdsNow && !holds) since = time;
    // The first update after the end still moves until: held at 10 and 12 s and gone at 14, the
    // episode runs from 10 to 14.
    if (holdsNow || holds) until = time;
    holds = holdsNow;
}

bool VQMotionAlarms::Episode::ledTo(const Episode& other, std::uint64_t length) const {
    // Either this episode ended less than 60 s before the other began, or they overlap and it has
    // ended since. A drive from 0 to 100 s leads to a walk begun at 130 s, but not to one begun at
    // 170.
    return other.holds && vq::age(until, since) > length &&
           (until <= other.since ? other.since - until < 60 * vq::one_second : until < other.until);
}

void VQMotionAlarms::start(RunLoop* loop, VQModuleHost& service) {
    fService = &service;
    fSince.fill(vq::no_time);
    fClient.subscribe<&VQMotionAlarms::evaluate>(this, loop);
    fClient.activate();
}

void VQMotionAlarms::followConditions(const VQActivityState& state) {
    using namespace vq;
    const auto follow = [&](Trigger trigger, bool holds) {
        // Keeps the earliest time while the condition holds; no_time has to be the largest value
        // for that.
        fSince[trigger] = holds ? std::min(fSince[trigger], state.time) : no_time;
    };
    const std::uint32_t now = state.word;
    fVehicle.update(now & word::vehicle_group, state.time);
    fPedestrian.update(now & word::pedestrian_group, state.time);
    fStill.update(now == word::at_rest || now == word::settling || now == word::moving ||
                      now == word::semi_stationary,
                  state.time);
    follow(trigger_walking_after_vehicle, fVehicle.ledTo(fPedestrian, 10 * one_second));
    follow(trigger_walking_after_still, fStill.ledTo(fPedestrian, 15 * one_second));

    // These two look at what held before this state.
    if (!(now & word::running) || fSince[trigger_walking] != no_time)
        fSince[trigger_running_after_walking] = now & word::running ? state.time : no_time;
    // Takes over the start of the stillness, so the duration measures how long it was still: still
    // since 100 s and moving at 160 gives 60 s. The follow() calls below would erase that start.
    fSince[trigger_moving_after_still] = state.moving ? fSince[trigger_still] : no_time;

    follow(trigger_moving, state.moving);
    follow(trigger_still, now & (word::at_rest | word::settling));
    follow(trigger_walking, now & word::walking);
    follow(trigger_running, now & word::running);
    follow(trigger_on_foot, now & word::pedestrian_group);
    follow(trigger_in_vehicle, now & word::vehicle_group);
    follow(trigger_not_in_vehicle, !(now & word::vehicle_group));
    follow(trigger_confirmed_vehicle, state.vehicleKind >= 2);
    follow(trigger_always, true);
}

void VQMotionAlarms::evaluate() {
    const VQActivityState state = fClient.read();
    followConditions(state);
    for (std::uint32_t trigger = 0; trigger < vq::trigger_count; ++trigger) {
        const std::uint64_t elapsed = vq::age(state.time, fSince[trigger]);
        // Zero also stands for a condition that has just begun, so even a duration of 0 needs a
        // later state.
        if (elapsed == 0 || elapsed < fService->fAlarmDurations[trigger]) continue;
        VQ_log("Alarm Triggered,trigger,%d", trigger);
        // Disarms the trigger until a new duration is stored.
        fService->fAlarmDurations[trigger] = vq::no_time;
        const vq::AlarmReport alarm{
            .hostAwake = fService->isHostAwake(), .trigger = trigger, .elapsed = elapsed};
        fService->wakeAP(VQModuleHost::WakeReason::alarm);
        fService->send(alarm);
    }
}
