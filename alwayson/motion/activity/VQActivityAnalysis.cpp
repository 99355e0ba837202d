/*
 * Every chunk updates the windows and the rest state; when it completes a pass and the features
 * are valid, the motion is classified too. Classification first posts the context and the sums so
 * far to both machines, then renews the driving sums and posts the class. The pedometer runs after
 * that, so a pass judges by the steps counted up to the pass before. The two result methods change
 * nothing: the record joins the rest state with the machines, and the state corrects that record
 * by the latest window.
 */
#include "alwayson/motion/activity/VQActivityAnalysis.h"

#include <utility>

VQActivityAnalysis::VQActivityAnalysis() {
    windows.addConsumer(fFeatures);
    windows.addConsumer(fPeaks);
    windows.addConsumer(fEnergy);
}

float VQActivityAnalysis::recentSpeed() const {
    // A speed is dropped once it is 1.5 s older than the newest sample.
    return vq::age(windows.at100.time, context.fGpsSpeedTime) < 1'500'000 ? context.fGpsSpeed : 0;
}

bool VQActivityAnalysis::processChunk(const VQAccelWindows::Chunk& chunk) {
    // The windows come first because fRest reads at50. Its isInVehicle() argument is still the
    // verdict of the last pass.
    const bool is_pass = windows.add(chunk);
    fRest.update(recentSpeed(), fSecond.isInVehicle());
    if (!is_pass) return false;

    fRest.refreshTilt();
    if (fFeatures.featuresValid()) classify();
    // Two raw periods make one at 50 Hz: 10,100 microseconds give 20,200. Without a usable mean
    // the last value stays, at first 20,000.
    if (windows.measuredPeriod > 8333 && windows.measuredPeriod < 12'500)
        fBandPeriod = 2 * windows.measuredPeriod;
    else
        VQ_log("Unsupported sample rate");
    pedometer.pass(fBandPeriod);
    return true;
}

// --- the pass ---------------------------------------------------------------------------------

VQActivityMachine::Input VQActivityAnalysis::machineInput() {
    using Record = VQActivityRecord;
    constexpr float vehicle_speed = 7; // metres a second; nobody runs as fast for long
    const std::uint64_t now = windows.at100.time;
    const bool has_new_steps =
        std::exchange(fStepCountAtPass, pedometer.count()) < pedometer.count();
    if (has_new_steps) fStepTime = now;
    VQActivityMachine::Input input{.hasNewSteps = has_new_steps,
                                   .steadySince = fRest.steadySince(),
                                   .now = now,
                                   .stepTime = fStepTime,
                                   .gpsSpeedTime = context.fGpsSpeedTime,
                                   .gpsLowerBoundTime = context.fGpsLowerBoundTime,
                                   .lastClass = fLastClass,
                                   .sums = fSums};
    // Drops the flags of the last pass but keeps was_driving, which classify() set at its end. The
    // others are earned anew, each by evidence that is still fresh.
    fContextFlags &= Record::was_driving;
    if (context.fGpsLowerBound > vehicle_speed && context.fGpsLowerBoundTime > fStepTime &&
        input.isRecent(context.fGpsLowerBoundTime, 45))
        fContextFlags |= Record::fast_lower_bound;
    // Steps within the last 10 s overrule a fast GPS speed; for the lower bound above it is enough
    // to be later than the last step.
    if (context.fGpsSpeed > vehicle_speed && input.isRecent(context.fGpsSpeedTime, 10) &&
        !input.isRecent(fStepTime, 10))
        fContextFlags |= Record::fast_gps;
    if (context.modemIsFast && input.isRecent(context.modemTime, 5))
        fContextFlags |= Record::vehicle_state;
    // Bluetooth is added to the copy and not stored, so that activityRecord() can report the
    // connection as it is when asked.
    input.contextFlags = fContextFlags | (context.bluetooth ? Record::bluetooth : 0);
    return input;
}

void VQActivityAnalysis::classify() {
    using Types = VQMotionClassifierUmbel2;
    VQ_log("Motion classification at 128 samples at 50hz\n");
    const VQActivityMachine::Input input = machineInput();
    fFirst.postMachineInput(input, false, false);
    fSecond.postMachineInput(input, true, context.consumeBasebandSpeedInActivity);
    // A pass is suppressed if it or the one before was marked. Switched on and off again between
    // two passes, suppression still covers the next two: the first by fSuppressing, the second by
    // fWasSuppressing.
    const bool is_suppressed = std::exchange(fWasSuppressing, fSuppressing) | fSuppressing;
    fSuppressing = fSuppressionWanted;

    const Types::PerClass likelihoods =
        Types::likelihoods(VQ_classifier_model, fFeatures.features());
    VQDrivingSums driving{likelihoods[Types::indexOfClass(Types::kTypeDrivingStowed)],
                          likelihoods[Types::indexOfClass(Types::kTypeDrivingArm)],
                          likelihoods[Types::indexOfClass(Types::kTypeSemiStationary)]};
    const bool rests = fRest.isUprightAtRest();
    // Pushing the negated values cancels the newest entry: 0.3 followed by -0.3 adds nothing.
    // Further passes at rest find fLastClass at settling and push zeros, so nothing is taken back
    // twice. In a vehicle the likelihoods count even at rest, since a stop doesn't end a drive.
    if (rests && !fSecond.isInVehicle()) {
        // The pass before saw the device being put down, and is taken back.
        const bool takes_back = fLastClass != vq::word::settling && !fDrivingHistory.empty();
        const VQDrivingSums last = takes_back ? fDrivingHistory.newest() : VQDrivingSums{};
        driving = {-last.stowed, -last.arm, -last.semiStationary};
    }
    if (!is_suppressed) addToDrivingSums(driving);

    // At rest the classifier isn't asked, and its past is cleared so that it starts afresh with
    // the next motion.
    if (rests) fClassifier.reset();
    fLastClass = rests ? vq::word::settling : fClassifier.classify(likelihoods, input.now);
    for (VQActivityMachine* const machine : {&fFirst, &fSecond})
        machine->postClass(fLastClass, rests ? 0 : context.fGpsSpeed, fSums);
    // At rest was_driving stays as the last moving pass left it.
    if (rests) return;
    fContextFlags &= ~VQActivityRecord::was_driving;
    if (fFirst.isInVehicle()) fContextFlags |= VQActivityRecord::was_driving;
}

void VQActivityAnalysis::addToDrivingSums(VQDrivingSums likelihoods) {
    fDrivingHistory.push(likelihoods);
    for (const auto part :
         {&VQDrivingSums::stowed, &VQDrivingSums::arm, &VQDrivingSums::semiStationary}) {
        // Summed afresh from the ring, so rounding errors don't pile up. An entry that was taken
        // back leaves the ring one pass before its negation, and the sum could then fall below
        // zero; hence the floor.
        float sum = 0;
        for (const VQDrivingSums& pass : fDrivingHistory)
            sum += pass.*part;
        fSums.*part = sum > 0 ? sum : 0;
    }
}

// --- results ----------------------------------------------------------------------------------

VQActivityRecord VQActivityAnalysis::activityRecord() const {
    namespace word = vq::word;
    const VQActivityRecord first = fFirst.record(), second = fSecond.record();
    VQActivityRecord record = fRest.fillActivityRecord();
    // The rest state decides between motion and stillness, and the machines say what kind it is.
    // If it reports motion while the second machine is still, the plain "moving" stands.
    if (record.word == word::moving && !second.isStationary()) {
        record.word = second.word, record.code = second.code;
        record.firstWord = first.word, record.firstCode = first.code;
    } else if (record.isStationary()) {
        const std::uint32_t stopped =
            record.word == word::at_rest ? word::vehicle_at_rest : word::vehicle_settling;
        // Each machine answers for its own word, so one may report a stopped vehicle and the other
        // plain rest.
        if (second.inVehicle) record.word = stopped, record.code = second.code;
        if (first.inVehicle) record.firstWord = stopped, record.firstCode = first.code;
    }
    record.inVehicle = second.inVehicle;
    record.firstInVehicle = first.inVehicle;
    record.contextFlags = fContextFlags | (context.bluetooth ? VQActivityRecord::bluetooth : 0);
    record.vehicleKind = second.vehicleKind;
    record.sums = second.sums;
    return record;
}

VQActivityState VQActivityAnalysis::activityState(const VQActivityRecord& record) const {
    namespace word = vq::word;
    VQActivityState state{record.time,   record.word,        record.code,       record.inVehicle,
                          record.moving, record.vehicleKind, record.forcedValue};
    // Where the last five seconds contradict the record, they win.
    const bool is_shaken = largest_magnitude(windows.at50.variance()) > 0.000928125f;
    // Equal means contradiction: a variance of 0.002 with a stationary record turns it into
    // moving, and one of 0.0001 with a moving record into settling, both marked doubtful.
    if (is_shaken == record.isStationary()) {
        state.word = is_shaken ? word::moving : word::settling;
        state.code = VQActivityRecord::doubtful;
        state.moving = is_shaken;
    }
    state.moving |= recentSpeed() > fRest.speedLimit();
    // Done after the correction, so that a corrected word gets its vehicle form too: shaken in a
    // vehicle becomes driving, not moving.
    if (state.inVehicle)
        state.word = state.word == word::moving     ? word::driving
                     : state.word == word::settling ? word::vehicle_settling
                     : state.word == word::at_rest  ? word::vehicle_at_rest
                                                    : state.word;
    return state;
}
