#pragma once
// The light that tells people that a camera runs. It follows the brightness of the room. No sensor
// of today has one.

#include <cstdint>

class CIndicatorLED {
  public:
    /// Once for each frame.
    virtual void Update(std::uint16_t lux) = 0;
    virtual void CorrectionSet(std::uint32_t factor) = 0;
    virtual void BrightnessManualSet(std::uint16_t brightness) = 0;
    virtual std::uint16_t BrightnessManualGet() = 0;
    virtual void DebugSet(std::uint8_t setting, std::uint16_t a, std::uint16_t b) = 0;

  protected:
    ~CIndicatorLED() = default;
};
