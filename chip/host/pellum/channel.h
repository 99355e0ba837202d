#pragma once
// The host's end of a channel: a ring, and the doorbell that its group shares. It can be used, and
// its receiver set, before the firmware has told where the ring is.

#include "chip/devices/core/doorbells.h"
#include "chip/host/pellum/ring_end.h"

#include <functional>

namespace chip {

class Channel {
  public:
    using Receiver = std::function<void(const RingMessage&)>;

    explicit Channel(Doorbells& doorbells) : doorbells_(doorbells) {}

    /// False when no slot is free, or when nothing waits for an answer.
    bool send(const RingMessage& message);
    /// Who gets what arrives. While there is nobody, messages stay in the ring.
    void receive(Receiver receiver);
    /// Hands over what has arrived.
    void poll();

    void open(const RingEnd& ring, std::uint32_t group);
    /// The firmware has gone, and with it whatever was on its way.
    void close() { ring_.reset(); }
    /// How often it was opened. Nobody answers what was sent in an earlier life.
    unsigned life() const { return life_; }
    std::uint32_t group() const { return group_; }

  private:
    Doorbells& doorbells_;
    std::optional<RingEnd> ring_;
    std::uint32_t group_ = 0;
    unsigned life_ = 0;
    Receiver receiver_;
};

} // namespace chip
