#pragma once
// The base of the light sensors: the host may reach their chip's registers and ask what it is.

#include "alwayson/OSPRY/core/OSPRYService.h"

#include <array>

class LightSensorDriver {
  public:
    using Information = std::array<std::byte, 24>;

    virtual OSPRYResult readRegister(std::uint32_t address, std::span<std::byte> data) = 0;
    virtual OSPRYResult writeRegister(std::uint32_t address, OSPRYBytes data) = 0;
    virtual Information information() = 0;

  protected:
    ~LightSensorDriver() = default;
};

class LightSensorService : public OSPRYService {
  public:
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;

  protected:
    ~LightSensorService() = default;

    LightSensorDriver* driver = nullptr; ///< from the probe on
};
