#include "alwayson/motion/service/VQOspryService.h"

#include "alwayson/OSPRY/profile.h"
#include "alwayson/motion/core/VQCompactLog.h"

namespace {

constinit struct {
    kor_lock lock{};
    VQCompactLog ring;
    RunLoopEventSource* reader = nullptr;
} compact_log;

} // namespace

// --- the start --------------------------------------------------------------------------------

OSPRYResult VQOspryService::init(RunLoop* loop) {
    VQ_diagnostics.log = [](const char* format, std::span<const std::uint32_t> words) {
        const kor_lock_guard guard(compact_log.lock);
        compact_log.ring.write(format, words);
        if (compact_log.reader) compact_log.reader->signal();
    };
    VQ_diagnostics.trace = [](std::uint32_t event, std::span<const std::uint32_t> values) {
        OSPRY_profile_trace(OSPRY_level::debug, event, 0, values);
    };
    return OSPRYService::init(loop);
}

void VQOspryService::start(RunLoop* loop) {
    using Self = VQOspryService;
    fMotionRunLoop = RunLoop::create("vqa", nullptr, stack_size, priority);
    if (!fMotionRunLoop ||
        !fAccelService.registerDataCallback<&Self::accelReported>(VQ_accelerometer, this) ||
        !fGyroService.findService(VQ_gyroscope))
        return;
    fAccelDemand.subscribeFunction<&Self::accelDemandChanged>(VQ_channels.accel, this, loop);
    fCommandSource.init<&Self::processCommands>(this);
    fMotionRunLoop->addEventSource(&fCommandSource);
    fLogSource.init<&Self::drainLog>(this);
    loop->addEventSource(&fLogSource);
    compact_log.reader = &fLogSource;
    fAlarmDurations.fill(vq::no_time);

    // No handler may run before all modules have started.
    _kor_workloop_enter(fMotionRunLoop);
    fReporter.start(loop, record);
    fBaseband.start(fMotionRunLoop);
    for (VQServiceModule* module = VQServiceModule::first; module; module = module->next)
        module->start(fMotionRunLoop, *this);
    _kor_workloop_leave(fMotionRunLoop);
    fReady = true;
}

// --- on the main loop -------------------------------------------------------------------------

OSPRYResult VQOspryService::getProperty(std::uint32_t id, OSPRYRequest& request) {
    if (id == vq::camera_enabled) return request.answer(fCamera.enabled);
    if (id == vq::camera_interval) return request.answerWord(fCamera.interval);
    return OSPRY_ERR_UNSUPPORTED;
}

OSPRYResult VQOspryService::setProperty(std::uint32_t id, OSPRYRequest& request) {
    if (id == vq::charger) {
        if (request.data.size() < sizeof(vq::Charger)) return OSPRY_ERR_BAD_ARGUMENT;
        VQ_channels.charger.publish(request.read<vq::Charger>());
        return OSPRY_OK;
    }
    if (id != vq::camera_enabled && id != vq::camera_interval) return OSPRY_ERR_UNSUPPORTED;
    if (request.data.size() != sizeof(std::uint32_t)) return OSPRY_ERR_BAD_ARGUMENT;
    if (id == vq::camera_enabled)
        fCamera.enabled = request.word() != 0;
    else
        fCamera.interval = request.word();
    VQ_channels.camera.publish(fCamera);
    return OSPRY_OK;
}

OSPRYResult VQOspryService::getReportDescriptor(OSPRYRequest& request) {
    return request.answer(VQ_report_descriptor(1, 5));
}

OSPRYResult VQOspryService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    const auto length = static_cast<std::uint32_t>(request.data.size());
    VQ_log("VQOspryService::processCommand(%d, ..., %d, ..., *%d) [%08x %08x]", code, length,
           static_cast<std::uint32_t>(request.reply.size()), request.word(0), request.word(1));
    if (code != vq::service_command) return OSPRY_ERR_UNSUPPORTED;
    if (!fReady) {
        VQ_log("VQOspryService::processCommand() called when not ready.");
        return OSPRY_ERR_UNSUPPORTED;
    }
    const auto command = request.read<VQCommand>();
    if (length == 0 || length != vq::command_sizes[command.bytes[0]]) {
        VQ_log("Received bad command. inBufferSize=%u", length);
        return OSPRY_ERR_UNSUPPORTED;
    }
    const kor_lock_guard guard(fCommandLock);
    if (fCommandQueue.full()) {
        VQ_log("Command buffer full.");
        return OSPRY_ERR_BUSY;
    }
    fCommandQueue.push(command);
    fCommandSource.signal();
    return OSPRY_OK;
}

