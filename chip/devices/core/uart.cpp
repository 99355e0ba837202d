/*
 * Moves characters between the registers, the queues and either a console or a timed line. Without
 * a clock, written characters go straight to the output string and typed ones wait in the input
 * queue. With a clock, one alarm serves three deadlines: the end of the character going out, the
 * next arrival and the moment the line counts as quiet. Events set flags through raise(), and
 * report() derives the interrupt lines from them, so a change of flags_ has to be followed by
 * report().
 */
#include "chip/devices/core/uart.h"

#include "arch/wrapper/uart_registers.h"
#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <utility>

namespace chip {

namespace {

using namespace uart_registers;

} // namespace

void Uart::type(std::string_view text) {
    input_.insert(input_.end(), text.begin(), text.end());
    raise(receive_flag, receive_interrupt);
}

// A flag is kept only if its interrupt is enabled at this moment; enabling it later does not bring
// back an event that has passed. Once set, it stays until it is written back to the status
// register.
void Uart::raise(std::uint32_t flag, std::uint32_t enable) {
    if (setting(control) & enable) flags_ |= flag;
    report();
}

void Uart::report() {
    const auto set = [](Line* line, std::uint32_t flags) {
        if (line != nullptr) line->set(flags != 0);
    };
    set(lines_.receive, flags_ & (timeout_flag | receive_flag));
    set(lines_.transmit, flags_ & transmit_flag);
    set(lines_.error, flags_ & error_flag);
    set(lines_.any, flags_);
}

std::uint32_t Uart::received() const {
    const std::uint32_t room = settings_[fifo_control / 4] & use_fifos ? fifo_size : 1;
    return std::min(room, static_cast<std::uint32_t>(input_.size()));
}

// With a clock the character only joins the FIFO, or is dropped if that is full, and the transmit
// flag comes from shift_out_next(). Loop-back takes no time even then.
void Uart::transmit(char character) {
    if (clock_ && !(setting(control) & loop_back)) {
        if (transmit_fifo_.size() < fifo_size) transmit_fifo_.push_back(character);
        return start_transmitting();
    }
    if (setting(control) & loop_back)
        type({&character, 1});
    else
        output_ += character;
    raise(transmit_flag, transmit_interrupt);
}

char Uart::receive() {
    if (input_.empty()) return 0;
    const char next = input_.front();
    input_.pop_front();
    // Whoever types goes on as soon as there is room.
    if (input_.size() >= fifo_size) raise(receive_flag, receive_interrupt);
    return next;
}

// A full FIFO shows its full bit and a count of zero. A transmit count of 16 shifted by 4 would be
// 0x100, the bit that tells of a full receive FIFO.
std::uint32_t Uart::fifo_levels() const {
    const auto waiting = static_cast<std::uint32_t>(transmit_fifo_.size());
    return (received() == fifo_size ? receive_fifo_full : received()) |
           (waiting == fifo_size ? transmit_fifo_full : waiting << 4);
}

std::uint32_t Uart::transmitter_state() const {
    if (!transmit_fifo_.empty()) return 0;
    return holding_register_empty | (out_at_ == Clock::never ? transmitter_empty : 0);
}

// --- the pace ---------------------------------------------------------------------------------

void Uart::connect(Clock& clock, std::function<void(std::uint8_t)> far_end) {
    clock_ = &clock;
    far_end_ = std::move(far_end);
}

// Divisor fields of 12 and 3 with two stop bits give 11 * 4 * 4 = 176 ticks. The smallest result
// is 10, so the loops in ring() move forward with each character.
std::uint64_t Uart::character_time() const {
    const std::uint32_t divisor = settings_[baud_divisor / 4];
    const std::uint64_t bits = settings_[line_control / 4] & two_stop_bits ? 11 : 10;
    return bits * (16 - (divisor >> 16 & 15)) * ((divisor & 0xffff) + 1);
}

void Uart::schedule() { clock_->set_alarm(*this, std::min({out_at_, in_at_, quiet_at_})); }

void Uart::ring() {
    // An alarm may be late by several characters.
    const std::uint64_t now = clock_->now();
    while (out_at_ <= now) {
        // shift_out_next() overwrites shifted_, hence the copy. The far end is called last, so if
        // it writes or sends from there, it meets a port that is already up to date.
        const std::uint8_t character = shifted_;
        shift_out_next(out_at_);
        far_end_(character);
    }
    while (in_at_ <= now)
        character_arrived();
    // Checked after the arrivals, since each of them puts this moment off; a late alarm would
    // otherwise end a burst too early.
    if (quiet_at_ <= now) line_went_quiet();
    schedule();
}

void Uart::start_transmitting() {
    if (!clock_ || out_at_ != Clock::never) return;
    shift_out_next(clock_->now());
    schedule();
}

void Uart::shift_out_next(std::uint64_t time) {
    const std::uint32_t mode = setting(control) & transmit_mode;
    std::optional<std::uint8_t> next;
    // The FIFO goes before the DMA channel, which is asked only if the whole mode field is set.
    if (mode != 0 && !transmit_fifo_.empty()) {
        next = transmit_fifo_.front();
        transmit_fifo_.pop_front();
        const std::size_t trigger = 4 * (setting(fifo_control) >> 6 & 3);
        if (transmit_fifo_.size() <= trigger) raise(transmit_flag, transmit_interrupt);
    } else if (mode == transmit_mode && dma_) {
        next = dma_->take();
    }
    shifted_ = next.value_or(0);
    out_at_ = next ? time + character_time() : Clock::never;
}

void Uart::send(std::uint8_t character, Error error) {
    // in_at_ differs from Clock::never exactly while this queue holds something, so
    // character_arrived() can take the front without a check.
    on_their_way_.push_back({character, error});
    if (in_at_ != Clock::never) return;
    in_at_ = clock_->now() + character_time();
    schedule();
}

void Uart::character_arrived() {
    constexpr std::uint64_t quiet_characters = 3;
    const auto [value, error] = on_their_way_.front();
    on_their_way_.pop_front();
    // Needs in_at_ before the next line moves it. At 160 ticks a character, an arrival at 480 puts
    // the quiet moment at 960.
    quiet_at_ = in_at_ + quiet_characters * character_time();
    in_at_ = on_their_way_.empty() ? Clock::never : in_at_ + character_time();

    const std::uint32_t mode = setting(control) & receive_mode;
    if (mode == 0) return;
    note(error);
    // The channel gets a character only while the input queue is empty, or it would overtake those
    // that wait. If it has no room, the queue takes the character.
    if (mode == receive_mode && dma_ && input_.empty() && dma_->push(value)) return;
    if (input_.size() >= fifo_size) return note(overrun);
    input_.push_back(static_cast<char>(value));
    // The trigger is 4, 8, 12 or 16 characters. Fewer than that wait for line_went_quiet() to
    // raise the timeout flag.
    const std::size_t trigger = 4 * (1 + (setting(fifo_control) >> 4 & 3));
    if (!(setting(fifo_control) & use_fifos) || input_.size() >= trigger)
        raise(receive_flag, receive_interrupt);
}

void Uart::line_went_quiet() {
    quiet_at_ = Clock::never;
    if (dma_) dma_->end_burst();
    if (!input_.empty()) raise(timeout_flag, timeout_interrupt);
}

void Uart::note(Error error) {
    if (error == none) return;
    setting(error_status) |= error;
    raise(error_flag, error_interrupt);
}

// --- the registers ----------------------------------------------------------------------------

std::uint64_t Uart::read(std::uint64_t offset, unsigned bytes) {
    if (bytes != 4 || offset >= size) refuse("serial port", offset, "there is no such register");
    switch (offset) {
    case status:
        return flags_ | transmitter_state() | (received() != 0 ? data_ready : 0);
    case fifo_status:
        return fifo_levels();
    case error_status:
        return std::exchange(setting(offset), 0);
    case receive_data:
        return static_cast<std::uint8_t>(receive());
    default:
        return setting(offset);
    }
}

void Uart::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    if (bytes != 4 || offset >= size) refuse("serial port", offset, "there is no such register");
    const auto bits = static_cast<std::uint32_t>(value);
    switch (offset) {
    case status:
        flags_ &= ~bits;
        return report();
    case transmit_data:
        return transmit(static_cast<char>(bits));
    case error_status:
    case fifo_status:
    case modem_status:
    case receive_data:
    case version:
        refuse("serial port", offset, "this register can't be written");
    default:
        break;
    }
    // Worked out before the old setting is overwritten, since only a change from 0 to 1 counts.
    const bool counts_anew = offset == control && (bits & ~setting(control) & timeout_counts);
    setting(offset) = bits;
    // Characters that wait for long are worth an interrupt of their own.
    if (counts_anew && received() != 0) raise(timeout_flag, timeout_interrupt);
    // Characters may have been queued while the transmitter was off, and this sets them going.
    if (offset == control) start_transmitting();
}

} // namespace chip
