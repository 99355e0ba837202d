/*
 * Copies blocks of memory in the order of their commands. command queues a transfer with the
 * addresses that the registers hold at that moment, and step carries out the oldest one and
 * schedules its successor. A failure drops the whole queue and makes further copies be ignored
 * until a cancel or a reset.
 */
#include "chip/devices/encoder/pio_dma.h"

#include <cstring>

namespace chip::video {

void PioDma::command(std::uint32_t word) {
    using namespace reg::piodma;
    if (operation.of(word) == cancel) return reset();
    if (operation.of(word) != copy || has_failed_) return;
    if (queue_.size() == slots) return fail(overrun);
    queue_.push_back({fabric_[destination], fabric_[source], length.of(word), last.of(word) != 0});
    is_instant_ ? step() : begin_next();
}

std::uint32_t PioDma::status() const {
    return reg::piodma::freeSlots(slots - queue_.size()) | reg::piodma::busy(!queue_.empty());
}

void PioDma::reset() {
    queue_.clear();
    has_failed_ = false;
    sleep();
}

void PioDma::begin_next() {
    constexpr std::uint32_t setup_ticks = 24, bytes_per_tick = 64;
    // A transfer of 6400 bytes takes 24 + 100 = 124 ticks.
    if (!queue_.empty()) step_after(setup_ticks + queue_.front().length / bytes_per_tick);
}

void PioDma::step() {
    const Transfer transfer = queue_.front();
    queue_.pop_front();
    // A count of 2 lets two transfers pass and fails the third, which finds 0.
    if (until_failure_ && (*until_failure_)-- == 0) {
        until_failure_.reset();
        return fail(reg::piodma::busError);
    }
    if (transfer.length > 0) {
        Fault fault;
        const auto from = fabric_.memory(transfer.source, transfer.length, fault, 0);
        const auto to = fabric_.memory(transfer.destination, transfer.length, fault, 0);
        if (fault) return fail(reg::piodma::badAddress);
        // Source and destination may overlap.
        std::memmove(to.data(), from.data(), transfer.length);
    }
    ++transfers_;
    if (transfer.is_last) fabric_[reg::piodma::interruptStatus] |= reg::piodma::done;
    begin_next();
}

void PioDma::fail(std::uint32_t error) {
    // reset also clears has_failed_, so the flag has to be set after it.
    reset();
    has_failed_ = true;
    fabric_[reg::piodma::interruptStatus] |= error;
}

} // namespace chip::video
