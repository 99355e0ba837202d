#pragma once
// The host's end of a ring of messages in memory that it shares with a firmware. One side sends
// first; the other answers each message in its slot, in the order of their arrival.

#include "pellum/link/wire.h"

#include <optional>
#include <span>

namespace chip {

struct RingMessage {
    std::uint32_t address = 0; ///< of a buffer, as the firmware sees it; a multiple of 4
    std::uint32_t size = 0;
    std::uint32_t argument = 0;
    bool operator==(const RingMessage&) const = default;
};

class RingEnd {
  public:
    enum class Role : std::uint8_t {
        asks,    ///< the host sends first
        answers, ///< the firmware does. Where it wants no answers, an empty one frees the slot.
    };
    RingEnd(std::span<pellumIOPMessageEntry> slots, Role role);

    /// False when every slot is on its way, or when nothing waits for an answer.
    bool send(const RingMessage& message);
    std::optional<RingMessage> receive();

  private:
    std::uint32_t owner() const { return role_ == Role::asks ? 1 : 0; } ///< bit of the host's slots
    pellumIOPMessageEntry& slot(std::size_t count) { return slots_[count % slots_.size()]; }

    std::span<pellumIOPMessageEntry> slots_;
    Role role_;
    std::size_t sent_ = 0;
    std::size_t received_ = 0;
};

} // namespace chip
