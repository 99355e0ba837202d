#include "alwayson/touch/ZephTouchService.h"

#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/OSPRY/services/OSPRYWakeHint.h"
#include "alwayson/services.h"

#include <utility>

namespace {

namespace touch = zeph::touch;

ZephTouchService touch_service;

constexpr std::uint32_t gesture_flags =
    zeph::wake::touch << OSPRY_report::reason_shift | OSPRY_report::wake;

// clang-format off
#define TOUCH_AXIS(usage) \
    0x09, usage, 0x15, 0, 0x27, 0x00, 0x80, 0, 0, 0x35, 0, 0x45, 0, 0x75, 16, 0x95, 1, 0x81, 0x02
#define TOUCH_SWITCH(usage) 0x09, usage, 0x15, 0, 0x25, 1, 0x75, 8, 0x95, 1, 0x81, 0x06
#define TOUCH_GESTURE(report, usage) \
    0x05, 0x0d, 0x09, usage, 0xa1, 0x00, 0x85, report, TOUCH_SWITCH(usage), \
    0x05, 0x01, TOUCH_AXIS(0x30), TOUCH_AXIS(0x31), 0xc0
constexpr std::uint8_t touch_descriptor[] = {
    0x05, 0x0d, 0x09, 0x01, 0xa1, 0x01,
    TOUCH_GESTURE(touch::tap_report, 0x35),
    TOUCH_GESTURE(touch::third_gesture_report, 0x02),
    0x06, 0x60, 0xff, 0x09, 3, 0xa1, 0x00, 0x85, touch::attention_report, TOUCH_SWITCH(3), 0xc0,
    0x05, 0x20, 0x09, 1, 0xa1, 0x00, 0x85, touch::mode_report,
    0x09, 1, 0x15, 0, 0x26, 0xff, 0x00, 0x75, 8, 0x95, 1, 0x82, 0x02, 0x01, 0xc0,
    0xc0};
// clang-format on
#undef TOUCH_GESTURE
#undef TOUCH_SWITCH
#undef TOUCH_AXIS
static_assert(sizeof touch_descriptor == 174);

/// The zones cover the screen in bands, so the first whose upper bounds hold is the one.
struct TapZone {
    std::uint32_t number, y_below, x_from, x_below;
};
constexpr std::uint32_t unbounded = 0x10000;
// clang-format off
constexpr TapZone tap_zones[] = {
    {0, 4369, 0, 9362}, {1, 4369, 9362, 23406}, {2, 4369, 23406, unbounded},
    {3, 28399, 0, 4681}, {4, 28399, 4681, 9362}, {5, 28399, 9362, 23406},
    {6, 28399, 23406, 28087}, {7, 28399, 28087, unbounded},
    {8, unbounded, 0, 9362}, {9, 30583, 9362, 23406}, {10, unbounded, 9362, 23406},
    {11, unbounded, 23406, unbounded},
};
// clang-format on

} // namespace

constinit OSPRYService* const OSPRY_services::touch = &touch_service;

ZephTouchService::ZephTouchService()
    : port_(OSPRYBoard::get().pin(OSPRYBoard::touch_transmit_pin),
            OSPRYBoard::get().pin(OSPRYBoard::touch_receive_pin), zeph::board::touch_power_key, 0,
            &uart_, received_bytes_) {
    analytics_.attach(this);
}

OSPRYResult ZephTouchService::init(RunLoop* loop) {
    if (const OSPRYResult result = OSPRYService::init(loop)) return result;
    sent_messages_.publish("ZephTouchService", "Sent Message");
    received_messages_.publish("ZephTouchService", "Received Message");

    port_.power(true);
    KOR_dev_configure_mmio(&uart_, zeph::board::touch_uart, zeph::board::window_size);
    uart_.interrupt = zeph::board::touch_interrupt;
    if (KOR_dev_uart_dispatch(&uart_, KOR_DEV_START, 0, nullptr) != KOR_ST_OK)
        return OSPRY_ERR_GENERAL;
    port_.setLines(zeph::board::touch_baud_rate, 1);
    if (link_.start(loop, *this) != OSPRY_OK) return OSPRY_ERR_GENERAL;

    relay_.init<&ZephTouchService::relay>(this);
    loop->addEventSource(&relay_);
    for (TouchSource* const source : sources_)
        source->start();
    return OSPRY_OK;
}

void ZephTouchService::start(RunLoop*) {
    for (TouchSource* const source : sources_)
        source->findPeer(record);
}

OSPRYResult ZephTouchService::getReportDescriptor(OSPRYRequest& request) {
    return request.answer(touch_descriptor) == OSPRY_OK ? OSPRY_OK : OSPRY_ERR_OVERRUN;
}

// --- towards the controller -------------------------------------------------------------------

template <typename Offer>
OSPRYResult ZephTouchService::offer(Offer to) {
    for (TouchSource* const source : sources_)
        if (const OSPRYResult result = to(*source); result != OSPRY_ERR_UNSUPPORTED) {
            relay_.signal();
            return result;
        }
    return OSPRY_ERR_UNSUPPORTED;
}

