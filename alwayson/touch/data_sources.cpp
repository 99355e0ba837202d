#include "alwayson/touch/data_sources.h"

#include "alwayson/OSPRY/core/forwarding.h"

#include <utility>

// --- the orientation --------------------------------------------------------------------------

void TouchOrientationRelay::findPeer(OSPRYServiceRecord*) { motion_ = OSPRY_service_named("vqa"); }

OSPRYResult TouchOrientationRelay::peerMessage(OSPRYBytes data, const void* sender) {
    struct State {
        std::uint8_t face, vertical, gross;
    };
    constexpr std::uint8_t screen_up = 5, at_rest = 2;
    if (!motion_ || sender != motion_ || data.size() != sizeof(State)) return OSPRY_ERR_UNSUPPORTED;
    const auto state = OSPRYRequest{data}.read<State>();
    value_ = state.face == 0 || state.gross != at_rest ? other
             : state.face == screen_up                 ? face_up
                                                       : face_down;
    return OSPRY_OK;
}

OSPRYResult TouchOrientationRelay::property(const zeph::touch::SelectedValue& wanted) {
    if (wanted.selector != wanted.orientation) return OSPRY_ERR_UNSUPPORTED;
    if (wanted.value <= other) value_ = static_cast<std::uint8_t>(wanted.value);
    return OSPRY_OK;
}

OSPRYResult TouchOrientationRelay::controllerValue(std::uint8_t value) {
    sent_ = value;
    return OSPRY_OK;
}

bool TouchOrientationRelay::relayStep(TouchLink& link) {
    const std::uint8_t value = value_;
    if (value == unknown || std::exchange(sent_, value) == value) return false;
    has_failed_ = false;
    const std::uint8_t word[] = {0, 0, 0, value};
    return link.send(zeph::touch::Operation::set_report, TouchLink::Kind::orientation, 0,
                     OSPRY_bytes_of(word)) == OSPRY_OK;
}

void TouchOrientationRelay::requestFailed(TouchLink::Kind kind) {
    has_failed_ |= kind == TouchLink::Kind::orientation;
}

void TouchOrientationRelay::wake() {
    if (has_failed_) sent_ = unknown;
}

// --- the charger ------------------------------------------------------------------------------

void ZephTouchDataSource::start() {
    OSPRY_require("ZephTouchDataSource", __LINE__,
                  KOR_queue_init(&waiting_, kor_event_queue::capacity, sizeof(RelayedMessage)));
}

void ZephTouchDataSource::findPeer(OSPRYServiceRecord* own) {
    own_ = own;
    charger_ = OSPRY_service_named("wireless_chrg");
}

OSPRYResult ZephTouchDataSource::peerMessage(OSPRYBytes data, const void* sender) {
    if (!charger_ || sender != charger_) return OSPRY_ERR_UNSUPPORTED;
    const auto message = RelayedMessage::of(data);
    if (!message) return OSPRY_ERR_OVERRUN;
    return KOR_queue_try_add(&waiting_, &*message) == KOR_ST_OK ? OSPRY_OK : OSPRY_ERR_GENERAL;
}

OSPRYResult ZephTouchDataSource::controllerMessage(OSPRYBytes data) {
    return charger_ ? OSPRY_service_send_message(charger_, data.data(), data.size(), own_)
                    : OSPRY_ERR_UNSUPPORTED;
}

bool ZephTouchDataSource::relayStep(TouchLink& link) {
    RelayedMessage message;
    return KOR_queue_try_remove(&waiting_, &message) == KOR_ST_OK &&
           link.send(zeph::touch::Operation::set_report, TouchLink::Kind::message, 0,
                     message.bytes()) == OSPRY_OK;
}
