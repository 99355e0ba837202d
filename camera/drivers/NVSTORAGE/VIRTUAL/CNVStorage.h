#pragma once
// Storage in banks: an older module's EEPROM, or a copy of one of its sections. The operations that
// can fail answer 1 for success.

#include "camera/devices/CDeviceDriver.h"

class CNVStorage : public CDeviceDriver {
  public:
    using CDeviceDriver::CDeviceDriver;

    int Standby(bool) override { return 0; }

    // Within the current bank.
    virtual std::uint32_t Read(int offset, std::uint8_t* buffer, std::uint32_t length) = 0;
    virtual std::uint32_t Write(int offset, const std::uint8_t* data, std::uint32_t length) = 0;

    virtual std::uint32_t SetBank(std::uint32_t bank) = 0;
    virtual std::uint32_t GetCurrentBank() const = 0;
    virtual std::uint32_t GetBankCount() const = 0;
};
