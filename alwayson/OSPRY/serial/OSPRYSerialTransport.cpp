#include "alwayson/OSPRY/serial/OSPRYSerialTransport.h"

#include "alwayson/kernel/log.h"
#include "arch/processor.h"
#include "kernel/power/power.h"

#include <utility>

void OSPRYSerialTransport::start(RunLoop* loop) {
    transmit_source_.init<&OSPRYSerialTransport::writeSome>(this);
    receive_source_.init<&OSPRYSerialTransport::readAll>(this);
    loop->addEventSource(&transmit_source_);
    loop->addEventSource(&receive_source_);
    device_.registerEvent(device_.transmit_ready, relay, &transmit_source_);
    device_.registerEvent(device_.data_received, relay, &receive_source_);
    device_.setFifoId(traceIndex);
    device_.power(true);
    OSPRY_require("OSPRYSerialTransport", __LINE__, device_.init());
    device_.power(false);
}

// --- settings ---------------------------------------------------------------------------------

OSPRYResult OSPRYSerialTransport::setProperty(std::uint32_t id, std::uint32_t value) {
    if (id == line_rate) {
        reconfigure(value);
        return OSPRY_OK;
    }
    if (id != no_power_vote) return OSPRY_ERR_BAD_ARGUMENT;
    votes_ = value == 0;
    return OSPRY_OK;
}

OSPRYResult OSPRYSerialTransport::getProperty(std::uint32_t id, std::uint32_t* value) const {
    if (id != line_rate && id != no_power_vote) return OSPRY_ERR_BAD_ARGUMENT;
    *value = id == line_rate ? baud_ : !votes_;
    return OSPRY_OK;
}

void OSPRYSerialTransport::reconfigure(std::uint32_t baud) {
    baud_ = baud;
    if (power_count_ == 0) return;
    for (const Direction* const direction : {&transmitting_, &receiving_})
        if (direction->opens != 0) (device_.*direction->off)();
    device_.setLines(baud_, stop_bits);
    for (const Direction* const direction : {&transmitting_, &receiving_})
        if (direction->opens != 0) (device_.*direction->on)();
}

// --- opening and closing ----------------------------------------------------------------------

void OSPRYSerialTransport::referencePower(const Direction& direction, bool take) {
    serial_trace::event(traceIndex, serial_trace::switches, serial_trace::power_switched,
                        direction.number, take);
    if (take && power_count_++ == 0) {
        device_.power(true);
        device_.setLineCallback(true);
        device_.setLines(baud_, stop_bits);
    } else if (!take && --power_count_ == 0) {
        device_.setLineCallback(false);
        device_.power(false);
    }
}

void OSPRYSerialTransport::open(Direction& direction) {
    serial_trace::event(traceIndex, serial_trace::switches, direction.trace_event, true);
    referencePower(direction, true);
    if (direction.opens++ != 0) return;
    (device_.*direction.on)();
    direction.has_voted = votes_;
    if (votes_) _kor_power_vote(true);
}

void OSPRYSerialTransport::close(Direction& direction) {
    if (direction.opens == 0) return;
    serial_trace::event(traceIndex, serial_trace::switches, direction.trace_event, false);
    if (--direction.opens == 0) {
        (device_.*direction.off)();
        if (std::exchange(direction.has_voted, false)) _kor_power_vote(false);
    }
    referencePower(direction, false);
    traceStatistics(direction);
}

void OSPRYSerialTransport::traceStatistics(const Direction& direction) const {
    const OSPRYPinDevice::Statistics counts = device_.statistics();
    const auto& moved = direction.number == Direction::transmit ? counts.written : counts.taken;
    serial_trace::event(traceIndex, serial_trace::statistics, serial_trace::counts,
                        direction.number, moved.recent, counts.overflows.recent,
                        counts.line_errors.recent);
}

void OSPRYSerialTransport::closeTransmit() {
    if (busy_) completeTransmit(OSPRY_ERR_ABORTED);
    close(transmitting_);
}

// --- moving bytes -----------------------------------------------------------------------------

OSPRYResult OSPRYSerialTransport::transmit(OSPRYBytes data, bool nonBlocking) {
    {
        // The handler must not find the flag set before the data are there.
        const arch::IrqMask masked;
        if (std::exchange(busy_, true)) return OSPRY_ERR_BUSY;
        unsent_ = data;
        non_blocking_ = nonBlocking;
    }
    transmit_source_.signal();
    return OSPRY_OK;
}

/// Runs again whenever the device has sent what it took.
void OSPRYSerialTransport::writeSome() {
    if (!busy_ || transmitting_.opens == 0) return;
    if (unsent_.empty()) return completeTransmit(OSPRY_OK);
    const std::size_t written = device_.write(unsent_, non_blocking_);
    if (!non_blocking_)
        serial_trace::data(traceIndex, serial_trace::bytes, serial_trace::bytes_written,
                           unsent_.first(written));
    unsent_ = unsent_.subspan(written);
}

void OSPRYSerialTransport::completeTransmit(OSPRYResult status) {
    busy_ = false;
    client_.transmitDone(status);
}

void OSPRYSerialTransport::readAll() {
    while (receiving_.opens != 0) {
        std::byte buffer[256];
        const OSPRYBytes bytes(buffer, device_.read(buffer));
        if (bytes.empty()) return;
        serial_trace::data(traceIndex, serial_trace::bytes, serial_trace::bytes_read, bytes);
        client_.receive(bytes);
    }
}
