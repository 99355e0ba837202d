#include "alwayson/OSPRY/bus/I2CDevice.h"

#include "alwayson/kernel/log.h"

namespace {

constexpr std::size_t longest_i2c_data = I2CController::longest_read;

/// A register's address as it goes over the wire.
class RegisterAddress {
  public:
    RegisterAddress(std::uint16_t address, std::uint32_t flags)
        : size_(flags & I2CDevice::wide_registers ? 2 : 1),
          word_(size_ == 1 || (flags & I2CDevice::low_byte_first) ? address
                                                                  : __builtin_bswap16(address)) {}
    OSPRYBytes bytes() const { return OSPRY_bytes_of(word_).first(size_); }

  private:
    std::size_t size_;
    std::uint16_t word_;
};

bool is_well_formed(std::span<const std::uint32_t> words, std::size_t room) {
    bool is_stopped = true;
    std::size_t to_read = 0;
    for (const std::uint32_t word : words) {
        if ((word & i2c_word::forbidden) || (is_stopped && !(word & i2c_word::start))) return false;
        if (word & i2c_word::read) to_read += word & i2c_word::byte;
        is_stopped = word & i2c_word::stop;
    }
    return is_stopped && to_read <= room;
}

OSPRYResult count_call(BusDevice::Statistics::Count& count, OSPRYResult result) {
    ++count.calls;
    if (result != OSPRY_OK) ++count.errors;
    return result;
}

} // namespace

// --- the bus ----------------------------------------------------------------------------------

OSPRYResult I2CBus::open(I2CDevice& device) {
    if (!device.controller_) return OSPRY_ERR_NO_DEVICE;
    std::uint32_t slot = device.slot_;
    if (slot == I2CController::any_slot) return OSPRY_OK;
    return device.controller_->reserveSlot(slot, &slot) == OSPRY_OK ? OSPRY_OK
                                                                    : OSPRY_ERR_NO_DEVICE;
}

OSPRYResult I2CBus::readRegister(I2CDevice& device, std::uint16_t address, BusDevice::Buffer data) {
    const RegisterAddress place(address, device.flags_);
    const OSPRYBytes sent[] = {place.bytes()};
    return transfer(device, sent, data);
}

OSPRYResult I2CBus::writeRegister(I2CDevice& device, std::uint16_t address, OSPRYBytes data) {
    const RegisterAddress place(address, device.flags_);
    const OSPRYBytes sent[] = {place.bytes(), data};
    return transfer(device, sent, {});
}

OSPRYResult I2CBus::transfer(I2CDevice& device, OSPRYPieces sent, BusDevice::Buffer received) {
    const std::size_t length = OSPRY_iovec_length(sent);
    if (length > longest_i2c_data || received.size() > longest_i2c_data)
        return OSPRY_ERR_BAD_ARGUMENT;
    if (length == 0 && received.empty()) OSPRY_fail("i2cdevice", 314, OSPRY_ERR_BAD_ARGUMENT);

    std::uint32_t words[longest_i2c_data + 3];
    I2CCommandList commands{words};
    const std::uint32_t address = (device.address_byte_ & i2c_word::byte) | i2c_word::start;
    if (length != 0) commands.append(address);
    for (const OSPRYBytes piece : sent)
        for (const std::byte each : piece)
            commands.append(static_cast<std::uint32_t>(each));
    if (!received.empty()) {
        commands.append(address | i2c_word::for_reading);
        commands.append(static_cast<std::uint32_t>(received.size()) | i2c_word::read);
    }
    if (commands.count != 0) words[commands.count - 1] |= i2c_word::stop;
    return execute(device, commands, received);
}

OSPRYResult I2CBus::execute(I2CDevice& device, const I2CCommandList& commands,
                            BusDevice::Buffer received) {
    if (!device.controller_) return OSPRY_ERR_NO_DEVICE;
    if (received.size() > longest_i2c_data || !is_well_formed(commands.words(), received.size()))
        return OSPRY_ERR_BAD_ARGUMENT;
    I2CController& controller = *device.controller_;
    std::uint32_t slot = device.slot_;
    const bool borrows = slot == I2CController::any_slot;
    if (borrows) OSPRY_require("i2cdevice", 364, controller.reserveSlot(slot, &slot));
    const OSPRYResult result = controller.run(slot, commands.words(), received);
    if (borrows) controller.freeSlot(slot);
    return result;
}

// --- a device ---------------------------------------------------------------------------------

template <typename Operation>
OSPRYResult I2CDevice::withPolicy(Statistics::Count& count, std::uint32_t line,
                                  Operation operation) {
    const kor_lock_guard guard(lock_);
    OSPRYResult result = operation();
    if (result != OSPRY_OK && (flags_ & retries_once)) result = operation();
    if (result != OSPRY_OK && (flags_ & errors_are_fatal))
        OSPRY_abort_message("i2cdevice", line, "I2C slave error");
    return count_call(count, result);
}

OSPRYResult I2CDevice::readRegister(std::uint32_t address, Buffer data) {
    return withPolicy(statistics_.reads, 190, [&] {
        return I2CBus::readRegister(*this, static_cast<std::uint16_t>(address), data);
    });
}

OSPRYResult I2CDevice::writeRegister(std::uint32_t address, OSPRYBytes data) {
    return withPolicy(statistics_.writes, 210, [&] {
        return I2CBus::writeRegister(*this, static_cast<std::uint16_t>(address), data);
    });
}

OSPRYResult I2CDevice::transfer(OSPRYBytes sent, Buffer received) {
    const kor_lock_guard guard(lock_);
    return count_call(statistics_.transfers, I2CBus::transfer(*this, {&sent, 1}, received));
}

OSPRYResult I2CDevice::execute(const I2CCommandList& commands, Buffer received) {
    const kor_lock_guard guard(lock_);
    return count_call(statistics_.transfers, I2CBus::execute(*this, commands, received));
}

BusDevice::Statistics I2CDevice::getStatistics() {
    const kor_lock_guard guard(lock_);
    return statistics_;
}

void I2CDevice::clearStatistics() {
    const kor_lock_guard guard(lock_);
    statistics_ = {};
}
