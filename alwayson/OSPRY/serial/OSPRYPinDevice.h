#pragma once
// A serial port as its links see it: a UART with its power and two pins. A derived class moves the
// bytes.

#include "alwayson/OSPRY/core/GpioRunLoopEventSource.h"
#include "alwayson/OSPRY/core/request.h"
#include "kernel/console/uart.h"

#include <bit>

class OSPRYPinDevice {
  public:
    /// Their handlers run in interrupt context.
    enum Event : std::size_t { line_error, line_break, data_received, transmit_ready, pin_changed };
    using Handler = void (*)(void* context);
    enum class PinMode { input, uart, on_rising_edge, on_falling_edge, off };

    struct Statistics {
        struct Count {
            std::uint32_t total, recent; ///< the latter since its direction was switched on
            void add(std::size_t number = 1) {
                total += static_cast<std::uint32_t>(number);
                recent += static_cast<std::uint32_t>(number);
            }
        };
        std::uint32_t receive_starts, transmit_starts;
        Count taken, drains, received, written, overflows, unused, line_errors, breaks,
            pin_interrupts;
    };
    static_assert(sizeof(Statistics) == 80);

    OSPRYPinDevice(OSPRYPin secondPin, OSPRYPin firstPin, std::uint32_t powerKey,
                   std::uint32_t interrupt, kor_device* uart)
        : owner(uart), pins_{firstPin, secondPin}, power_key_(powerKey), interrupt_(interrupt) {}
    virtual ~OSPRYPinDevice() = default;

    virtual OSPRYResult init() = 0;
    void registerEvent(Event event, Handler handler, void* context) {
        listeners[event] = {handler, context};
    }
    /// The class of its trace records.
    void setFifoId(std::uint32_t id) { trace_index = id; }
    /// The kind of the latest line error.
    std::uint8_t state() const { return line_state; }
    virtual Statistics statistics() const { return {}; }

    /// An edge interrupts once, and only the first pin's. `pull` is a kor_gpio pull.
    OSPRYResult setPinMode(std::size_t index, PinMode mode, std::uint32_t pull);
    void setLines(std::uint32_t baud, std::uint32_t stopBits);
    void power(bool on);
    virtual void setLineCallback(bool) {}

    virtual void transmitOn() = 0;
    virtual void transmitOff() = 0;
    virtual void receiveOn() = 0;
    virtual void receiveOff() = 0;
    // Neither waits. They answer how many bytes they have moved.
    virtual std::size_t write(OSPRYBytes data, bool byBytes) = 0;
    virtual std::size_t read(std::span<std::byte> buffer) = 0;

  protected:
    struct Listener {
        Handler handler = nullptr;
        void* context = nullptr;
    };

    void tell(Event event) const {
        if (listeners[event].handler) listeners[event].handler(listeners[event].context);
    }
    void request(std::uint32_t operation, std::uint64_t argument) const;
    /// Through the UART's own FIFOs. Answers how many bytes have moved.
    std::size_t transfer(std::uint32_t flags, const std::byte* bytes, std::size_t count);

    kor_device* const owner;
    Listener listeners[pin_changed + 1];
    std::uint32_t trace_index = 0;
    std::uint8_t line_state = 0;
    Statistics counts{};

  private:
    static void pinInterrupt(void* device);

    const OSPRYPin pins_[2];
    const std::uint32_t power_key_, interrupt_; ///< the latter 0: none
};

namespace OSPRYDeviceInterface {
/// Sets a pin's mode, with the number of one of the GPIO controller's pulls.
inline OSPRYResult control(OSPRYPinDevice& device, std::size_t index, OSPRYPinDevice::PinMode mode,
                           std::uint32_t pull) {
    return device.setPinMode(index, mode, pull << std::countr_zero(kor_gpio::pull));
}
} // namespace OSPRYDeviceInterface
