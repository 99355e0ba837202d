#include "alwayson/OSPRY/serial/OSPRYFifoSerialDevice.h"

#include "alwayson/OSPRY/serial/serial_trace.h"
#include "arch/processor.h"

OSPRYResult OSPRYFifoSerialDevice::init() {
    read_ = write_ = 0;
    counts = {};
    return OSPRY_OK;
}

void OSPRYFifoSerialDevice::install(std::uint32_t operation, Callback callback) {
    const kor_uart_callback record{callback, this};
    request(operation, callback ? record.as_argument() : 0);
}

void OSPRYFifoSerialDevice::traceSwitch(std::uint32_t event, bool on) const {
    serial_trace::event(trace_index, serial_trace::switches, event, on);
}

// --- transmitting -----------------------------------------------------------------------------

void OSPRYFifoSerialDevice::transmitOn() {
    traceSwitch(serial_trace::transmit_switched, true);
    ++counts.transmit_starts;
    counts.written.recent = counts.unused.recent = 0;
    if (listeners[transmit_ready].handler)
        install(KOR_UART_ON_TRANSMIT, [](void* device, std::uint32_t) {
            static_cast<OSPRYFifoSerialDevice*>(device)->tell(transmit_ready);
        });
    request(KOR_UART_ENABLE_TRANSMITTER, 1);
    tell(transmit_ready);
}

void OSPRYFifoSerialDevice::transmitOff() {
    constexpr std::uint32_t longest_drain = 1000; // microseconds
    request(KOR_UART_DRAIN, longest_drain);
    traceSwitch(serial_trace::transmit_switched, false);
    request(KOR_UART_ENABLE_TRANSMITTER, 0);
    install(KOR_UART_ON_TRANSMIT, nullptr);
}

std::size_t OSPRYFifoSerialDevice::write(OSPRYBytes data, bool byBytes) {
    std::size_t written = byBytes ? 0 : transfer(kor_uart::write, data.data(), data.size());
    while (byBytes && written < data.size() && transfer(kor_uart::write, &data[written], 1) != 0)
        ++written;
    counts.written.add(written);
    return written;
}

// --- receiving --------------------------------------------------------------------------------

void OSPRYFifoSerialDevice::setLineCallback(bool on) {
    install(KOR_UART_ON_ERROR, on ? lineEvent : nullptr);
}

void OSPRYFifoSerialDevice::receiveOn() {
    traceSwitch(serial_trace::receive_switched, true);
    ++counts.receive_starts;
    for (Statistics::Count* const count :
         {&counts.taken, &counts.drains, &counts.overflows, &counts.line_errors, &counts.breaks,
          &counts.pin_interrupts})
        count->recent = 0;
    if (listeners[line_break].handler) install(KOR_UART_ON_BREAK, receiveEvent);
    if (listeners[data_received].handler) {
        install(KOR_UART_ON_RECEIVE, drainReceive);
        install(KOR_UART_ON_RECEIVE_TIMEOUT, drainReceive);
    }
    request(KOR_UART_ENABLE_RECEIVER, 1);
}

void OSPRYFifoSerialDevice::receiveOff() {
    traceSwitch(serial_trace::receive_switched, false);
    for (const auto operation :
         {KOR_UART_ON_BREAK, KOR_UART_ON_RECEIVE, KOR_UART_ON_RECEIVE_TIMEOUT})
        install(operation, nullptr);
    request(KOR_UART_ENABLE_RECEIVER, 0);
}

std::size_t OSPRYFifoSerialDevice::read(std::span<std::byte> buffer) {
    const arch::IrqMask masked;
    const OSPRYBytes waiting =
        ring_.subspan(read_, (write_ < read_ ? ring_.size() : write_) - read_);
    const std::size_t count = OSPRY_iovec_copy(buffer, {&waiting, 1});
    read_ = (read_ + count) % ring_.size();
    counts.taken.add(count);
    return count;
}

/// True when another pass is worth while.
bool OSPRYFifoSerialDevice::drainOnce() {
    counts.drains.add();
    const std::size_t room =
        read_ > write_ ? read_ - write_ - 1 : ring_.size() - write_ - (read_ == 0);
    if (room == 0) {
        std::byte lost[8] = {};
        counts.overflows.add();
        return transfer(kor_uart::read, lost, sizeof lost) % sizeof lost != 0;
    }
    const std::size_t count = transfer(kor_uart::read, &ring_[write_], room);
    serial_trace::event(trace_index, serial_trace::ring, serial_trace::ring_filled, 0,
                        static_cast<std::uint32_t>(read_), static_cast<std::uint32_t>(write_));
    counts.received.add(count);
    if (count == 0) return false;
    write_ = (write_ + count) % ring_.size();
    tell(data_received);
    return count == room;
}

void OSPRYFifoSerialDevice::drainReceive(void* device, std::uint32_t) {
    constexpr int most_passes = 3;
    for (int pass = 0; pass < most_passes; ++pass)
        if (!static_cast<OSPRYFifoSerialDevice*>(device)->drainOnce()) return;
}

void OSPRYFifoSerialDevice::lineEvent(void* device, std::uint32_t status) {
    auto& self = *static_cast<OSPRYFifoSerialDevice*>(device);
    std::byte damaged{};
    self.counts.line_errors.add();
    self.transfer(kor_uart::read, &damaged, 1);
    self.line_state = static_cast<std::uint8_t>(status);
    self.tell(line_error);
}

void OSPRYFifoSerialDevice::receiveEvent(void* device, std::uint32_t) {
    auto& self = *static_cast<OSPRYFifoSerialDevice*>(device);
    std::byte of_break{};
    self.counts.breaks.add();
    self.transfer(kor_uart::read, &of_break, 1);
    self.tell(line_break);
}