OSPRYResult VQOspryService::handleMessage(std::uint32_t kind, OSPRYBytes data, const void*,
                                          const OSPRYReplyHandler* reply) {
    if (kind == orientation_notice &&
        reinterpret_cast<std::uintptr_t>(data.data()) == data.size()) {
        fReporter.fEpisodeOrientation = static_cast<std::uint8_t>(data.size());
        return OSPRY_OK;
    }
    if (!reply || !reply->function || !fReady) return OSPRY_ERR_GENERAL;
    const auto message = OSPRYRequest{.data = data}.read<vq::BasebandUartConfig>();
    if (data.size() != sizeof message || message.code != message.own_code)
        return OSPRY_ERR_UNSUPPORTED;
    return fBaseband.recvBBUartConfig(message.config, *reply);
}

void VQOspryService::handleNotification(std::uint64_t code, OSPRYBytes data, const void* sender) {
    if (code != OSPRY_notification::sample_rate || sender != fGyroService.service()) return;
    const std::uint32_t hertz = OSPRYRequest{.data = data}.word();
    VQ_channels.gyroInterval.publish(hertz == 0 ? 0 : 1'000'000 / hertz);
}

void VQOspryService::powerStateChanged(SharedMemoryEndpoint*, bool hostRuns) {
    const kor_lock_guard guard(fPowerLock);
    fHostPowerState = hostRuns ? HostState::awake : HostState::asleep;
    if (hostRuns && fReady) fLogSource.signal();
}

void VQOspryService::accelReported(const OSPRYReport& report) {
    if (const auto sample = VQ_sample_of(report, zeph::report::acceleration))
        VQ_channels.accel.publish(*sample);
}

