#include "chip/host/pellum/ring_end.h"

#include <atomic>

namespace chip {

namespace {

using Slot = pellumIOPMessageEntry;

// The first word says who may touch the rest.
std::uint32_t load(Slot& slot) {
    return std::atomic_ref(slot.address).load(std::memory_order_acquire);
}
void store(Slot& slot, const RingMessage& message, std::uint32_t flags) {
    slot.size = message.size;
    slot.argument = message.argument;
    std::atomic_ref(slot.address).store(message.address | flags, std::memory_order_release);
}

} // namespace

RingEnd::RingEnd(std::span<Slot> slots, Role role) : slots_(slots), role_(role) {
    if (role == Role::asks)
        for (Slot& slot : slots_)
            store(slot, {}, owner());
}

bool RingEnd::send(const RingMessage& message) {
    const std::size_t limit = role_ == Role::asks ? received_ + slots_.size() : received_;
    if (sent_ == limit) return false;
    store(slot(sent_++), message, owner() ^ Slot::owner);
    return true;
}

std::optional<RingMessage> RingEnd::receive() {
    const std::size_t limit = role_ == Role::asks ? sent_ : sent_ + slots_.size();
    if (received_ == limit) return std::nullopt;
    Slot& next = slot(received_);
    const std::uint32_t first = load(next);
    if ((first & Slot::owner) != owner()) return std::nullopt;
    ++received_;
    return RingMessage{first & ~Slot::flags, next.size, next.argument};
}

} // namespace chip
