#include "alwayson/touch/TouchLink.h"

#include <utility>

namespace {

// Microseconds: for a response; for the next byte of a frame.
constexpr std::uint64_t touch_response_time = 500'000, touch_longest_pause = 5000;
constexpr std::size_t longest_unsolicited_data = 64;

} // namespace

OSPRYResult TouchLink::start(RunLoop* loop, Client& client) {
    client_ = &client;
    if (const OSPRYResult result = port_.init()) return result;
    const auto sent = [](void* link, OSPRYResult result) {
        if (result != OSPRY_OK) static_cast<TouchLink*>(link)->timedOut();
    };
    transaction_.start(loop, sent, this);
    response_timer_.init<&TouchLink::timedOut>(this);
    resynchronisation_timer_.init<&TouchLink::dropFragment>(this);
    received_.init<&TouchLink::receive>(this);
    line_state_.init<&TouchLink::lineFailed>(this);
    for (RunLoopEventSource* const source : std::initializer_list<RunLoopEventSource*>{
             &line_state_, &received_, &response_timer_, &resynchronisation_timer_})
        loop->addEventSource(source);

    const auto signal = [](void* source) { static_cast<RunLoopEventSource*>(source)->signal(); };
    port_.registerEvent(port_.data_received, signal, &received_);
    port_.registerEvent(port_.line_error, signal, &line_state_);
    port_.registerEvent(port_.line_break, signal, &line_state_);
    port_.setLineCallback(true);
    constexpr std::uint32_t pull_up = 1;
    for (const std::size_t pin : {0, 1})
        if (const OSPRYResult result =
                OSPRYDeviceInterface::control(port_, pin, OSPRYPinDevice::PinMode::uart, pull_up))
            return result;
    setEnabled(true);
    return OSPRY_OK;
}

void TouchLink::setEnabled(bool on) {
    if (std::exchange(enabled_, on) == on) return;
    if (on) {
        port_.receiveOn();
        return port_.transmitOn();
    }
    port_.receiveOff();
    port_.transmitOff();
    parser_.reset();
    if (request_) complete(zeph::touch::no_response);
}

// --- requests ---------------------------------------------------------------------------------

OSPRYResult TouchLink::send(zeph::touch::Operation operation, Kind kind, std::uint8_t value,
                            OSPRYBytes data, std::span<std::byte> response) {
    constexpr unsigned retries = 2;
    if (!isReady()) return enabled_ ? OSPRY_ERR_BUSY : OSPRY_ERR_OFFLINE;
    const auto sequence =
        static_cast<std::uint8_t>((sequence_ + 1) & zeph::touch::frame::sequence_bits);
    if (operation == zeph::touch::Operation::get_report) data = OSPRY_bytes_of(value);
    const OSPRYBytes frame =
        TouchFrame{kind, true, sequence, static_cast<std::uint8_t>(operation), 0, data}.write(
            frame_);
    if (frame.empty()) return OSPRY_ERR_OVERRUN;
    sequence_ = sequence;
    request_ = {kind, value, frame, response, retries};
    transmit();
    return OSPRY_OK;
}

void TouchLink::transmit() {
    transaction_.submit(request_->frame); // refused only while the same frame is still on its way
    response_timer_.arm(touch_response_time, 0);
}

void TouchLink::timedOut() {
    request_->retries-- != 0 ? transmit() : complete(zeph::touch::no_response);
}

void TouchLink::complete(std::uint8_t status, OSPRYBytes response) {
    response_timer_.cancel();
    transaction_.abort();
    ++counts.completed;
    const Request done = *std::exchange(request_, std::nullopt);
    client_->requestCompleted(done.kind, status, done.value, response);
}

// --- what arrives -----------------------------------------------------------------------------

void TouchLink::receive() {
    std::byte bytes[64];
    while (const std::size_t count = port_.read({bytes, std::min(sizeof bytes, parser_.room())})) {
        parser_.take({bytes, count});
        parse();
    }
}

void TouchLink::parse() {
    while (const auto frame = parser_.next())
        handle(*frame);
    resynchronisation_timer_.cancel();
    if (parser_.isWaiting()) resynchronisation_timer_.arm(touch_longest_pause, 0);
}

void TouchLink::handle(const TouchFrame& frame) {
    if (!frame.solicited) {
        if (frame.data.size() > longest_unsolicited_data)
            ++counts.overruns;
        else
            client_->frameReceived(frame.kind, frame.data);
        return;
    }
    if (!request_ || frame.sequence != sequence_) {
        ++counts.foreign_responses;
        return;
    }
    const std::span<std::byte> buffer = request_->response;
    if (frame.status != 0 || buffer.empty()) return complete(frame.status);
    if (frame.data.size() > buffer.size()) {
        ++counts.oversized_responses;
        return complete(zeph::touch::no_response);
    }
    complete(0, buffer.first(OSPRY_iovec_copy(buffer, {&frame.data, 1})));
}

void TouchLink::dropFragment() {
    if (received_.pending) return; // the loop was late, not the controller
    while (parser_.isWaiting()) {
        parser_.giveUp();
        parse();
    }
}

void TouchLink::lineFailed() {
    parser_.reset();
    if (parser_.counts.resets % 3 != 0 || !enabled_) return;
    ++counts.resynchronisations;
    port_.receiveOff();
    port_.receiveOn();
}