void VQOspryService::accelDemandChanged() {
    fAccelService.setPropertyU32(VQ_channels.accel.countActive() != 0 ? 10'000 : 0);
}

void VQOspryService::drainLog() {
    if (!isHostAwake()) return;
    const kor_lock_guard guard(compact_log.lock);
    if (fConfiguration.LogLevel == vq::Configure::log_off) return compact_log.ring.discard();
    compact_log.ring.drain([this](const vq::LogBlock& block) { send(block); });
}

// --- for the modules --------------------------------------------------------------------------

void VQOspryService::sendEvent(OSPRYBytes report) {
    OSPRY_service_publish_event(record, OSPRY_report::keep, OSPRY_get_current_timestamp(),
                                report.data(), report.size());
}

void VQOspryService::wakeAP(WakeReason reason) {
    // What the doorbell tells the host, by reason.
    constexpr std::uint8_t other = 0x21;
    constexpr std::uint8_t codes[] = {other, 5, other, other, 6, other, 5, other, other, 0x1a};
    const auto number = static_cast<std::uint8_t>(reason);
    {
        const kor_lock_guard guard(fPowerLock);
        if (fHostPowerState != HostState::asleep) return;
        fHostPowerState = HostState::being_woken;
    }
    VQ_log("Waking AP.  reason=%d", number);
    const std::uint32_t code = number < std::size(codes) ? codes[number] : other;
    const vq::ShortReport report{vq::Kind::wake, number};
    OSPRY_service_publish_event(record, code << OSPRY_report::reason_shift | OSPRY_report::wake,
                                OSPRY_get_current_timestamp(), &report, sizeof report);
}

// --- on the motion thread ---------------------------------------------------------------------

void VQOspryService::processCommands() {
    for (VQCommand command;;) {
        {
            const kor_lock_guard guard(fCommandLock);
            if (fCommandQueue.empty()) return;
            command = fCommandQueue.pop();
        }
        handle(command);
        for (VQServiceModule* module = VQServiceModule::first; module; module = module->next)
            module->processCommand(command);
    }
}

void VQOspryService::handle(const VQCommand& command) {
    switch (command.opcode()) {
    case vq::Opcode::ping: {
        const std::uint32_t value = command.as<vq::Ping>().value;
        VQ_log("Ping %d", value);
        return send(vq::ShortReport{vq::Kind::ping, value});
    }
    case vq::Opcode::override_gpio:
        return fBaseband.overrideGpio(command.as<vq::OverrideGpio>());
    case vq::Opcode::set_alarm:
        return setAlarm(command.as<vq::SetAlarm>());
    case vq::Opcode::configure:
        return configure(command.as<vq::Configure>());
    case vq::Opcode::on_body_parameters:
        VQ_log("OnBodyDetectionParams");
        return VQ_channels.onBodyModel.publish(command.as<vq::OnBodyDetectionParams>());
    case vq::Opcode::pressure_bias_fit: {
        const auto fit = command.as<vq::PressureBiasFit>();
        VQ_log("PressureBiasFit fMedianTemperatureOffsetCoefficient=%f, "
               "fPressureMedToc_FactoryTemp=%f",
               fit.fMedianTemperatureOffsetCoefficient, fit.fPressureMedToc_FactoryTemp);
        if (!vq::is_usable(fit.fMedianTemperatureOffsetCoefficient) ||
            !vq::is_usable(fit.fPressureMedToc_FactoryTemp) || !(fit.temperatureLimit > -1e9f))
            return VQ_log_unusable(fit.opcode);
        return VQ_channels.pressureFit.publish(fit);
    }
    case vq::Opcode::user_profile:
        return fReporter.keepProfile(command.as<vq::UserProfile>());
    case vq::Opcode::vision_compass_bias: {
        const auto bias = command.as<vq::VisionCompassBias>();
        VQ_log_detail("SENSOR,VisionCompassBias,CompassBias,%f,EstimatedBiasUncertainty,%f",
                      bias.CompassBias, bias.EstimatedBiasUncertainty);
        return VQ_channels.visionBias.publish(bias);
    }
    default:
        if (vq::command_sizes[command.bytes[0]] == 0)
            VQ_log("Unrecognized command 0x%02x", command.opcode());
    }
}

void VQOspryService::setAlarm(const vq::SetAlarm& alarm) {
    VQ_log("SetAlarm clear=%d, trigger=%d, duration=%llu", alarm.clear, alarm.trigger,
           alarm.duration);
    if (alarm.trigger >= vq::trigger_count) return VQ_log("Invalid trigger: %d", alarm.trigger);
    fAlarmDurations[alarm.trigger] = alarm.clear ? vq::no_time : alarm.duration;
}

void VQOspryService::configure(const vq::Configure& wanted) {
    VQ_log("Configure enableStepCounting=%u enableActivity=%u activityForceCodeTransition=%u "
           "stepCountingForceCodeTransition=%u enableThreshold=%u enableOnBodyDetection=%u "
           "stickyISP=%u ISPMode=%u LogLevel=%d sendState=%u consumeBasebandSpeedInActivity=%u",
           wanted.enableStepCounting, wanted.enableActivity, wanted.activityForceCodeTransition,
           wanted.stepCountingForceCodeTransition, wanted.enableThreshold,
           wanted.enableOnBodyDetection, wanted.stickyISP, wanted.ISPMode, wanted.LogLevel,
           wanted.sendState, wanted.consumeBasebandSpeedInActivity);
    VQ_log("Configure fallStatsMode=%u fallStatsSensorRecordingActive=%u simulateEvent=%u "
           "userStudyPressureDataCollection=%u detectorEnabled=%u lastReplyZephTimestamp=%llu",
           wanted.fallStatsMode, wanted.fallStatsSensorRecordingActive, wanted.simulateEvent,
           wanted.userStudyPressureDataCollection, wanted.detectorEnabled,
           wanted.lastReplyZephTimestamp);
    if (wanted.enableThreshold) {
        VQ_log("Bad configuration.");
        return send(vq::ShortReport{vq::Kind::refused});
    }
    fReporter.configure(fConfiguration, wanted);
    VQ_diagnostics.level = wanted.LogLevel;
    fConfiguration = wanted;
    fConfiguration.sendState = 0;
    if (wanted.sendState) fReporter.sendState();
    VQ_channels.configuration.publish(wanted);
}
