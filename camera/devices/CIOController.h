#pragma once
// A bus, as the drivers of the devices on it see it. `dev` is a device's 7-bit address, `timeout`
// counts kernel ticks. Each operation answers 0 when it has succeeded.

#include "camera/devices/CDeviceDriver.h"

#include <array>
#include <concepts>

/// A number as the buses carry it.
template <std::unsigned_integral T>
constexpr std::array<unsigned char, sizeof(T)> HighByteFirst(T value) {
    std::array<unsigned char, sizeof(T)> bytes;
    for (std::size_t i = 0; i < sizeof(T); ++i)
        bytes[i] = static_cast<unsigned char>(value >> 8 * (sizeof(T) - 1 - i));
    return bytes;
}

class CIOController : public CDeviceDriver {
  public:
    static constexpr unsigned int defaultTimeout = 0x7FFFFFFF; ///< the controller chooses

    CIOController(const char* name, CObject* parent, void* base)
        : CDeviceDriver(name, parent, base) {}

    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }

    /// Writes the register's address, then reads.
    virtual int Read(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                     unsigned char* data, unsigned long dataLen, unsigned int timeout) = 0;
    /// The register's address and the data in one transfer.
    virtual int Write(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                      const unsigned char* data, unsigned long dataLen, unsigned int timeout) = 0;
    // To a register with a 16-bit address; the value's type says how many bytes.
    virtual int Write(unsigned short dev, unsigned short reg, unsigned char value,
                      unsigned int timeout) = 0;
    virtual int Write(unsigned short dev, unsigned short reg, unsigned short value,
                      unsigned int timeout) = 0;
    virtual int Write(unsigned short dev, unsigned short reg, unsigned int value,
                      unsigned int timeout) = 0;
};
