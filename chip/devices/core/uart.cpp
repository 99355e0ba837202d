#include "chip/devices/core/uart.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>

namespace chip {

namespace {

constexpr std::uint64_t control = 0x04;
constexpr std::uint64_t fifo_control = 0x08;
constexpr std::uint64_t status = 0x10;
constexpr std::uint64_t error_status = 0x14;
constexpr std::uint64_t fifo_status = 0x18;
constexpr std::uint64_t modem_status = 0x1c;
constexpr std::uint64_t transmit_data = 0x20;
constexpr std::uint64_t receive_data = 0x24;
constexpr std::uint64_t version = 0x3c;

// Of the control register.
constexpr std::uint32_t loop_back = 1 << 5;
constexpr std::uint32_t timeout_counts = 1 << 7;
constexpr std::uint32_t timeout_interrupt = 1 << 11;
constexpr std::uint32_t receive_interrupt = 1 << 12;
constexpr std::uint32_t transmit_interrupt = 1 << 13;

constexpr std::uint32_t use_fifos = 1 << 0;
constexpr std::uint32_t has_character = 1 << 0;
constexpr std::uint32_t all_is_out = 1 << 1 | 1 << 2;

// Flags stay until firmware writes them back.
constexpr std::uint32_t timeout_flag = 1 << 3;
constexpr std::uint32_t receive_flag = 1 << 4;
constexpr std::uint32_t transmit_flag = 1 << 5;
constexpr std::uint32_t error_flag = 1 << 6;

constexpr std::uint32_t capacity = 16;
constexpr std::uint32_t fifo_is_full = 1 << 8;

} // namespace

void Uart::type(std::string_view text) {
    input_.insert(input_.end(), text.begin(), text.end());
    raise(receive_flag, receive_interrupt);
}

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
}

std::uint32_t Uart::received() const {
    const std::uint32_t room = settings_[fifo_control / 4] & use_fifos ? capacity : 1;
    return std::min(room, static_cast<std::uint32_t>(input_.size()));
}

void Uart::transmit(char character) {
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
    if (input_.size() >= capacity) raise(receive_flag, receive_interrupt);
    return next;
}

std::uint64_t Uart::read(std::uint64_t offset, unsigned bytes) {
    if (bytes != 4 || offset >= size) refuse("serial port", offset, "there is no such register");
    switch (offset) {
    case status:
        return flags_ | all_is_out | (received() != 0 ? has_character : 0);
    case fifo_status:
        return received() == capacity ? fifo_is_full : received();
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
    const bool counts_anew = offset == control && (bits & ~setting(control) & timeout_counts);
    setting(offset) = bits;
    // Characters that wait for long are worth an interrupt of their own.
    if (counts_anew && received() != 0) raise(timeout_flag, timeout_interrupt);
}

} // namespace chip
