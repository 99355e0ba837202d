/*
 * Turns filtered accelerometer and gyroscope samples into an orientation and tells the host and
 * the services "ttw" and "vqa" when it changes. An accelerometer sample drives the rest: it goes
 * through its filter into the detector, may bring a new orientation to announce, and then decides
 * whether the gyroscope runs. Gyroscope samples merely feed the detector, and activity events
 * update the rest state in the message for "ttw". The last report is kept in fCachedReport, so the
 * host can ask for it or get it again on waking.
 */
#include "alwayson/motion/orientation/VQOrientationService.h"

#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/motion/service/VQOspryService.h"

void VQOrientationService::start(RunLoop* loop) {
    // A missing service is logged and leaves a null pointer, which is checked before a message is
    // sent to it; orientation still goes out to the host.
    fVqaService = OSPRY_service_named("vqa");
    if (!fVqaService) VQ_log("[Orientation] Could not find vqa");
    fTtwService = OSPRY_service_named("ttw");
    if (!fTtwService) VQ_log("[Orientation] Could not find ttw");
    fGyro.subscribe<&VQOrientationService::processGyro>(this, loop);
    fAccel.subscribe<&VQOrientationService::processAccel>(this, loop);
    fActivity.subscribe<&VQOrientationService::activityChanged>(this, loop);
    // The gyroscope is subscribed above but not activated; switchGyro() resumes it once there is
    // motion.
    fAccel.activate();
    fActivity.activate();
}

// --- the host ---------------------------------------------------------------------------------

OSPRYResult VQOrientationService::setProperty(std::uint32_t id, OSPRYRequest& request) {
    if (id != zeph::property::interval) return OSPRY_ERR_UNSUPPORTED;
    if (request.data.size() != sizeof(std::uint32_t)) return OSPRY_ERR_BAD_ARGUMENT;
    const bool on = request.word() != 0;
    VQ_log(on ? "[Orientation] AP wants orientation on" : "[Orientation] AP wants orientation off");
    // A form factor of 0 keeps the gyroscope from starting. It is looked at here and on a power
    // state change, so the form_factor command by itself leaves fEnabled as it was.
    fEnabled = on && fDetector.fFormFactor != 0;
    if (!on) stopGyro();
    return OSPRY_OK;
}

OSPRYResult VQOrientationService::getReportDescriptor(OSPRYRequest& request) {
    static constexpr std::uint8_t descriptor[48] = {
        0x05, 0x20, 0x09, 0x8a, 0xa1, 0x01, 0x85, 0x02, 0x06, 0x0c, 0xff, 0x19,
        0x64, 0x2a, 0x6a, 0x00, 0x15, 0x00, 0x26, 0x07, 0x00, 0x95, 0x01, 0x75,
        0x08, 0x81, 0x00, 0x06, 0x00, 0xff, 0x0a, 0x23, 0x00, 0xa1, 0x00, 0x06,
        0x15, 0xff, 0x09, 0x02, 0x95, 0x01, 0x75, 0x40, 0x81, 0x02, 0xc0, 0xc0};
    return request.answer(descriptor);
}

OSPRYResult VQOrientationService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    using Self = VQOrientationService;
    // Byte 0 of the data is the command, so arguments start at offset 1. The count in an entry
    // includes that byte: form_factor reads offsets 1 and 2 and has 3.
    static constexpr OSPRYHandler<Self> commands[] = {
        {vq::orientation_command::cached, 1,
         [](Self& self, OSPRYRequest& r) {
             if (r.reply.size() < sizeof self.fCachedReport) return OSPRY_ERR_BAD_ARGUMENT;
             VQ_trace(256, self.fCachedReport.orientation);
             VQ_log("[Orientation] Sending cached orientation %u", self.fCachedReport.orientation);
             return r.answer(self.fCachedReport);
         }},
        {vq::orientation_command::form_factor, 3,
         [](Self& self, OSPRYRequest& r) {
             self.fDetector.fFormFactor = r.read<std::uint8_t>(1);
             self.fDetector.fSeenCover = r.read<std::uint8_t>(2);
             VQ_log("[Orientation] Config form factor %u, seen cover %u",
                    self.fDetector.fFormFactor, self.fDetector.fSeenCover);
             return OSPRY_OK;
         }},
        {vq::orientation_command::keyboard, 2,
         [](Self& self, OSPRYRequest& r) {
             VQ_log("[Orientation] Keyboard state %u from AP", r.read<std::uint8_t>(1));
             self.fDetector.fKeyboard = r.read<std::uint8_t>(1);
             return OSPRY_OK;
         }},
    };
    if (code != vq::service_command) return OSPRY_ERR_UNSUPPORTED;
    if (request.data.empty()) return OSPRY_ERR_BAD_ARGUMENT;
    return OSPRY_serve(commands, *this, request.read<std::uint8_t>(), request)
        .value_or(OSPRY_ERR_UNSUPPORTED);
}

