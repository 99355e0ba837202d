#pragma once
// A chip on a bus that a plain I2C controller serves.

#include "alwayson/OSPRY/bus/I2CController.h"

class I2CDevice;

/// Turns what a device wants into command words for its controller. At most 64 bytes each way.
class I2CBus {
  public:
    static OSPRYResult open(I2CDevice& device);
    static OSPRYResult readRegister(I2CDevice& device, std::uint16_t address,
                                    BusDevice::Buffer data);
    static OSPRYResult writeRegister(I2CDevice& device, std::uint16_t address, OSPRYBytes data);
    static OSPRYResult transfer(I2CDevice& device, OSPRYPieces sent, BusDevice::Buffer received);
    static OSPRYResult execute(I2CDevice& device, const I2CCommandList& commands,
                               BusDevice::Buffer received);
};

class I2CDevice : public BusDevice {
  public:
    enum Flags : std::uint32_t {
        wide_registers = 1 << 0, ///< their addresses have 16 bits
        low_byte_first = 1 << 1,
        retries_once = 1 << 8,
        errors_are_fatal = 1 << 9,
    };

    /// The address byte is the 7-bit address, shifted left. A slot of its own is reserved when the
    /// device is opened; otherwise each call takes a free one.
    I2CDevice(I2CController* controller, std::uint16_t addressByte, std::uint32_t flags,
              std::uint32_t slot = I2CController::any_slot)
        : controller_(controller), slot_(slot), address_byte_(addressByte), flags_(flags) {}
    virtual ~I2CDevice() = default;
    void setFlags(std::uint32_t flags) { flags_ = flags; }

    Kind kind() const override { return Kind::i2c; }
    OSPRYResult open() override { return I2CBus::open(*this); }
    OSPRYResult readRegister(std::uint32_t address, Buffer data) override;
    OSPRYResult writeRegister(std::uint32_t address, OSPRYBytes data) override;
    // These two are never retried.
    OSPRYResult transfer(OSPRYBytes sent, Buffer received) override;
    OSPRYResult execute(const I2CCommandList& commands, Buffer received) override;
    Statistics getStatistics() override;
    void clearStatistics() override;

  private:
    friend class I2CBus;

    template <typename Operation>
    OSPRYResult withPolicy(Statistics::Count& count, std::uint32_t line, Operation operation);

    I2CController* const controller_;
    const std::uint32_t slot_;
    const std::uint16_t address_byte_;
    std::uint32_t flags_;
    kor_lock lock_{};
    Statistics statistics_{};
};
