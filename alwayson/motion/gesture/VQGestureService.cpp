/*
 * Filters accelerometer samples into gravity for a gesture detector and tells the host what comes
 * out. dataCallback feeds two filters, the detector calls back into reportGesture, and that
 * publishes an event, with a wake hint first when the device is raised. Commands from the host
 * reset or dismiss the detector, or queue test gestures, which dataCallback hands to the same
 * reportGesture once the samples' time reaches them.
 */
#include "alwayson/motion/gesture/VQGestureService.h"

#include "alwayson/OSPRY/services/OSPRYWakeHint.h"

void VQGestureService::start(RunLoop*) {
    if (!fAccel.registerDataCallback<&VQGestureService::dataCallback>(VQ_accelerometer, this))
        return;
    // 10,000 microseconds is the 0.01 s that both filters are built with, so the two have to
    // change together.
    fAccel.setPropertyU32(10'000);
    fAccel.setProperty(zeph::property::latency, 20'000);
}

OSPRYResult VQGestureService::getReportDescriptor(OSPRYRequest& request) {
    return request.answer(VQ_report_descriptor(3, 16));
}

OSPRYResult VQGestureService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    // The size is tested before the first byte is read, and that byte has to be the one a
    // default-made command carries.
    const auto is = [&]<typename Command>(Command model) {
        return code == vq::service_command && request.data.size() == sizeof model &&
               request.read<std::uint8_t>() == model.command;
    };
    bool is_accepted = true;
    if (is(vq::GestureControl{}))
        control(request.read<vq::GestureControl>());
    else if (is(vq::ScheduleGesture{}))
        is_accepted = schedule(request.read<vq::ScheduleGesture>());
    else
        return OSPRY_ERR_UNSUPPORTED;
    request.answerWord(is_accepted); // if there is room for it
    return OSPRY_OK;
}

void VQGestureService::control(const vq::GestureControl& wanted) {
    VQ_log("[Gesture] Received Control Mode,%d,Options,%d", wanted.mode, wanted.options);
    VQ_trace(257, wanted.mode, wanted.options);
    if (wanted.mode == wanted.reset) fDetector.reset();
    if (wanted.mode == wanted.dismissed && wanted.options == 0) fDetector.dismiss(fLastSampleTime);
}

bool VQGestureService::schedule(const vq::ScheduleGesture& wanted) {
    if (wanted.code == vq::Gesture::none) {
        fSchedule.clear();
        return true;
    }
    if (fSchedule.full()) return false;
    // Delays count from the newest entry, so times never fall within the queue and only the oldest
    // needs a look: delays of 100 and 50 queued at 1000 fall due at 1100 and 1150. `~after` is the
    // room left below the largest value, so a huge delay stops there and doesn't wrap.
    const std::uint64_t after =
        fSchedule.empty() ? OSPRY_get_current_timestamp() : fSchedule.newest().time;
    fSchedule.push({wanted.code, after + std::min(std::uint64_t{wanted.delay}, ~after)});
    return true;
}

void VQGestureService::dataCallback(const OSPRYReport& report) {
    const auto sample = VQ_sample_of(report, zeph::report::acceleration);
    if (!sample) return;
    fLastSampleTime = sample->time;
    if (const auto gravity = fSlowFilter.feed(sample->value)) fDetector.addSlowGravity(*gravity);
    if (const auto gravity = fFilter.feed(sample->value))
        fDetector.addGravity(*gravity, sample->time);
    // One entry a sample, stamped with the sample's time: two that are due together go out one
    // sample apart.
    if (!fSchedule.empty() && sample->time >= fSchedule.oldest().time)
        reportGesture({fSchedule.pop().code, 0, {}, {}}, sample->time);
}

void VQGestureService::reportGesture(VQGestureDetector::Notification gesture, std::uint64_t time) {
    // A repetition is news only when it has a pose to tell.
    if (std::exchange(fLastGesture, gesture.kind) == gesture.kind &&
        gesture.end == VQGestureDetector::EndPose::none)
        return;
    const bool wakes = gesture.kind == vq::Gesture::raised;
    if (wakes) {
        VQ_trace(1025);
        OSPRY_wakehint_send();
    }
    VQ_trace(1281, fHostAwake, wakes);
    // fLastGesture is already updated, so a gesture dropped here still makes the next one of its
    // kind a repetition.
    if (!wakes && !fHostAwake) return;
    const vq::GestureReport report{.code = gesture.kind,
                                   .mode = gesture.mode,
                                   .startPose = static_cast<std::uint8_t>(gesture.start),
                                   .endPose = static_cast<std::uint8_t>(gesture.end),
                                   .hostAwake = fHostAwake,
                                   .direction = static_cast<std::uint8_t>(fDetector.direction())};
    OSPRY_service_publish_event(
        record, zeph::wake::gesture << OSPRY_report::reason_shift | OSPRY_report::wake, time,
        &report, sizeof report);
}