void VQOrientationService::powerStateChanged(SharedMemoryEndpoint*, bool hostRuns) {
    VQ_log("[Orientation] Turning off gyro on endpoint power state change");
    // Stopped on waking too; switchGyro() starts it again once the detector reports motion.
    stopGyro();
    fEnabled = hostRuns && fDetector.fFormFactor != 0;
    if (!hostRuns) return VQ_log("[Orientation] endpoint off");
    VQ_trace(1536);
    VQ_log("[Orientation] endpoint wake; resending %u", fCachedReport.orientation);
    publishCached();
}

void VQOrientationService::publishCached() {
    OSPRY_service_publish_event(record, 0, fCachedReport.time, &fCachedReport,
                                sizeof fCachedReport);
}

// --- samples ----------------------------------------------------------------------------------

void VQOrientationService::processAccel() {
    while (const auto sample = fAccel.readNext()) {
        const auto filtered = fAccelFilter.feed(sample->value);
        if (!filtered) continue;
        if (fDetector.addAccel(*filtered, sample->time)) orientationChanged(sample->time);
        // Comes after addAccel(), so that the question about motion goes to a detector that has
        // this sample.
        switchGyro(sample->time);
    }
}

void VQOrientationService::processGyro() {
    while (const auto sample = fGyro.readNext())
        if (const auto filtered = fGyroFilter.feed(sample->rate))
            fDetector.addGyro(*filtered, sample->time);
}

// Motion starts the gyroscope at once, but it stops after more than ten seconds without motion, so
// short pauses don't toggle it. With motion last seen at 100 s, it still runs at 109 s and is
// stopped by a sample after 110 s.
void VQOrientationService::switchGyro(std::uint64_t time) {
    if (fEnabled && fDetector.isInMotion()) {
        fLastMotionTime = time;
        if (fGyro.isActive()) return;
        VQ_log("[Orientation] in motion; turning gyro on");
        // addGyro() drops samples while the detector isn't following, so this comes before
        // resume().
        fDetector.startFollowing();
        fGyroFilter.restart();
        fGyro.resume();
    } else if (fGyro.isActive() && vq::age(time, fLastMotionTime) > 10 * vq::one_second) {
        VQ_log("[Orientation] stationary; turning gyro off");
        stopGyro();
    }
}

void VQOrientationService::stopGyro() {
    fGyro.deactivate();
    fDetector.stopFollowing();
}

// --- telling others ---------------------------------------------------------------------------

void VQOrientationService::orientationChanged(std::uint64_t time) {
    using vq::Orientation;
    const Orientation now = fDetector.orientation();
    fCachedReport = {.orientation = now, .time = time};
    // Without a definite orientation the touch state keeps the last face or vertical.
    if (now != Orientation::none) {
        // Relies on the order of the enumerators: face_up and those after it count as flat.
        const bool is_flat = now >= Orientation::face_up;
        fTouchState.face = is_flat ? now : Orientation::none;
        fTouchState.vertical = is_flat ? Orientation::none : now;
    }
    VQ_trace(768, now);
    VQ_log("[Orientation] updating orientation change %u", now);
    publishCached();
    notifyTTW();
    if (!fVqaService) return;
    const auto value = static_cast<std::uintptr_t>(now);
    // The orientation itself travels in the pointer argument, so no buffer has to outlive the
    // call.
    if (const OSPRYResult result =
            OSPRY_service_send_message_with_reply(fVqaService, VQOspryService::orientation_notice,
                                                  reinterpret_cast<void*>(value), value, this, {}))
        VQ_log("[Orientation] notify vqa failed %d", result);
}

void VQOrientationService::activityChanged() {
    const std::uint8_t gross = fActivity.read().word & vq::word::at_rest ? 2 : 0;
    // Stores the new state and compares the old one in one step; a repeated state sends nothing.
    if (std::exchange(fTouchState.gross, gross) == gross) return;
    VQ_log("[Orientation] Activity (%u), Orientation (%u)", gross, fDetector.orientation());
    notifyTTW();
}

void VQOrientationService::notifyTTW() {
    if (!fTtwService) return;
    VQ_trace(512, fTouchState.gross, fTouchState.face, fTouchState.vertical);
    VQ_log("[Orientation] TTW Gross,%u, Face,%u, Vertical,%u", fTouchState.gross, fTouchState.face,
           fTouchState.vertical);
    // The struct goes out as raw bytes, so its layout is part of the message.
    if (const OSPRYResult result =
            OSPRY_service_send_message(fTtwService, &fTouchState, sizeof fTouchState, fVqaService))
        VQ_log("[Orientation] notifyTTW failed %d", result);
}