OSPRYResult ZephTouchService::setProperty(std::uint32_t id, OSPRYRequest& request) {
    const bool is_byte = request.data.size() == 1, is_on = request.word() != 0;
    switch (id) {
    case touch::second_gesture_enable:
        if (!is_byte) return OSPRY_ERR_BAD_ARGUMENT;
        reports_second_gesture_ = is_on;
        return OSPRY_OK;
    case touch::selected_value:
        if (request.data.size() != sizeof(touch::SelectedValue)) return OSPRY_ERR_BAD_ARGUMENT;
        return offer([&](TouchSource& source) {
            return source.property(request.read<touch::SelectedValue>());
        });
    case touch::attention:
        publishAttention();
        return OSPRY_OK;
    case touch::link_enable:
        if (!is_byte) return OSPRY_ERR_BAD_ARGUMENT;
        link_.setEnabled(is_on);
        relay_.signal();
        return OSPRY_OK;
    default:
        return OSPRYService::setProperty(id, request);
    }
}

OSPRYResult ZephTouchService::handleMessage(std::uint32_t, OSPRYBytes data, const void* sender,
                                            const OSPRYReplyHandler*) {
    return offer([&](TouchSource& source) { return source.peerMessage(data, sender); });
}

void ZephTouchService::relay() {
    if (!link_.isReady()) return;
    if (const auto mode = std::exchange(unconfirmed_mode_, std::nullopt))
        link_.send(touch::Operation::set_report, Kind::mode, 0, OSPRY_bytes_of(*mode));
    else
        std::ranges::find_if(sources_,
                             [this](TouchSource* source) { return source->relayStep(link_); });
    if (!link_.isReady()) sent_messages_.add();
}

void ZephTouchService::requestCompleted(Kind kind, std::uint8_t status, std::uint8_t, OSPRYBytes) {
    relay_.signal();
    if (status == 0) return;
    ++counts.failed_requests;
    OSPRY_log(OSPRY_level::error, "ZephTouchService", __LINE__,
              "touch request of kind %u ended with status %u", static_cast<unsigned>(kind), status);
    for (TouchSource* const source : sources_)
        source->requestFailed(kind);
}

// --- from the controller ----------------------------------------------------------------------

void ZephTouchService::frameReceived(Kind kind, OSPRYBytes data) {
    const auto first = OSPRYRequest{data}.read<std::uint8_t>();
    received_messages_.add();
    switch (kind) {
    case Kind::gesture:
    case Kind::third_gesture:
        return gestureReceived(kind, data);
    case Kind::message:
        ++counts.messages;
        offer([&](TouchSource& source) { return source.controllerMessage(data); });
        return;
    case Kind::wake:
        ++counts.wakes;
        for (TouchSource* const source : sources_)
            source->wake();
        relay_.signal();
        return;
    case Kind::attention:
        ++counts.attentions;
        return publishAttention();
    case Kind::value:
        ++counts.values;
        if (!data.empty())
            offer([&](TouchSource& source) { return source.controllerValue(first); });
        return;
    case Kind::mode:
        if (!data.empty()) modeReceived(first);
        return;
    default:
        return;
    }
}

void ZephTouchService::gestureReceived(Kind kind, OSPRYBytes data) {
    constexpr std::uint16_t height = 0x8000;
    if (data.size() < 5) return;
    const OSPRYRequest frame{data};
    const auto number = [&](std::size_t at) {
        return __builtin_bswap16(frame.read<std::uint16_t>(at));
    };
    touch::GestureReport report{0, 1, number(1), static_cast<std::uint16_t>(height - number(3))};
    if (kind == Kind::third_gesture) {
        report.id = touch::third_gesture_report;
        ++counts.third_gestures;
    } else if (frame.read<touch::Gesture>() == touch::tap) {
        report.id = touch::tap_report;
        ++counts.taps;
        countTap(report);
    } else if (frame.read<touch::Gesture>() == touch::second_gesture && reports_second_gesture_) {
        report.id = touch::second_gesture_report;
        ++counts.second_gestures;
    } else {
        return;
    }
    OSPRY_wakehint_send();
    publishReport(gesture_flags, OSPRY_bytes_of(report));
    report.state = 0;
    publishReport(gesture_flags, OSPRY_bytes_of(report));
}

void ZephTouchService::countTap(const touch::GestureReport& tap) {
    constexpr std::uint32_t tap_zone_key = 56;
    const auto zone = std::ranges::find_if(tap_zones, [&](const TapZone& each) {
        return tap.y < each.y_below && tap.x >= each.x_from && tap.x < each.x_below;
    });
    const std::uint32_t words[] = {tap_zone_key, zone->number << 16};
    OSPRY_service_control(record, OSPRYCobdExtension::count_in_bucket, words, sizeof words);
}

void ZephTouchService::modeReceived(std::uint8_t mode) {
    constexpr std::uint8_t modes = 3;
    if (mode >= modes) return;
    ++counts.modes;
    publishReport(0, OSPRY_bytes_of(std::array{touch::mode_report, mode}));
    unconfirmed_mode_ = mode;
    relay_.signal();
}

void ZephTouchService::publishAttention() {
    publishReport(gesture_flags,
                  OSPRY_bytes_of(std::array<std::uint8_t, 2>{touch::attention_report, 1}));
}

void ZephTouchService::publishReport(std::uint32_t flags, OSPRYBytes report) {
    OSPRY_service_publish_event(record, flags, OSPRY_get_current_timestamp(), report.data(),
                                report.size());
}
