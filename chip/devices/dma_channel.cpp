/*
 * Models a channel's FIFO with two queues, content_ for the bytes in the FIFO and far_end_ for
 * those on the peripheral's side, and moves bytes between them according to the ticks that have
 * passed. Calls that depend on time run update() first, so that the past is settled under the old
 * pace and registers, and report() after their change. report() sets the service line and keeps
 * the clock's alarm at the moment when the threshold will be reached, where ring() starts the same
 * round again.
 */
#include "chip/devices/dma_channel.h"

#include "chip/devices/refuse.h"

#include <algorithm>

namespace chip {

namespace {

constexpr const char* name = "DMA shim";

// Takes the oldest bytes and keeps their order. The caller must not ask for more than there are,
// which move() ensures by its limit.
void append(std::deque<std::byte>& to, std::deque<std::byte>& from, std::size_t count) {
    const auto end = from.begin() + static_cast<std::ptrdiff_t>(count);
    to.insert(to.end(), from.begin(), end);
    from.erase(from.begin(), end);
}

} // namespace

DmaChannel::DmaChannel(DmaDirection direction, Clock& clock, Line& service)
    : direction_(direction), clock_(clock), service_(service) {}

// Withdraws the alarm, or the clock could ring a channel that is gone.
DmaChannel::~DmaChannel() { clock_.set_alarm(*this, Clock::never); }

void DmaChannel::reset() {
    target_ = fifo_ = threshold_ = 0;
    runs_ = asks_ = false;
    // far_end_ stays: what the peripheral has sent or received outlives the reset.
    content_.clear();
    report();
}

// --- the peripheral's side ---

void DmaChannel::set_pace(std::uint32_t ticks_per_byte) {
    update();
    pace_ = ticks_per_byte;
    report();
}

std::vector<std::byte> DmaChannel::take() {
    update();
    const std::vector<std::byte> bytes(far_end_.begin(), far_end_.end());
    // These bytes have left the FIFO, so the level is unchanged and needs no new report.
    far_end_.clear();
    return bytes;
}

void DmaChannel::give(std::span<const std::byte> bytes) {
    update();
    far_end_.insert(far_end_.end(), bytes.begin(), bytes.end());
    report();
}

// --- the FIFO in time ---

std::size_t DmaChannel::movable() const {
    // A limit of 0 also keeps move() from dividing by a pace of 0.
    if (pace_ == halted) return 0;
    return gives() ? std::min(far_end_.size(), room()) : content_.size();
}

void DmaChannel::move() {
    const auto now = clock_.now();
    const auto most = movable();
    const auto count = most == 0 ? 0 : std::min<std::uint64_t>((now - moved_at_) / pace_, most);
    append(gives() ? content_ : far_end_, gives() ? far_end_ : content_, count);
    // If everything movable has moved, the peripheral was idle and its spare time is lost.
    // Otherwise the started byte keeps its ticks: 37 ticks at pace 10 move 3 bytes and leave 7 for
    // the next.
    moved_at_ = count == most ? now : moved_at_ + count * pace_;
}

std::uint32_t DmaChannel::level() const {
    return static_cast<std::uint32_t>(gives() ? content_.size() : room());
}

std::uint64_t DmaChannel::next_service() const {
    if (!runs_ || !asks_ || level() >= threshold_) return Clock::never;
    const auto missing = threshold_ - level();
    // If too few bytes can move, waiting won't help, and a later change has to report again.
    return missing > movable() ? Clock::never : moved_at_ + std::uint64_t{missing} * pace_;
}

void DmaChannel::update() {
    move();
    report();
}

void DmaChannel::ring() {
    // The alarm is spent. If alarm_ kept its time, report() could take an equal one for already
    // set.
    alarm_ = Clock::never;
    update();
}

void DmaChannel::report() {
    service_.set(runs_ && asks_ && level() >= threshold_);
    const auto next = next_service();
    // alarm_ mirrors what the clock was told last, so the clock is called only for a change, which
    // includes taking an alarm back.
    if (next != alarm_) clock_.set_alarm(*this, next);
    alarm_ = next;
}

// --- the firmware's side ---

std::uint32_t DmaChannel::read(std::uint32_t offset) {
    namespace reg = dmaio::shim_register;
    switch (offset) {
    case reg::target_low:
        return static_cast<std::uint32_t>(target_);
    case reg::target_high:
        return static_cast<std::uint32_t>(target_ >> 32);
    case reg::fifo:
        return fifo_;
    case reg::threshold:
        return threshold_;
    case reg::run:
        return runs_;
    case reg::interrupt_enable:
        return asks_;
    case reg::status:
        update();
        return level();
    default:
        refuse(name, offset, "there is no such register");
    }
}

void DmaChannel::write(std::uint32_t offset, std::uint32_t value) {
    namespace reg = dmaio::shim_register;
    update();
    switch (offset) {
    case reg::target_low:
        target_ = (target_ >> 32 << 32) | value;
        break;
    case reg::target_high:
        target_ = std::uint64_t{value} << 32 | static_cast<std::uint32_t>(target_);
        break;
    case reg::fifo:
        if (runs_) refuse(name, offset, "its FIFO moves while it runs");
        fifo_ = value;
        break;
    case reg::threshold:
        threshold_ = value;
        break;
    case reg::run:
        runs_ = value & 1;
        // What was in the FIFO is lost with the stop, while bytes at the far end stay there.
        if (!runs_) content_.clear();
        break;
    case reg::interrupt_enable:
        asks_ = value & 1;
        break;
    default:
        refuse(name, offset, "there is no such register to write");
    }
    report();
}

std::uint64_t DmaChannel::read_data(unsigned bytes) {
    update();
    if (!gives() || content_.size() < bytes)
        refuse(name, bytes, "more bytes are read than the FIFO has");
    std::uint64_t value = 0;
    // The oldest byte becomes the lowest, whatever the host's byte order: 1, 2, 3, 4 read as
    // 0x04030201.
    for (unsigned i = 0; i < bytes; ++i)
        value |= std::to_integer<std::uint64_t>(content_[i]) << 8 * i;
    content_.erase(content_.begin(), content_.begin() + bytes);
    report();
    return value;
}

void DmaChannel::write_data(unsigned bytes, std::uint64_t value) {
    update();
    if (gives() || room() < bytes)
        refuse(name, bytes, "more bytes are written than the FIFO has room for");
    // The lowest byte goes first, the reverse of read_data(): 0x0302 in two bytes queues 2, then
    // 3.
    for (unsigned i = 0; i < bytes; ++i)
        content_.push_back(static_cast<std::byte>(value >> 8 * i));
    report();
}

} // namespace chip
