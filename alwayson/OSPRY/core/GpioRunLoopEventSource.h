#pragma once
// The pins of both controllers by one number, and an event source that a pin's interrupt signals.

#include "alwayson/OSPRY/core/RunLoop.h"
#include "alwayson/kernel/platform.h"

/// Bits 0 to 11 are the pin; bit 15 selects the second controller.
using OSPRYPin = std::uint16_t;
inline constexpr OSPRYPin OSPRY_no_pin = 255;

inline dev_gpio& OSPRY_gpio_controller_for(OSPRYPin pin) { return KOR_dev_gpio[pin >> 15]; }
constexpr std::uint32_t OSPRY_gpio_pin_index(OSPRYPin pin) { return pin & 0xfff; }

struct GpioRunLoopEventSource : RunLoopEventSource {
    /// Runs in interrupt context. False drops the interrupt.
    using Filter = bool (*)(void* context);

    /// Forgets the filter and the debounce time.
    void setPin(OSPRYPin pin);
    void setDefaultConfig() { setConfig(0, kor_gpio::falling_edge); }
    /// The pin keeps its pull, whatever the configuration says.
    void setConfig(std::uint8_t onlyChanges, std::uint32_t word);

    /// Enables the source, and arms the pin's interrupt.
    void enable();
    /// Disarms the interrupt; the source stays enabled. Safe everywhere.
    void disable();

    std::uint64_t timestamp = 0; ///< of the latest interrupt
    Filter filter = nullptr;
    void* filterContext = nullptr;
    std::uint32_t debounce = 0; ///< microseconds
    bool oneShot = false;       ///< an interrupt disarms it

    std::uint32_t configuration = 0;

  private:
    static void interrupt(void* source);

    OSPRYPin pin_ = OSPRY_no_pin;
    std::uint8_t only_changes_ = 0;
    bool armed_ = false;
};
