/*
 * Passes messages between the modem, the motion service and the host. Outgoing data goes through
 * `send`, which claims a free packet, builds the frame and queues it on the link. A received frame
 * comes back through the completion of `received_`: `receive` counts it and `takeFrame` acts by
 * its type. `awaits_answer_` ties the two ways together, holding the handler of the one
 * outstanding request until the modem's answer takes it. The host's commands and properties reach
 * the link from here, and a presence pin, or where there is none a property, enables and disables
 * it.
 */
#include "alwayson/OSPRY/baseband/UartBasebandService.h"

#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/kernel/patches.h"

#include <utility>

namespace modem = zeph::modem;

namespace {

/// In the kind of a message, and in the flags of a report or an answer.
constexpr std::uint32_t urgent_flag = 1 << 2;
/// The reports that pass between this service and the motion service.
constexpr std::uint16_t relayed_report = 0xf4;
constexpr std::size_t longest_payload = modem::longest_frame - modem::frame_overhead;
// The link's counters are read and cleared by walking this many ids up from `wakes_started`, so
// the words of `LinkCounters` have to stand in the order of those properties.
constexpr std::uint32_t link_counters = sizeof(modem::LinkCounters) / sizeof(std::uint32_t);

namespace service_event {
constexpr std::uint16_t received = 3, error = 4, modem_trace = 11, sent = 40, echo = 41,
                        echo_command = 42;
} // namespace service_event

// 127 falls into range 0, 128 and 191 into range 1, 192 and above into range 2.
constexpr std::size_t range_of(std::uint8_t type) { return type < 128 ? 0 : type < 192 ? 1 : 2; }

} // namespace

// --- the start --------------------------------------------------------------------------------

OSPRYResult UartBasebandService::init(RunLoop* loop) {
    if (const OSPRYResult result = OSPRYService::init(loop))
        return OSPRY_fail("Baseband", 39, result);
    // Without a pin there are no edges to watch, and `setProperty` lets the host switch the link.
    if (!presence_pin_) return OSPRY_OK;
    presence_source_.init<&UartBasebandService::presenceChanged>(this);
    presence_source_.setPin(*presence_pin_);
    presence_source_.setConfig(0, kor_gpio::both_edges);
    loop->addEventSource(&presence_source_);
    presence_source_.enable();
    return OSPRY_OK;
}

OSPRYResult UartBasebandService::setUp(RunLoop*) {
    const bool is_present = OSPRY_patch_modem_present.get() != 0;
    if (!is_present) {
        // An edge would otherwise reach `presenceChanged`, which could enable the link again.
        presence_source_.disable();
        presence_source_.disableAndClear();
        // Straight to the link, so this doesn't count in `statistics_.disables`.
        link_.setDisabled(true);
    }
    OSPRY_log(OSPRY_level::information, "Baseband", 68,
              "UartBasebandService start: baseband %s present", is_present ? "is" : "isn't");
    return is_present ? OSPRY_OK : OSPRY_ERR_NO_DEVICE;
}

void UartBasebandService::start(RunLoop*) {
    // Set before `setPackets`, because from then on the link may complete this packet.
    received_.setCompletion(
        [](void* self, OSPRYResult status, BasebandPacket&) {
            static_cast<UartBasebandService*>(self)->receive(status);
        },
        this);
    link_.setPackets(received_, control_);
    // What the modem reports is for the motion service, and not for the host.
    if (endpoint) OSPRY_service_unregister_endpoint_callback(record, endpoint, endpoint);
    motion_ = OSPRY_service_named("vqa");
    if (motion_)
        OSPRY_require("Baseband", 100,
                      OSPRY_service_register_data_callback(motion_, motionReport, this, this));
    OSPRY_log(OSPRY_level::information, "Baseband", 104, "%s ready!!", "UartBasebandService");
}

void UartBasebandService::trace(std::uint32_t event, std::uint32_t a, std::uint32_t b) const {
    serial_trace::event(link_.traceIndex(), serial_trace::service, event, a, b);
}

void UartBasebandService::traceFrame(std::uint16_t event) const {
    serial_trace::data(link_.traceIndex(), serial_trace::service, event, received_.frame());
}

// --- to the modem -----------------------------------------------------------------------------

OSPRYResult UartBasebandService::send(std::uint8_t type, OSPRYBytes payload, bool urgent,
                                      BasebandPacket::Completion completion) {
    // Refused here, because an oversized frame could make `finish` stop the firmware.
    if (payload.size() > longest_payload) return OSPRY_ERR_NO_SPACE;
    {
        // Senders may run on different threads, and the three values change together. A send that
        // then finds no packet is counted too.
        const arch::IrqMask masked;
        ++statistics_.sent;
        ++statistics_.sent_by_range[range_of(type)];
        statistics_.sent_at = OSPRY_get_current_timestamp();
    }
    trace(service_event::sent, type);
    // A request of the modem's can set off an answer and two of the motion service's reports.
    const std::size_t usable = type == modem::motion_data ? 3 : 2;
    for (Packet& packet : std::span(data_packets_).first(usable)) {
        if (!packet.claim()) continue;
        packet.begin(type, urgent);
        packet.append(payload);
        packet.finish(
            static_cast<std::uint8_t>(__atomic_add_fetch(&sequence_, 1, __ATOMIC_RELAXED)));
        // Before `enqueue`, after which the link may send and complete the packet at any moment.
        packet.setCompletion(completion, this);
        link_.enqueue(packet);
        return OSPRY_OK;
    }
    return OSPRY_ERR_BUSY;
}

