/*
 * Feeds attitude samples to ping-pong clients and to the host, and turns their requests into
 * demands on the shared provider. Requests change the settings under the provider's lock, then
 * applyConfiguration() works out from all of them whether to attach, stay attached or start the
 * idle timer. Samples come back through publishSample(), which thins them out for the host alone.
 * Until start() has succeeded, applyConfiguration() does nothing.
 */
#include "alwayson/motion/device_motion/VQOspryDMService.h"

#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/motion/core/VQOspryServiceInterface.h"

// If a service or sensor isn't found, fReady stays false for good: setProperty() and
// processCommand() then answer that the service isn't ready.
void VQOspryDMService::start(RunLoop* loop) {
    if (!OSPRY_service_named("vqa")) return VQ_log("OSPRY_service_find_by_name() failed.");
    VQOspryServiceInterface sensor;
    if (!sensor.findService(VQ_accelerometer) || !sensor.findService(VQ_gyroscope)) return;
    fIdleTimer.init<&VQOspryDMService::idleTimerFired>(this);
    fIdleTimer.interval = 10 * vq::one_second;
    loop->addEventSource(&fIdleTimer);
    // Set last, because applyConfiguration() uses the timer as soon as this is true.
    fReady = true;
}

// --- requests ---------------------------------------------------------------------------------

OSPRYResult VQOspryDMService::openClient(OSPRYServiceClient* client) {
    const kor_lock_guard guard(fProvider.lock);
    // The list isn't searched for duplicates: a client that opens twice takes two of the 16 slots,
    // gets each sample twice and has to close twice.
    if (fFastPathCount == fFastPathClients.size()) return OSPRY_ERR_BUSY;
    fFastPathClients[fFastPathCount++] = client;
    VQ_log("[VQOspryDMService-%u] FastPath client open -> %u", fIndex, fFastPathCount);
    applyConfiguration();
    return OSPRY_OK;
}

OSPRYResult VQOspryDMService::closeClient(OSPRYServiceClient* client) {
    const kor_lock_guard guard(fProvider.lock);
    const std::span open(fFastPathClients.data(), fFastPathCount);
    // The last client moves into the gap, so that the first fFastPathCount slots stay filled. With
    // three open, closing slot 0 moves slot 2 there and leaves two.
    const auto slot = std::ranges::find(open, client);
    if (slot == open.end()) return OSPRY_ERR_BAD_ARGUMENT;
    *slot = fFastPathClients[--fFastPathCount];
    VQ_log("[VQOspryDMService-%u] FastPath client close -> %u", fIndex, fFastPathCount);
    applyConfiguration();
    return OSPRY_OK;
}

OSPRYResult VQOspryDMService::getProperty(std::uint32_t id, OSPRYRequest& request) {
    const kor_lock_guard guard(fProvider.lock);
    switch (id) {
    case zeph::property::interval:
        // Answers the interval in effect, not the one asked for: 12000 gives a divider of 2 and so
        // 10000, and 3000 gives 5000. Zero means that nothing is pushed.
        return request.answerWord(fReportInterval != 0 ? fDivider * base_interval : 0);
    case zeph::property::fast_path_size:
        return request.answerWord(128);
    case zeph::property::state_text:
        return answerStatus(request);
    default:
        return OSPRYService::getProperty(id, request);
    }
}

// One type byte, the 16 status flags from the lowest bit up, a dash, the client count in two
// digits and a closing zero. Flags of 5 with three clients read "1010000000000000-03".
OSPRYResult VQOspryDMService::answerStatus(OSPRYRequest& request) const {
    const auto digit = [](unsigned value) { return static_cast<char>('0' + value); };
    std::array<char, 21> text{static_cast<char>(zeph::TextItem::text)};
    for (unsigned bit = 0; bit < 16; ++bit)
        text[1 + bit] = digit(attached ? attached->flags >> bit & 1 : 0);
    text[17] = '-';
    text[18] = digit(fFastPathCount / 10);
    text[19] = digit(fFastPathCount % 10);
    return request.answer(text);
}

OSPRYResult VQOspryDMService::setProperty(std::uint32_t id, OSPRYRequest& request) {
    if (!fReady) {
        VQ_log("[VQOspryDMService-%u] setProperty() called when not ready.", fIndex);
        return OSPRY_ERR_NOT_READY;
    }
    if (id != zeph::property::interval) return OSPRY_ERR_UNSUPPORTED;
    if (request.data.size() != sizeof fReportInterval) return OSPRY_ERR_BAD_ARGUMENT;
    if (request.sender && request.sender != endpoint) return OSPRY_ERR_UNSUPPORTED;
    const kor_lock_guard guard(fProvider.lock);
    fReportInterval = request.word();
    // An interval above an hour is the host's way to stop the push. It is stored as zero, which
    // applyConfiguration() takes for no interest.
    if (fReportInterval > 3600 * vq::one_second) {
        fReportInterval = 0;
        VQ_log("[VQOspryDMService-%u] Push suspended", fIndex);
    }
    applyConfiguration();
    return OSPRY_OK;
}

