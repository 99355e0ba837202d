// The way of a packet through the link, in both directions.

#include "alwayson/OSPRY/baseband/BasebandLink.h"
#include "alwayson/kernel/log.h"

#include <utility>

namespace {
namespace link_event {
constexpr std::uint16_t good_frame = 3, bad_frame = 4, control_frame = 5, control = 6,
                        frame_started = 8, frame_queued = 14, started = 30, step = 31,
                        finished = 32;
} // namespace link_event
} // namespace

void BasebandLink::setPackets(BasebandPacket& received, BasebandPacket& control) {
    received_ = &received;
    control_ = &control;
}

// --- sending ----------------------------------------------------------------------------------

void BasebandLink::enqueue(BasebandPacket& packet) {
    traceFrame(link_event::frame_queued, packet);
    queue_.append(packet);
    queue_source_.signal();
}

/// A wake goes before the packets that wait, a sleep after them.
void BasebandLink::sendControl(zeph::modem::Control value, Action sent) {
    control_sent_ = sent;
    const auto completed = [](void* self, OSPRYResult status, BasebandPacket&) {
        // One that the closing of the line has aborted must not bring the link back up.
        auto& link = *static_cast<BasebandLink*>(self);
        if (status == OSPRY_OK) link.control_sent_(link);
    };
    control_->buildControl(value, completed, this);
    trace(link_event::control, value);
    traceFrame(link_event::control_frame + value, *control_);
    value == zeph::modem::wake ? queue_.prepend(*control_) : queue_.append(*control_);
    startNextPacket();
}

void BasebandLink::startNextPacket() {
    if (current_ || !(current_ = queue_.pop())) return;
    unsent_ = current_->frame();
    last_was_urgent_ = current_->isUrgent();
    trace(link_event::started);
    traceFrame(link_event::frame_started, *current_);
    packet_timer_.interval = 0;
    packet_timer_.trigger();
}

void BasebandLink::transmitStep(OSPRYResult status) {
    trace(link_event::step, status);
    if (status != OSPRY_OK) return finishPacket(status);
    if (const std::uint64_t now = OSPRY_get_current_timestamp(); now < gap_end_)
        return packet_timer_.arm(gap_end_ - now, 0);
    if (unsent_.empty()) return finishPacket(OSPRY_OK);
    if (const OSPRYResult refusal = transport_.transmit(std::exchange(unsent_, {})))
        finishPacket(refusal);
}

void BasebandLink::finishPacket(OSPRYResult status) {
    trace(link_event::finished, status);
    packet_timer_.cancel();
    gap_end_ = OSPRY_get_current_timestamp() + (*this)[packet_gap];
    std::exchange(current_, nullptr)->complete(status);
    dispatch(packet_finished);
}

// --- receiving --------------------------------------------------------------------------------

void BasebandLink::receive(OSPRYBytes bytes) {
    using Parsed = BasebandPacket::Parsed;
    if (!received_) return;
    // The rest of a frame that the closing cut off never comes, and to wait for it would swallow
    // the next handshakes.
    if (std::exchange(was_closed_, false)) received_->reset();
    while (!bytes.empty()) {
        const std::size_t taken = received_->fill(bytes);
        if (taken == 0) received_->markBad();
        bytes = bytes.subspan(taken);
        for (Parsed found; (found = received_->parse()) != Parsed::incomplete; received_->consume())
            deliver(found == Parsed::frame);
    }
}

void BasebandLink::deliver(bool isGood) {
    trace(isGood ? link_event::good_frame : link_event::bad_frame);
    received_->complete(isGood ? OSPRY_OK : OSPRY_ERR_GENERAL);
    const zeph::modem::Control value = isGood ? received_->classify() : zeph::modem::none;
    if (value == zeph::modem::sleep) dispatch(modem_leaves);
    if (value == zeph::modem::wake) dispatch(modem_wakes);
}
