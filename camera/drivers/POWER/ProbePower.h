#pragma once
// The GPIOs of a camera module's supplies, clock and reset, switched in the order that its chips
// want.

#include "camera/devices/CDeviceDriverPeripheral.h"

#include <span>

/// Times are in milliseconds.
struct PowerSequence {
    struct Step {
        std::uint8_t rail; ///< an entry of sPowerRailInfo; skipped with its waits when absent
        std::uint8_t before = 0, after = 0;
    };
    std::span<const Step> steps;
    bool level;
    int settle;

    void Run(const sPowerRailInfo* powerRailMap) const;
};

/// A device's supplies during a probe: they go off again unless a driver takes them over.
class ProbePower {
  public:
    /// `device` is its kind, as the power supply's lists number them.
    ProbePower(unsigned long channel, unsigned device, const PowerSequence& on,
               const PowerSequence& off);
    ~ProbePower();
    ProbePower(const ProbePower&) = delete;

    void HandOver(CDeviceDriverPeripheral& driver);

  private:
    const PowerSequence* off_;
    sPowerRailInfo rails_;
};
