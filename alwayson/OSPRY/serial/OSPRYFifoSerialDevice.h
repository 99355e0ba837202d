#pragma once
// A serial port without DMA: interrupts move what it receives from the UART's FIFO into a ring.

#include "alwayson/OSPRY/serial/OSPRYPinDevice.h"

class OSPRYFifoSerialDevice final : public OSPRYPinDevice {
  public:
    /// One byte of the ring always stays free.
    OSPRYFifoSerialDevice(OSPRYPin secondPin, OSPRYPin firstPin, std::uint32_t powerKey,
                          std::uint32_t interrupt, kor_device* uart, std::span<std::byte> ring)
        : OSPRYPinDevice(secondPin, firstPin, powerKey, interrupt, uart), ring_(ring) {}

    OSPRYResult init() override;
    Statistics statistics() const override { return counts; }
    void setLineCallback(bool on) override;
    void transmitOn() override;
    void transmitOff() override;
    void receiveOn() override;
    void receiveOff() override;
    std::size_t write(OSPRYBytes data, bool byBytes) override;
    /// Only as far as the ring's end: the next call brings the rest.
    std::size_t read(std::span<std::byte> buffer) override;

  private:
    using Callback = decltype(kor_uart_callback::function);

    void install(std::uint32_t operation, Callback callback);
    void traceSwitch(std::uint32_t event, bool on) const;
    bool drainOnce();
    static void drainReceive(void* device, std::uint32_t);
    static void lineEvent(void* device, std::uint32_t status);
    static void receiveEvent(void* device, std::uint32_t);

    const std::span<std::byte> ring_;
    std::size_t read_ = 0, write_ = 0;
};