OSPRYResult UartBasebandService::handleMessage(std::uint32_t kind, OSPRYBytes data, const void*,
                                               const OSPRYReplyHandler* reply) {
    const bool wants_answer = reply && reply->function;
    {
        // Before the request goes out: its answer may come before this thread runs again.
        const arch::IrqMask masked;
        // One answer can be awaited at a time, since a `motion_answer` is handed to whichever
        // handler is stored. Until it comes, requests that want no answer are refused as well.
        if (awaits_answer_.function) return OSPRY_ERR_BUSY;
        if (wants_answer) awaits_answer_ = *reply;
    }
    const BasebandPacket::Completion forget_if_lost = [](void* self, OSPRYResult status,
                                                         BasebandPacket&) {
        // A request that never went out gets no answer, and its handler would keep later requests
        // out. After a good send the handler stays for `takeFrame`.
        if (status != OSPRY_OK) static_cast<UartBasebandService*>(self)->takeReplyHandler();
    };
    const OSPRYResult result = send(modem::motion_request, data, kind & urgent_flag,
                                    wants_answer ? forget_if_lost : nullptr);
    // Only what this call stored: without a handler of its own it might take that of another
    // request.
    if (result != OSPRY_OK && wants_answer) takeReplyHandler();
    return result;
}

OSPRYReplyHandler UartBasebandService::takeReplyHandler() {
    const arch::IrqMask masked;
    // Under the mask one caller gets the handler and the next an empty one, so it can't be called
    // twice.
    return std::exchange(awaits_answer_, {});
}

void UartBasebandService::motionAnswer(void* service, std::uint32_t flags, OSPRYBytes answer) {
    static_cast<UartBasebandService*>(service)->send(modem::motion_answer, answer,
                                                     flags & urgent_flag);
}

void UartBasebandService::motionReport(void* service, const OSPRYReport& report) {
    if (report.header->type != relayed_report) return;
    static_cast<UartBasebandService*>(service)->send(modem::motion_data, report.payload,
                                                     report.flags & urgent_flag);
}

// --- from the modem ---------------------------------------------------------------------------

void UartBasebandService::receive(OSPRYResult status) {
    const std::uint16_t event = status == OSPRY_OK ? service_event::received : service_event::error;
    // For a bad frame `check` hasn't taken over the header, so the type is the blank one.
    trace(event, received_.type());
    traceFrame(event);
    if (status != OSPRY_OK) {
        ++statistics_.receive_errors;
        return;
    }
    ++statistics_.received;
    ++statistics_.received_by_range[range_of(received_.type())];
    statistics_.received_at = OSPRY_get_current_timestamp();
    // The payload is a view of the receive buffer. The link consumes the frame once this returns,
    // so what is needed later has to be copied.
    takeFrame(received_.payload(), received_.isUrgent() ? urgent_flag : 0);
}

void UartBasebandService::takeFrame(OSPRYBytes payload, std::uint32_t flags) {
    switch (received_.type()) {
    case modem::echo_request:
        trace(service_event::echo, received_.type(), received_.sequence());
        return answerEcho(payload);
    case modem::echo_answer:
        trace(service_event::echo, received_.type(), received_.sequence());
        last_echo_length_ = OSPRY_iovec_copy(last_echo_, {&payload, 1});
        return;
    case modem::motion_request:
        OSPRY_service_send_message_with_reply(motion_, flags, payload.data(), payload.size(), this,
                                              {motionAnswer, this});
        return;
    // An answer is dropped when no handler is stored. The handler is taken out before the call, so
    // it may start a new request itself.
    case modem::motion_answer:
        if (const OSPRYReplyHandler handler = takeReplyHandler(); handler.function)
            handler.function(handler.context, flags, payload);
        return;
    case modem::motion_data:
        return OSPRY_service_publish(record, relayed_report, flags, OSPRY_get_current_timestamp(),
                                     payload.data(), payload.size());
    case modem::trace_record:
        if (const OSPRYRequest bytes{.data = payload}; bytes.read<std::uint8_t>() != 0) {
            trace(service_event::error, bytes.read<std::uint8_t>(), bytes.read<std::uint8_t>(1));
            traceFrame(service_event::modem_trace);
        }
        return;
    // Link control frames end here: the link reads them itself as soon as `receive` is done.
    default:
        return;
    }
}

void UartBasebandService::answerEcho(OSPRYBytes request) {
    constexpr std::size_t status_size = 4;
    std::byte answer[status_size + longest_payload] = {};
    // After four zero bytes each byte comes back inverted: 0f a5 is answered by 00 00 00 00 f0 5a.
    std::ranges::transform(request, answer + status_size, [](std::byte byte) { return ~byte; });
    OSPRY_logged("Baseband", 430,
                 send(modem::echo_answer, {answer, status_size + request.size()}, false));
}

