#include "chip/host/pellum/channel.h"

#include <utility>

namespace chip {

void Channel::open(const RingEnd& ring, std::uint32_t group) {
    ring_ = ring;
    group_ = group;
    ++life_;
    poll();
}

bool Channel::send(const RingMessage& message) {
    if (!ring_ || !ring_->send(message)) return false;
    doorbells_.ring(group_);
    return true;
}

void Channel::receive(Receiver receiver) {
    receiver_ = std::move(receiver);
    poll();
}

void Channel::poll() {
    while (ring_ && receiver_) {
        const auto message = ring_->receive();
        if (!message) return;
        receiver_(*message);
    }
}

} // namespace chip