OSPRYResult VQOspryDMService::getReportDescriptor(OSPRYRequest& request) {
    return request.answer(VQ_report_descriptor(fIndex, sizeof(vq::DeviceMotionSample)));
}

OSPRYResult VQOspryDMService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    constexpr std::uint8_t ping = 1, configure = 2, malformed = 0xff;
    if (code != vq::service_command) return OSPRY_ERR_UNSUPPORTED;
    if (!fReady) {
        VQ_log("[VQOspryDMService-%u] processCommand() called when not ready.", fIndex);
        return OSPRY_ERR_NOT_READY;
    }
    const auto wanted = request.read<vq::DeviceMotionConfiguration>();
    // The command byte decides which size is right. An unknown command, or a known one of the
    // wrong size, becomes malformed and is refused below.
    const std::size_t size = wanted.command == ping ? sizeof(vq::Ping) : sizeof wanted;
    const bool is_known = wanted.command == ping || wanted.command == configure;
    const std::uint8_t command =
        is_known && request.data.size() == size ? wanted.command : malformed;
    VQ_log("[VQOspryDMService-%u] Processing command 0x%02x", fIndex, command);
    if (command == ping) return OSPRY_OK;
    if (command != configure) {
        VQ_log("[VQOspryDMService-%u] Unsupported command 0x%02x", fIndex, command);
        return OSPRY_ERR_UNSUPPORTED;
    }
    const kor_lock_guard guard(fProvider.lock);
    VQ_log("[VQOspryDMService-%u] Received configuration,alwaysOn,%d->%d,"
           "VisionCompassBiasCorrection,%d->%d",
           fIndex, fAlwaysOn, wanted.alwaysOn, takesVisionBias, wanted.VisionCompassBiasCorrection);
    fAlwaysOn = wanted.alwaysOn;
    const bool vision = wanted.VisionCompassBiasCorrection;
    // Only a change of this setting resets the client; repeating the same configuration leaves its
    // filter alone. applyConfiguration() has to follow, to attach the service again if it is left
    // detached but still wanted.
    if (std::exchange(takesVisionBias, vision) != vision) fProvider.resetClient(*this);
    applyConfiguration();
    return OSPRY_OK;
}

void VQOspryDMService::powerStateChanged(SharedMemoryEndpoint*, bool hostRuns) {
    const kor_lock_guard guard(fProvider.lock);
    // Stops publishSample() for ping-pong clients as well as the host, but keeps the settings and
    // the attachment.
    fPushEnabled = hostRuns;
}

// --- the provider -----------------------------------------------------------------------------

void VQOspryDMService::applyConfiguration() {
    // Expects the provider's lock to be held.
    if (!fReady) return;
    fIdleTimer.cancel();
    VQ_log("[VQOspryDMService-%u] reportInterval,%u,enableAlwaysOn,%d,enableFastPath,%u", fIndex,
           fReportInterval, fAlwaysOn, fFastPathCount != 0);
    // Rounds down to whole base intervals, and never to zero, as publishSample() divides by it:
    // 23000 gives 4, anything below 10000 gives 1.
    fDivider = std::max(fReportInterval / base_interval, 1u);
    if (fReportInterval != 0 || fAlwaysOn || fFastPathCount != 0) {
        // Only an interval from the host counts as a request. Always-on and ping-pong clients
        // attach the service without it.
        fProvider.setRequested(*this, fReportInterval != 0);
        if (attached) return;
        fDecimationCount = 0;
        fProvider.attach(*this);
    } else if (attached) {
        fIdleTimer.start();
    }
}

void VQOspryDMService::idleTimerFired() {
    const kor_lock_guard guard(fProvider.lock);
    if (!fIdleTimer.isOver()) return; // cancelled, or anew, while this waited for the lock
    fProvider.resetClient(*this);
}

void VQOspryDMService::publishSample(OSPRYBytes sample, std::uint64_t time) {
    if (!fPushEnabled) return;
    for (OSPRYServiceClient* const client : std::span(fFastPathClients.data(), fFastPathCount))
        client->pingPong.write(time, sample);
    if (fReportInterval == 0) return;
    // The divider may have shrunk since the last sample. A count of 7 with a new divider of 4
    // becomes 3, so the sample after this one is published.
    fDecimationCount %= fDivider;
    if (fDecimationCount++ == 0)
        OSPRY_service_publish_event(record, 0, time, sample.data(), sample.size());
}
