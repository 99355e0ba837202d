#include "alwayson/OSPRY/serial/OSPRYPinDevice.h"

void OSPRYPinDevice::request(std::uint32_t operation, std::uint64_t argument) const {
    KOR_DEV_CALL("OSPRYPinDevice", kor_dispatch, owner, operation, argument, nullptr);
}

std::size_t OSPRYPinDevice::transfer(std::uint32_t flags, const std::byte* bytes,
                                     std::size_t count) {
    const kor_status status = KOR_DEV_CALL("OSPRYPinDevice", kor_uart::transfer, owner, flags,
                                           const_cast<std::byte*>(bytes), &count);
    return KOR_ST_IS_ERROR(status) ? 0 : count;
}

OSPRYResult OSPRYPinDevice::setPinMode(std::size_t index, PinMode mode, std::uint32_t pull) {
    constexpr std::uint32_t words[] = {kor_gpio::input, kor_gpio::function_1, kor_gpio::rising_edge,
                                       kor_gpio::falling_edge, kor_gpio::off};
    const bool interrupts = mode == PinMode::on_rising_edge || mode == PinMode::on_falling_edge;
    if (index >= (interrupts ? 1 : std::size(pins_))) KOR_abort("unsupported");
    const kor_gpio_listener listener{.callback = pinInterrupt, .argument = this};
    const kor_status status =
        KOR_dev_gpio[0].configure(pins_[index], words[static_cast<std::size_t>(mode)] | pull,
                                  interrupts ? &listener : nullptr);
    return KOR_ST_IS_ERROR(status) ? OSPRY_ERR_GENERAL : OSPRY_OK;
}

void OSPRYPinDevice::pinInterrupt(void* device) {
    OSPRYPinDevice& self = *static_cast<OSPRYPinDevice*>(device);
    KOR_dev_gpio[0].mask_interrupt(self.pins_[0], true);
    self.counts.pin_interrupts.add();
    self.tell(pin_changed);
}

void OSPRYPinDevice::setLines(std::uint32_t baud, std::uint32_t stopBits) {
    request(KOR_UART_SET_BAUD_RATE, baud);
    request(KOR_UART_STOP_BITS, stopBits);
}

void OSPRYPinDevice::power(bool on) {
    if (!on && interrupt_ != 0) KOR_interrupt_disable(interrupt_);
    KOR_dev_pmgr.set_power_state(power_key_, on ? dev_pmgr::on : dev_pmgr::off);
    if (on && interrupt_ != 0) KOR_interrupt_enable(interrupt_);
}
