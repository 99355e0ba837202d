#include "alwayson/OSPRY/links/GaldrinService.h"

#include "alwayson/kernel/platform.h"

#include <utility>

OSPRYResult GaldrinService::setUp(RunLoop*) {
    doorbell_page_ =
        _kor_vm_map_physical(zeph::link::doorbell_page, zeph::link::doorbell_page_size);
    return doorbell_page_ != 0 ? OSPRY_OK : OSPRY_ERR_NO_MEMORY;
}

void GaldrinService::start(RunLoop* loop) {
    loop_ = loop;
    if (endpoint && endpoint->isInterruptEndpoint())
        link_ = static_cast<InterruptSharedMemoryEndpoint*>(endpoint);
}

void GaldrinService::endpointNotificationCallback(SharedMemoryEndpoint* from, EndpointEvent event,
                                                  std::uint64_t argument) {
    // What a link publishes has come from the camera, and mustn't go back.
    if (event != EndpointEvent::ready)
        OSPRYService::endpointNotificationCallback(from, event, argument);
}

// --- the host's settings ----------------------------------------------------------------------

OSPRYResult GaldrinService::mapRings(const zeph::link::Configuration& wanted) {
    const auto map = [](kor_host_buffer& ring, std::uint64_t address, std::uint32_t size) {
        return size == 0 || ring.map(address, size, kor_mc::shared) == KOR_ST_OK;
    };
    const OSPRYResult result = map(from_camera_, wanted.from_camera, wanted.from_camera_size) &&
                                       map(to_camera_, wanted.to_camera, wanted.to_camera_size)
                                   ? link_->setRings({to_camera_.data, to_camera_.size},
                                                     {from_camera_.data, from_camera_.size})
                                   : OSPRY_ERR_INTERNAL;
    if (result == OSPRY_OK) return result;
    from_camera_.unmap();
    to_camera_.unmap();
    return OSPRY_fail("Galdrin", 134, result);
}

OSPRYResult GaldrinService::configure(OSPRYRequest& request) {
    constexpr std::uint32_t least_ring = zeph::wide_ring.entries + 2 * zeph::wide_ring.granule;
    const auto wanted = request.read<zeph::link::Configuration>();
    if (request.data.size() != sizeof wanted) return OSPRY_ERR_BAD_ARGUMENT;
    if (link_->isReady()) return OSPRY_fail("Galdrin", 103, OSPRY_ERR_NOT_READY);
    const std::uint64_t offset = wanted.doorbell_address - zeph::link::doorbell_page;
    if (offset >= zeph::link::doorbell_page_size || offset % 4 != 0)
        return OSPRY_fail("Galdrin", 107, OSPRY_ERR_BAD_ARGUMENT);
    if (wanted.from_camera_size == 0 && wanted.to_camera_size == 0) return OSPRY_OK;
    const std::uint32_t interrupt = wanted.interrupt & 0x3ff;
    if (interrupt >= zeph::board::external_lines) return OSPRY_ERR_BAD_ARGUMENT;
    for (const std::uint32_t size : {wanted.from_camera_size, wanted.to_camera_size})
        if (size != 0 && size < least_ring) return OSPRY_ERR_BAD_ARGUMENT;

    // The interrupt comes last, so that a failure leaves nothing behind.
    if (const OSPRYResult result = mapRings(wanted)) return result;
    doorbell_ = doorbell_page_ + offset;
    link_->initInterrupt(zeph::board::line(interrupt), {ringDoorbell, this, wanted.doorbell_value});
    return OSPRY_OK;
}

void GaldrinService::setRunning(bool on) {
    bool was_enabled;
    {
        const kor_lock_guard guard(lock_);
        was_enabled = std::exchange(enabled_, false);
        link_->power(false); // nobody may write a ring while it is reset
        if (on) link_->resetRings();
    }
    // Whatever the camera has begun ends with its link, also when that is there again at once.
    constexpr std::uint32_t disabled = 0;
    if (was_enabled || !on)
        OSPRY_service_notify(record, link_disabled, 0, OSPRY_bytes_of(disabled), record);
    if (!on) return;
    const kor_lock_guard guard(lock_);
    enabled_ = true;
    link_->power(true);
}

OSPRYResult GaldrinService::enable(OSPRYRequest& request) {
    if (!link_->isReady()) return OSPRY_fail("Galdrin", 72, OSPRY_ERR_NOT_READY);
    if (!std::exchange(started_, true)) link_->start(loop_);
    setRunning(request.word(1) != 0);
    return OSPRY_OK;
}

OSPRYResult GaldrinService::suspend(OSPRYRequest& request) {
    suspended = request.word() != 0;
    if (suspended && started_) setRunning(false);
    return OSPRY_OK;
}

OSPRYResult GaldrinService::getProperty(std::uint32_t id, OSPRYRequest& request) {
    if (id != zeph::link::statistics) return OSPRYService::getProperty(id, request);
    const kor_lock_guard guard(lock_);
    return request.answer(statistics_);
}

OSPRYResult GaldrinService::setProperty(std::uint32_t id, OSPRYRequest& request) {
    using S = GaldrinService;
    static constexpr OSPRYHandler<S> properties[] = {
        {zeph::property::locked, 4, OSPRY_method<&S::suspend>},
        {zeph::link::statistics, 0,
         [](S& s, OSPRYRequest&) {
             const kor_lock_guard guard(s.lock_);
             s.statistics_ = {};
             return OSPRY_OK;
         }},
        {zeph::link::enabled, 8, OSPRY_method<&S::enable>},
        {zeph::link::configuration, 0, OSPRY_method<&S::configure>},
    };
    if (suspended && id != zeph::property::locked) return OSPRY_ERR_NOT_READY;
    if (!link_) return OSPRY_fail("Galdrin", 64, OSPRY_ERR_NO_DEVICE);
    if (const auto result = OSPRY_serve(properties, *this, id, request)) return *result;
    return OSPRYService::setProperty(id, request);
}

