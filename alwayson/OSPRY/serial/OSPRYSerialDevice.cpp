#include "alwayson/OSPRY/serial/OSPRYSerialDevice.h"

#include "alwayson/OSPRY/serial/serial_trace.h"

OSPRYResult OSPRYSerialDevice::init() {
    request(KOR_DEV_START, 0);
    const auto controller = reinterpret_cast<std::uintptr_t>(&KOR_dev_shim);
    for (dev_shim_channel* const channel : {&transmit_, &receive_})
        if (KOR_ST_IS_ERROR(channel->operate(KOR_DEV_INIT, controller))) return OSPRY_ERR_GENERAL;
    return OSPRY_OK;
}

template <OSPRYPinDevice::Event event>
void OSPRYSerialDevice::listenTo(dev_shim_channel& channel) {
    const kor_interrupt_handler relay = [](void* device) {
        static_cast<OSPRYSerialDevice*>(device)->tell(event);
    };
    channel.operate(KOR_SHIM_ENABLE, reinterpret_cast<std::uintptr_t>(relay), this);
}

void OSPRYSerialDevice::transmitOn() {
    listenTo<transmit_ready>(transmit_);
    request(KOR_UART_ENABLE_TRANSMITTER, 1);
    request(KOR_UART_TRANSMIT_DMA, 1);
}

void OSPRYSerialDevice::transmitOff() {
    constexpr std::uint32_t longest_drain = 100; // microseconds
    serial_trace::event(trace_index, serial_trace::switches, serial_trace::draining);
    request(KOR_UART_DRAIN, longest_drain);
    request(KOR_UART_TRANSMIT_DMA, 0);
    request(KOR_UART_ENABLE_TRANSMITTER, 0);
    transmit_.operate(KOR_SHIM_DISABLE);
}

void OSPRYSerialDevice::receiveOn() {
    const kor_uart_callback on_break{[](void* device, std::uint32_t) {
                                         static_cast<OSPRYSerialDevice*>(device)->tell(line_break);
                                     },
                                     this};
    if (listeners[line_break].handler) request(KOR_UART_ON_BREAK, on_break.as_argument());
    listenTo<data_received>(receive_);
    request(KOR_UART_ENABLE_RECEIVER, 1);
    request(KOR_UART_RECEIVE_DMA, 1);
}

void OSPRYSerialDevice::receiveOff() {
    for (const auto operation :
         {KOR_UART_ON_BREAK, KOR_UART_ON_RECEIVE, KOR_UART_ON_RECEIVE_TIMEOUT, KOR_UART_RECEIVE_DMA,
          KOR_UART_ENABLE_RECEIVER})
        request(operation, 0);
    receive_.operate(KOR_SHIM_DISABLE);
}

/// The channel copies what it takes, so both ways of writing are the same here.
std::size_t OSPRYSerialDevice::write(OSPRYBytes data, bool) {
    std::size_t written = 0;
    transmit_.transfer(KOR_XFER_MEM_TO_DEV, {const_cast<std::byte*>(data.data()), data.size()},
                       &written);
    return written;
}

std::size_t OSPRYSerialDevice::read(std::span<std::byte> buffer) {
    std::size_t count = 0;
    receive_.transfer(KOR_XFER_DEV_TO_MEM, buffer, &count);
    // What the channel had no room for waits in the UART's own FIFO.
    return count != 0 ? count : transfer(kor_uart::read, buffer.data(), buffer.size());
}
