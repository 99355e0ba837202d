/*
 * Chunks are read while somebody listens to the activity or the steps, and each one is analysed
 * and published before the next. Commands and the modem's speed packets don't publish anything
 * themselves: they change the analysis's context or this module's overrides, and the next chunk
 * shows the effect. A simulated word or a forced value is laid over the results just before they
 * go out, so the analysis runs on undisturbed beneath it.
 */
#include "alwayson/motion/activity/VQActivityModule.h"

#include "arch/saturate.h"

void VQActivityModule::start(RunLoop* loop, VQModuleHost&) {
    using Self = VQActivityModule;
    fChunks.subscribe<&Self::processChunks>(this, loop);
    fSpeed.subscribe<&Self::speedChanged>(this, loop);
    // The modem's state is followed even without demand, so that it is known when the chunks begin
    // to flow.
    fSpeed.activate();
    fAuxiliary.attach();
    fActivityDemand.subscribeFunction<&Self::demandChanged>(VQ_channels.activity, this, loop);
    fStepDemand.subscribeFunction<&Self::demandChanged>(VQ_channels.steps, this, loop);
}

// Runs for both channels and looks at their joint count, so the chunks go on as long as either has
// a listener.
void VQActivityModule::demandChanged() {
    const bool is_wanted =
        VQ_channels.activity.countActive() + VQ_channels.steps.countActive() != 0;
    fChunks.set(is_wanted);
    fAuxiliary.set(is_wanted && fWantsAuxiliary);
}

// --- inputs -----------------------------------------------------------------------------------

void VQActivityModule::processCommand(const VQCommand& command) {
    // Plain arguments of the simple commands; the structured ones are read through as().
    const std::uint8_t first = command.bytes[1], second = command.bytes[2];
    switch (command.opcode()) {
    case vq::Opcode::charge_state:
        return VQ_log("BatteryStatus connected=%d", first);
    case vq::Opcode::gps:
        return takeGps(command.as<vq::Gps>());
    case vq::Opcode::configure: {
        const auto wanted = command.as<vq::Configure>();
        // Leaves before anything is taken over, so a refused command doesn't change the two
        // settings below either.
        if (wanted.enableThreshold) return; // the service refuses it
        fAnalysis.context.consumeBasebandSpeedInActivity = wanted.consumeBasebandSpeedInActivity;
        fAnalysis.pedometer.stepCountingForceCodeTransition =
            wanted.stepCountingForceCodeTransition;
        return;
    }
    case vq::Opcode::bluetooth:
        fAnalysis.context.bluetooth = first;
        return VQ_log("Bluetooth connected=%d disconnected=%d", first, second);
    case vq::Opcode::activity_session: {
        const std::int32_t type = command.as<vq::ActivitySession>().type;
        VQ_log("ActivitySessionOverride,%d", type);
        return fAnalysis.pedometer.setActivityType(type);
    }
    case vq::Opcode::user_profile:
        return takeProfile(command.as<vq::UserProfile>());
    case vq::Opcode::simulate: {
        const std::uint32_t word = command.as<vq::SimulateMotionState>().value;
        // Switching the simulation off empties the optional, and the next chunk publishes real
        // results again.
        fSimulatedWord = first ? std::optional(word) : std::nullopt;
        return VQ_log("SimulateMotionState simEnabled=%d simValue=%02x", first, word);
    }
    case vq::Opcode::suppress_driving:
        return fAnalysis.suppressDriving(first);
    case vq::Opcode::force_value:
        fForcedValue = first ? second : 0;
        return;
    case vq::Opcode::auxiliary_input:
        return fAuxiliary.set(fWantsAuxiliary = first);
    default:
        return;
    }
}

void VQActivityModule::takeGps(const vq::Gps& gps) {
    VQActivityAnalysis::Context& context = fAnalysis.context;
    const float speed = static_cast<float>(gps.speed) * gps.speed_unit;
    const float uncertainty = static_cast<float>(gps.speedUncertainty) * gps.speed_unit;
    const std::uint64_t now = OSPRY_get_current_timestamp(), newest = windows().at100.time;
    VQ_log("GpsSpeed speed_mps=%f uncertainty=%f", speed, uncertainty);
    // A current speed is stamped with its arrival. It is ignored if the newest sample is already
    // 1.5 s or more ahead of the clock.
    if (gps.source == gps.current && newest < now + 1'500'000) {
        context.fGpsSpeed = speed;
        context.fGpsSpeedTime = now;
    } else if (gps.source == gps.lower_bound) {
        // The speed that is certain at least: 10 m/s with an uncertainty of 2 gives 8, which still
        // passes the analysis's limit of 7.
        context.fGpsLowerBound = speed - uncertainty;
        // Here age() subtracts: a fix 3 s old is dated 3,000,000 microseconds before the newest
        // sample. The product is saturated because converting a negative or too large float to an
        // integer is undefined.
        context.fGpsLowerBoundTime = vq::age(newest, arch::saturate<std::uint64_t>(gps.age * 1e6f));
    }
}

void VQActivityModule::takeProfile(const vq::UserProfile& profile) {
    if (!fAnalysis.pedometer.setProfile(profile)) VQ_log_unusable(profile.opcode);
}

void VQActivityModule::speedChanged() {
    fAnalysis.context.modemIsFast = fSpeed.read().state == vq::SpeedPacket::in_vehicle;
    // Stamped whatever the state says; the analysis lets the news count for 5 s.
    fAnalysis.context.modemTime = OSPRY_get_current_timestamp();
}

// --- results ----------------------------------------------------------------------------------

void VQActivityModule::processChunks() {
    // Reads until the reader is empty, as one wakeup may stand for several chunks.
    for (VQAccelWindows::Chunk chunk; fChunks.read(chunk);) {
        const bool has_passed = fAnalysis.processChunk(chunk);
        if (has_passed) {
            VQ_channels.classifying.publish({});
            VQ_channels.accelVariances.publish(windows().at100.variance());
        }
        publishActivity(has_passed);
        if (has_passed) VQ_channels.steps.publish(fAnalysis.pedometer.record());
        // Goes out after every chunk, while the step record above waits for a pass.
        VQ_channels.stepState.publish(fAnalysis.pedometer.state());
    }
}

void VQActivityModule::publishActivity(bool afterPass) {
    VQActivityRecord record = fAnalysis.activityRecord();
    VQActivityState state = fAnalysis.activityState(record);
    if (fSimulatedWord) {
        // The fields not named here fall back to their defaults, so a simulated driving word comes
        // without inVehicle.
        record = {.word = *fSimulatedWord, .code = record.usual, .time = record.time};
        state = {.time = record.time, .word = record.word, .code = record.code};
    }
    // Set after the simulation, which would otherwise wipe it out.
    record.forcedValue = state.forcedValue = fForcedValue;

    fPublished.time = record.time; // a later time alone is no news
    // A pass publishes the record even if it is unchanged, other chunks just when it differs. The
    // state below goes out each time.
    if (afterPass || record != fPublished) VQ_channels.activity.publish(fPublished = record);
    VQ_channels.activityState.publish(state);
}