// --- to the camera ----------------------------------------------------------------------------

/// Takes no lock: the endpoint calls it with its own held, which keeps the link from stopping.
void GaldrinService::ringDoorbell(void* service, std::uint32_t value) {
    const GaldrinService& self = *static_cast<GaldrinService*>(service);
    if (self.enabled_) arch::write32(self.doorbell_, value);
}

OSPRYResult GaldrinService::send(std::uint16_t type, ZephPacketKind kind, std::uint16_t value,
                                 OSPRYBytes status, OSPRYBytes data) {
    const kor_lock_guard guard(lock_);
    if (!enabled_) return OSPRY_ERR_OFFLINE;
    const ZephTlPacketHeader transport = OSPRY_transport_header_init(packet_sequence_++, 0);
    const auto header = OSPRY_report_header_init(type, status.size() + data.size(), kind, value);
    const OSPRYBytes pieces[] = {OSPRY_bytes_of(transport), OSPRY_bytes_of(header), status, data};
    const bool is_accepted = link_->send(record->id, pieces, 0, 0);

    // A motion sample has its time there.
    const auto latency = static_cast<std::uint32_t>(OSPRY_get_current_timestamp()) -
                         OSPRYRequest{data}.read<std::uint32_t>(2);
    const bool is_first = statistics_.sendCount++ == 0;
    statistics_.latencyMin = is_first ? latency : std::min(statistics_.latencyMin, latency);
    statistics_.latencyMax = is_first ? latency : std::max(statistics_.latencyMax, latency);
    return is_accepted ? OSPRY_OK : OSPRY_ERR_NO_SPACE;
}

OSPRYResult GaldrinService::sendWithStatus(std::uint16_t type, ZephPacketKind kind,
                                           std::uint16_t value, OSPRYBytes data) {
    return send(type, kind, value, OSPRY_bytes_of(OSPRY_OK), data);
}

OSPRYResult GaldrinService::sendMessage(std::uint16_t type, OSPRYBytes data,
                                        const OSPRYReplyHandler* reply) {
    const std::uint16_t value = __atomic_fetch_add(&message_sequence_, 1, __ATOMIC_RELAXED);
    const OSPRYResult result = send(type, ZephPacketKind::report, value, {}, data);
    if (result == OSPRY_OK && reply && reply->function)
        reply->function(reply->context, OSPRY_OK, {});
    return result;
}

OSPRYResult GaldrinService::handleMessage(std::uint32_t, OSPRYBytes data, const void*,
                                          const OSPRYReplyHandler* reply) {
    return sendMessage(zeph::link::motion_sample, data, reply);
}

// --- from the camera --------------------------------------------------------------------------

void GaldrinService::publishPayload(std::uint16_t type, OSPRYBytes payload) {
    if (payload.size() > OSPRY_report::longest_copied_payload)
        OSPRY_fail("Galdrin", __LINE__, OSPRY_ERR_NO_SPACE);
    else
        OSPRY_service_publish(record, type, 0, OSPRY_get_current_timestamp(), payload.data(),
                              payload.size());
}

void GaldrinService::packetReceived(const OSPRYReportHeader& header, OSPRYBytes payload) {
    publishPayload(header.type, payload);
}

/// Its bytes are kept only when they start with a word of zeros.
OSPRYResult GaldrinService::takePingAnswer(OSPRYBytes data, std::uint64_t cameraTime) {
    constexpr std::size_t most_bytes = 63;
    const kor_lock_guard guard(lock_);
    ping_.camera_time = cameraTime;
    ping_.answered_at = OSPRY_get_current_timestamp();
    ping_.answered = true;
    if (data.size() < 4 || OSPRYRequest{data}.word() != 0) return OSPRY_OK;
    data = data.subspan(4);
    ping_.count =
        static_cast<std::uint8_t>(OSPRY_iovec_copy({ping_.bytes, most_bytes}, {&data, 1}));
    return OSPRY_OK;
}

OSPRYResult GaldrinService::readPing(OSPRYRequest& request) {
    const kor_lock_guard guard(lock_);
    if (request.reply.size() < sizeof ping_) return OSPRY_ERR_NO_SPACE;
    return std::exchange(ping_.answered, 0) ? request.answer(ping_) : OSPRY_ERR_NOT_READY;
}

OSPRYResult GaldrinService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    constexpr std::size_t header_size = sizeof(OSPRYReportHeader);
    switch (code) {
    case zeph::link::ping:
        ping_.sent_at = OSPRY_get_current_timestamp();
        ping_.answered = false;
        return sendWithStatus(zeph::link::ping, ZephPacketKind::command, ping_sequence_++,
                              request.data);
    case zeph::link::read_ping:
        return readPing(request);
    case zeph::link::ping_answer:
        return takePingAnswer(request.data, 0);
    case OSPRY_command::response_packet:
        if (request.data.size() < header_size + sizeof(OSPRYResult)) return OSPRY_ERR_BAD_ARGUMENT;
        return takePingAnswer(request.data.subspan(header_size + sizeof(OSPRYResult)),
                              request.read<OSPRYReportHeader>().timestamp);
    case OSPRY_command::data_packet:
        packetReceived(request.read<OSPRYReportHeader>(), request.data.subspan(header_size));
        return OSPRY_OK;
    default:
        return OSPRYService::processCommand(code, request);
    }
}
