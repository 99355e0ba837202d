#include "chip/devices/hub/shim.h"

#include "chip/devices/core/refuse.h"

namespace chip::hub {

namespace shim = shim_registers;

// --- the controller ---------------------------------------------------------------------------

Shim::Shim(Coprocessor& coprocessor, Wrapper& wrapper, const zeph::board::ShimBlock& block)
    : coprocessor_(coprocessor), wrapper_(wrapper), block_(block) {
    coprocessor.attach(block.address, shim::controller_size, *this);
}

Shim::Channel& Shim::add(const zeph::board::ShimChannel& place) {
    coprocessor_.attach(place.address, shim::channel_size, channels_.emplace_back(*this, place));
    return channels_.back();
}

Shim::Interrupts& Shim::interrupts_at(std::uint64_t offset, std::uint64_t& within) {
    for (const shim::Group group : shim::groups)
        for (const std::size_t direction : {0, 1}) {
            within = offset - shim::interrupts(block_.index, group, shim::Direction(direction));
            if (within == shim::disable || within == shim::enable || within == shim::status)
                return interrupts_[static_cast<std::size_t>(group)][direction];
        }
    refuse("shim", offset, "there is no such register");
}

std::uint64_t Shim::read(std::uint64_t offset, unsigned) {
    std::uint64_t within;
    const Interrupts& group = interrupts_at(offset, within);
    return within == shim::status ? group.raised & group.enabled : group.enabled;
}

void Shim::write(std::uint64_t offset, unsigned, std::uint64_t value) {
    std::uint64_t within;
    Interrupts& group = interrupts_at(offset, within);
    if (within == shim::enable) group.enabled |= value;
    if (within == shim::disable) group.enabled &= ~value;
    // A threshold is a level; the events of the other groups stay until they are disabled.
    if (within == shim::disable && &group >= &interrupts_[1][0]) group.raised &= ~value;
    report();
}

void Shim::raise(shim::Group which, const zeph::board::ShimChannel& place, bool level) {
    std::uint32_t& raised = interrupts_[static_cast<std::size_t>(which)][place.transmits].raised;
    if ((raised >> place.number & 1) == level) return;
    raised ^= 1u << place.number;
    report();
}

void Shim::report() {
    for (std::uint32_t line = block_.first_interrupt; const auto& [received, sent] : interrupts_)
        wrapper_.interrupt(line++).set((received.raised & received.enabled) ||
                                       (sent.raised & sent.enabled));
}

// --- a channel --------------------------------------------------------------------------------

bool Shim::Channel::push(std::span<const std::uint8_t> bytes) {
    if (fifo_.size() + bytes.size() > size_) return false;
    for (const std::uint8_t byte : bytes)
        fifo_.push_back(byte);
    report();
    return true;
}

std::optional<std::uint8_t> Shim::Channel::take() {
    if (fifo_.empty()) return std::nullopt;
    const std::uint8_t byte = fifo_.front();
    fifo_.pop_front();
    if (fifo_.size() <= threshold_) report();
    return byte;
}

void Shim::Channel::report() {
    if (fifo_.empty()) burst_has_ended_ = false;
    const bool is_reached =
        place_.transmits ? fifo_.size() <= threshold_
                         : !fifo_.empty() && (burst_has_ended_ || fifo_.size() >= threshold_);
    shim_.raise(shim::Group::threshold, place_, is_reached);
}

std::uint64_t Shim::Channel::register_at(std::uint64_t offset) const {
    return offset - shim::block(static_cast<shim::Direction>(place_.transmits));
}

std::uint64_t Shim::Channel::read(std::uint64_t offset, unsigned bytes) {
    if (register_at(offset) == shim::level) return catch_up(), fifo_.size();
    if (register_at(offset) != shim::data) refuse("shim channel", offset, "this can't be read");
    if (fifo_.size() < bytes) return shim_.raise(shim::Group::unavailable, place_, true), 0;
    std::uint64_t value = 0;
    for (unsigned i = 0; i < bytes; ++i, fifo_.pop_front())
        value |= std::uint64_t{fifo_.front()} << 8 * i;
    report();
    return value;
}

void Shim::Channel::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    switch (register_at(offset)) {
    case shim::command:
        if (value & shim::flush) fifo_.clear();
        break;
    case shim::fifo:
        size_ = 4 * (value >> shim::fifo_size_shift);
        if (4 * (value & 0xffff) + size_ > shim_.block_.pool_size)
            refuse("shim channel", offset, "the FIFO doesn't lie in the pool");
        fifo_.clear();
        break;
    case shim::threshold:
        threshold_ = place_.entry_size * (value & shim::largest_mantissa)
                     << 2 * (value >> shim::exponent_shift & shim::largest_exponent);
        break;
    case shim::data:
        if (!push({reinterpret_cast<const std::uint8_t*>(&value), bytes}))
            shim_.raise(shim::Group::unavailable, place_, true);
        written();
        break;
    default:
        refuse("shim channel", offset, "this can't be written");
    }
    report();
}

} // namespace chip::hub
