#include "alwayson/wireless/TULOService.h"

#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/services.h"

namespace {

namespace wireless = zeph::wireless;

TULOService charger_service;

// clang-format off
/// For when the charger doesn't tell its own.
constexpr std::uint8_t default_charger_descriptor[50] = {
    0x06, 0x00, 0xff, 0x09, 0x36, 0xa1, 0x01,
    0x06, 0x00, 0xff, 0x09, 0x36, 0xa1, 0x00, 0x85, 1, 0x75, 8, 0x95, 1, 0x82, 0x02, 0x01, 0xc0,
    0x06, 0x00, 0xff, 0x09, 0x36, 0xa1, 0x00, 0x85, 2, 0x75, 8, 0x95, 1, 0x82, 0x02, 0x01, 0xc0,
    0xc0,
    0x06, 0x00, 0xff, 0x09, 0x0b, 0xa1, 0x01, 0xc0};
// clang-format on

} // namespace

constinit OSPRYService* const OSPRY_services::wireless_charging = &charger_service;

OSPRYResult TULOService::init(RunLoop* loop) {
    constexpr std::uint32_t waiting_messages = 16;
    if (const OSPRYResult result = OSPRYService::init(loop)) return result;
    set_reports_.publish("TULO", "Set Report");
    get_reports_.publish("TULO", "Get Report");
    input_reports_.publish("TULO", "Input Report");
    analytics_.attach(this);
    const auto pass_on = [](void* self, const void* item) {
        static_cast<TULOService*>(self)->relay(*static_cast<const RelayedMessage*>(item));
    };
    if (_kor_callback_register(&relay_, pass_on, this, waiting_messages) != KOR_ST_OK)
        return OSPRY_ERR_GENERAL;
    loop->addEventSource(&relay_);
    return OSPRY_OK;
}

OSPRYResult TULOService::setUp(RunLoop* loop) {
    return device_.start(
        loop,
        [](void* self, OSPRYBytes report) {
            static_cast<TULOService*>(self)->inputReceived(report);
        },
        [](void* self, const char* line) { static_cast<TULOService*>(self)->sendLogLine(line); },
        this);
}

void TULOService::start(RunLoop*) {
    constexpr std::uint8_t greeting[5] = {wireless::hub_started};
    touch_ = OSPRY_service_named("ttw");
    device_.setReport(wireless::ReportType::feature, OSPRY_bytes_of(greeting));
}

// --- the host's requests ----------------------------------------------------------------------

OSPRYResult TULOService::getProperty(std::uint32_t id, OSPRYRequest& request) {
    if (id != zeph::property::vendor_id && id != zeph::property::product_id)
        return OSPRYService::getProperty(id, request);
    std::uint16_t value = 0;
    if (request.reply.size() < sizeof value) return OSPRY_ERR_BAD_ARGUMENT;
    const OSPRYResult result =
        id == zeph::property::vendor_id ? device_.getVendorID(value) : device_.getProductID(value);
    return result == OSPRY_OK ? request.answer(value) : result;
}

OSPRYResult TULOService::setProperty(std::uint32_t id, OSPRYRequest& request) {
    if (id == wireless::inject_input) {
        if (request.data.empty() || request.data.size() > OSPRY_report::longest_copied_payload)
            return OSPRY_ERR_BAD_ARGUMENT;
        inputReceived(request.data);
        return OSPRY_OK;
    }
    if (id != wireless::transaction_logging) return OSPRYService::setProperty(id, request);
    if (!request.hasWord(0)) return OSPRY_ERR_BAD_ARGUMENT;
    device_.enableTransportLogging(request.word() != 0);
    return OSPRY_OK;
}

OSPRYResult TULOService::getReportDescriptor(OSPRYRequest& request) {
    if (std::span<std::byte> own = request.reply; device_.getReportDescriptor(own) == OSPRY_OK) {
        request.replyLength = own.size();
        return OSPRY_OK;
    }
    return request.answer(default_charger_descriptor) == OSPRY_OK ? OSPRY_OK : OSPRY_ERR_GENERAL;
}

OSPRYResult TULOService::serviceRequest6(OSPRYRequest& request) {
    get_reports_.add();
    if (request.data.size() != 1) return OSPRY_ERR_BAD_ARGUMENT;
    if (request.reply.empty()) return OSPRY_ERR_OVERRUN;
    std::span<std::byte> report = request.reply;
    const OSPRYResult result =
        device_.getReport(wireless::ReportType::feature, request.read<std::uint8_t>(), report);
    request.replyLength = report.size();
    return result;
}

OSPRYResult TULOService::serviceRequest7(OSPRYRequest& request) {
    set_reports_.add();
    return device_.setReport(wireless::ReportType::feature, request.data);
}

void TULOService::sendLogLine(const char* line) {
    if (!endpoint) return;
    const std::byte zero{};
    const OSPRYBytes text = std::as_bytes(std::span(line, std::strlen(line) + 1));
    const OSPRYReportHeader header =
        OSPRY_report_header_init(wireless::log_line, sizeof zero + text.size());
    const OSPRYBytes pieces[] = {OSPRY_bytes_of(header), OSPRY_bytes_of(zero), text};
    OSPRY_endpoint_report(endpoint, record, pieces);
}

// --- the charger's reports --------------------------------------------------------------------

void TULOService::inputReceived(OSPRYBytes report) {
    constexpr std::uint32_t flags =
        zeph::wake::charger << OSPRY_report::reason_shift | OSPRY_report::wake;
    input_reports_.add();
    const auto event = OSPRYRequest{report}.read<wireless::AnalyticsReport>();
    if (event.id == wireless::touch_message) {
        OSPRY_service_send_message(touch_, report.data() + 1, report.size() - 1, record);
        return;
    }
    if (event.id == event.number && report.size() == sizeof event && !event.is_for_host)
        countEvent(event);
    OSPRY_service_publish_event(record, flags, OSPRY_get_current_timestamp(), report.data(),
                                report.size());
}

void TULOService::countEvent(const wireless::AnalyticsReport& report) {
    constexpr std::uint32_t commands[] = {OSPRYCobdExtension::set_flag,
                                          OSPRYCobdExtension::set_value,
                                          OSPRYCobdExtension::add_to_sum};
    constexpr std::uint32_t events = 6, other_event = 255, first_key = 66;
    const std::uint32_t index = report.event == other_event ? events : report.event - 1;
    if (report.kind >= std::size(commands) || (index >= events && report.event != other_event))
        return;
    const std::uint32_t words[] = {first_key + index, report.amount};
    OSPRY_service_control(record, commands[report.kind], words, sizeof words);
}

// --- the touch controller's messages ----------------------------------------------------------

OSPRYResult TULOService::handleMessage(std::uint32_t, OSPRYBytes data, const void* sender,
                                       const OSPRYReplyHandler*) {
    if (!touch_ || sender != touch_) return OSPRY_ERR_UNSUPPORTED;
    const auto message = RelayedMessage::of(data);
    if (!message) return OSPRY_ERR_OVERRUN;
    return _kor_event_queue_post(&relay_, &*message) == KOR_ST_OK ? OSPRY_OK : OSPRY_ERR_GENERAL;
}

void TULOService::relay(const RelayedMessage& message) {
    std::byte report[1 + sizeof message.data] = {std::byte{wireless::touch_message}};
    std::ranges::copy(message.data, report + 1);
    device_.setReport(wireless::ReportType::feature, {report, 1 + message.size});
}
