#pragma once
// The board's GPIOs: one numbering over the pins of several drivers.

#include "camera/devices/CGPIODriver.h"

#include <array>
#include <span>

struct sGPIOMapEntry {
    CGPIODriver* (*driver)(); ///< may answer null
    std::uint16_t pin;
    const char* label;
};
static_assert(sizeof(sGPIOMapEntry) == 24);

struct sGPIOConfig {
    static constexpr std::size_t driversMax = 8;

    /// Into the next free place; its pins count on from those before. A driver that isn't `owned`
    /// belongs to its chip's driver, and goes with that.
    void Append(CGPIODriver* driver, bool owned);
    /// How many places are taken.
    std::size_t Drivers() const;
    std::size_t FreePlace() const; ///< there must be one
    bool IsShared(unsigned int gpio) const;

    std::array<CGPIODriver*, driversMax> expDrv = {};
    std::array<std::uint16_t, driversMax> firstGpio = {};
    std::array<bool, driversMax> isOwned = {};
    std::span<const sGPIOMapEntry> map;
    std::span<const std::uint16_t> shared; ///< GPIOs that serve several devices
    std::uint16_t pinTot = 0;
    std::uint8_t* refCnts = nullptr; ///< users, for each entry of the map
};
