#include "alwayson/OSPRY/core/GpioRunLoopEventSource.h"

#include "alwayson/kernel/log.h"

#include <utility>

void GpioRunLoopEventSource::setPin(OSPRYPin pin) {
    pin_ = pin;
    filter = nullptr;
    debounce = 0;
    armed_ = false;
}

void GpioRunLoopEventSource::setConfig(std::uint8_t onlyChanges, std::uint32_t word) {
    only_changes_ = onlyChanges;
    configuration = (word & ~kor_gpio::pull) | kor_gpio::keep_pull;
}

void GpioRunLoopEventSource::enable() {
    RunLoopEventSource::enable();
    if (std::exchange(armed_, true)) return;
    const kor_gpio_listener listener{only_changes_, nullptr, interrupt, this, debounce};
    OSPRY_require("GpioRunLoopEventSource", 68,
                  OSPRY_gpio_controller_for(pin_).configure(OSPRY_gpio_pin_index(pin_),
                                                            configuration, &listener));
}

void GpioRunLoopEventSource::disable() {
    if (std::exchange(armed_, false))
        OSPRY_gpio_controller_for(pin_).mask_interrupt(OSPRY_gpio_pin_index(pin_), true);
}

void GpioRunLoopEventSource::interrupt(void* argument) {
    auto& source = *static_cast<GpioRunLoopEventSource*>(argument);
    source.timestamp = OSPRY_get_current_timestamp();
    if (source.oneShot) source.disable();
    if (!source.filter || source.filter(source.filterContext)) source.signal();
}