// --- the host ---------------------------------------------------------------------------------

OSPRYResult UartBasebandService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    switch (code) {
    case modem::send_echo:
        trace(service_event::echo_command, link_.isDisabled());
        // While disabled the packet would only wait in the queue and hold one of the few packets.
        return link_.isDisabled() ? OSPRY_ERR_OFFLINE
                                  : send(modem::echo_request, request.data, false);
    case modem::do_nothing:
        return OSPRY_OK;
    case modem::read_echo:
        if (last_echo_length_ == 0) return OSPRY_ERR_NOT_READY;
        // Clearing the length lets each answer be read once; an empty one looks like none at all.
        return request.answerBytes({last_echo_, std::exchange(last_echo_length_, 0)});
    default:
        return OSPRYService::processCommand(code, request);
    }
}

OSPRYResult UartBasebandService::getProperty(std::uint32_t id, OSPRYRequest& request) {
    constexpr std::size_t line_settings_size = 12;
    switch (id) {
    case modem::line_settings: // a serial transport has none of these
        if (request.reply.size() >= line_settings_size) return OSPRY_ERR_BAD_ARGUMENT;
        return OSPRY_fail("Baseband", 188, OSPRY_ERR_BAD_ARGUMENT);
    case modem::line_rate:
        return answerLinkValue(OSPRYSerialTransport::line_rate, request);
    case modem::statistics:
        return answerStatistics(request);
    case modem::disabled:
        return request.answerWord(link_.isDisabled());
    case modem::wake_blob:
        return BasebandPacket::getWakeBlob(request);
    case modem::retries:
        return answerLinkValue(link_.wake_retries, request);
    case modem::handshake_timeout:
        return answerLinkValue(link_.handshake_timeout, request);
    default:
        return OSPRYService::getProperty(id, request);
    }
}

OSPRYResult UartBasebandService::setProperty(std::uint32_t id, OSPRYRequest& request) {
    switch (id) {
    case modem::line_settings:
        return OSPRY_ERR_BAD_ARGUMENT;
    case modem::line_rate:
        return setLinkValue(OSPRYSerialTransport::line_rate, request, 272);
    case modem::statistics:
        clearStatistics();
        return OSPRY_OK;
    case modem::disabled:
        if (!request.hasWord(0)) return OSPRY_fail("Baseband", 253, OSPRY_ERR_BAD_ARGUMENT);
        // With a pin, presence alone decides; the host's word is accepted but changes nothing.
        if (!presence_pin_) setDisabled(request.word() != 0);
        return OSPRY_OK;
    case modem::wake_blob:
        return BasebandPacket::setWakeBlob(request.data);
    case modem::retries:
        return setLinkValue(link_.wake_retries, request, 281);
    case modem::handshake_timeout:
        return setLinkValue(link_.handshake_timeout, request, 292);
    default:
        return OSPRYService::setProperty(id, request);
    }
}

OSPRYResult UartBasebandService::answerLinkValue(std::uint32_t id, OSPRYRequest& request) {
    std::uint32_t value = 0;
    const OSPRYResult result = link_.getProperty(id, &value);
    return result == OSPRY_OK ? request.answerWord(value) : result;
}

OSPRYResult UartBasebandService::setLinkValue(std::uint32_t id, const OSPRYRequest& request,
                                              std::uint32_t line) {
    if (!request.hasWord(0)) return OSPRY_fail("Baseband", line, OSPRY_ERR_BAD_ARGUMENT);
    return link_.setProperty(id, request.word());
}

OSPRYResult UartBasebandService::answerStatistics(OSPRYRequest& request) {
    std::array<std::uint32_t, link_counters> counters{};
    // `i` 0 reads `wakes_started`, 1 `wakes_completed`, and so on; the cast below needs the array
    // to be exactly as large as `LinkCounters`.
    for (std::uint32_t i = 0; i < link_counters; ++i)
        link_.getProperty(link_.wakes_started + i, &counters[i]);
    statistics_.link = std::bit_cast<modem::LinkCounters>(counters);
    return request.answer(statistics_);
}

void UartBasebandService::clearStatistics() {
    statistics_ = {};
    // The link keeps its own counters, and the next `answerStatistics` would bring the old values
    // back.
    for (std::uint32_t i = 0; i < link_counters; ++i)
        link_.setProperty(link_.wakes_started + i, 0);
}

void UartBasebandService::setDisabled(bool on) {
    link_.setDisabled(on);
    // Each call to disable is counted, even when the link is disabled already.
    if (!on) return;
    ++statistics_.disables;
    statistics_.disabled_at = OSPRY_get_current_timestamp();
}

void UartBasebandService::presenceChanged() {
    bool is_high = false;
    // The level is read now instead of being taken from the edge, so after quick changes the
    // latest one counts.
    OSPRY_gpio_controller_for(*presence_pin_)
        .read_level(OSPRY_gpio_pin_index(*presence_pin_), &is_high);
    setDisabled(!is_high);
}
