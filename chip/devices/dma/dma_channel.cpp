/*
 * Models a FIFO between firmware and a peripheral without an event for each byte: elapsed clock
 * ticks become moved bytes when somebody looks. Calls that depend on time run update() first,
 * which settles the past under the old settings, then make their change and report() it. One
 * vector holds the bytes on both sides, and held_ and first_ mark which of them are in the FIFO,
 * so a move only changes a count.
 */
#include "chip/devices/dma/dma_channel.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <cstring>

namespace chip {

namespace {

constexpr const char* name = "DMA shim";

} // namespace

DmaChannel::DmaChannel(DmaDirection direction, Clock& clock, Line& service)
    : direction_(direction), clock_(clock), service_(service) {}

DmaChannel::~DmaChannel() { clock_.set_alarm(*this, Clock::never); }

void DmaChannel::reset() {
    target_ = fifo_ = threshold_ = 0;
    runs_ = asks_ = false;
    empty_fifo();
    report();
}

// --- the peripheral's side ---

void DmaChannel::set_pace(std::uint32_t ticks_per_byte) {
    update();
    pace_ = ticks_per_byte;
    report();
}

void DmaChannel::hurry(std::size_t bytes) {
    update();
    move(std::min(bytes, movable()));
    report();
}

std::vector<std::byte> DmaChannel::take() {
    update();
    const auto end = bytes_.end() - static_cast<std::ptrdiff_t>(held_);
    const std::vector<std::byte> taken(bytes_.begin(), end);
    bytes_.erase(bytes_.begin(), end);
    return taken;
}

void DmaChannel::give(std::span<const std::byte> bytes) {
    // Brings moved_at_ up to now if the peripheral was idle. Otherwise the idle ticks would count
    // for the new bytes and they would arrive at once.
    update();
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    report();
}

// --- the FIFO in time ---

std::size_t DmaChannel::movable() const { return gives() ? std::min(waiting(), room()) : held_; }

void DmaChannel::move(std::size_t count) { held_ = gives() ? held_ + count : held_ - count; }

void DmaChannel::move() {
    const auto now = clock_.now();
    const auto most = pace_ == halted ? 0 : movable();
    const auto count = most == 0 ? 0 : std::min<std::uint64_t>((now - moved_at_) / pace_, most);
    move(count);
    // Time without anything left to move is lost, but a started byte keeps its ticks. At pace 10,
    // 25 ticks and 5 movable bytes give a count of 2, and moved_at_ advances by 20.
    moved_at_ = count == most ? now : moved_at_ + count * pace_;
}

void DmaChannel::empty_fifo() {
    // FIFO bytes from the device come first and are skipped as if read; those to it come last and
    // are cut off. Bytes on the peripheral's side stay.
    if (gives())
        first_ += held_;
    else
        bytes_.resize(bytes_.size() - held_);
    held_ = 0;
}

std::uint32_t DmaChannel::level() const {
    return static_cast<std::uint32_t>(gives() ? held_ : room());
}

std::uint64_t DmaChannel::next_service() const {
    if (!runs_ || !asks_ || level() >= threshold_) return Clock::never;
    const auto missing = threshold_ - level();
    // Time alone can't reach the threshold here; the next access that changes the FIFO reports
    // again.
    if (pace_ == halted || missing > movable()) return Clock::never;
    return moved_at_ + std::uint64_t{missing} * pace_;
}

void DmaChannel::update() {
    move();
    report();
}

void DmaChannel::ring() {
    // Without this, report() could find next >= alarm_ and set no new alarm.
    alarm_ = Clock::never;
    update();
}

void DmaChannel::report() {
    service_.set(runs_ && asks_ && level() >= threshold_);
    const auto next = next_service();
    // An alarm that has become too early stays set: ring() then finds the right time. This needs
    // Clock::never to compare greater than real times.
    if (next >= alarm_) return;
    alarm_ = next;
    clock_.set_alarm(*this, next);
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
        // A stopped FIFO has size 0, so held_ must be 0 as well, or room() would wrap around.
        if (!runs_) empty_fifo();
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
    if (!gives() || held_ < bytes) refuse(name, bytes, "more bytes are read than the FIFO has");
    std::uint64_t value = 0;
    // On a little-endian host the oldest byte becomes the lowest: 1 and 2 read as 0x0201.
    std::memcpy(&value, &bytes_[first_], bytes);
    first_ += bytes;
    held_ -= bytes;
    if (first_ == bytes_.size()) {
        bytes_.clear();
        first_ = 0;
    }
    report();
    return value;
}

void DmaChannel::write_data(unsigned bytes, std::uint64_t value) {
    update();
    if (gives() || room() < bytes)
        refuse(name, bytes, "more bytes are written than the FIFO has room for");
    const auto end = bytes_.size();
    bytes_.resize(end + bytes);
    std::memcpy(&bytes_[end], &value, bytes);
    held_ += bytes;
    report();
}

} // namespace chip
