#pragma once
// A serial port whose bytes go through two channels of the DMA shim.

#include "alwayson/OSPRY/serial/OSPRYPinDevice.h"

class OSPRYSerialDevice final : public OSPRYPinDevice {
  public:
    OSPRYSerialDevice(const zeph::board::SerialPort& port, kor_device* uart)
        : OSPRYPinDevice(port.transmit_pin, port.receive_pin, port.power_key, port.interrupt, uart),
          transmit_(port.transmit_channel), receive_(port.receive_channel) {}

    /// Starts the UART, which has to have power, and both channels.
    OSPRYResult init() override;
    void transmitOn() override;
    void transmitOff() override;
    void receiveOn() override;
    void receiveOff() override;
    std::size_t write(OSPRYBytes data, bool byBytes) override;
    std::size_t read(std::span<std::byte> buffer) override;

  private:
    template <Event event>
    void listenTo(dev_shim_channel& channel);

    dev_shim_channel transmit_, receive_;
};
