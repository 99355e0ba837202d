#pragma once
// When a sensor was last switched on and off, seen to stall and seen to recover: enough for a state
// text to show whether it delivers.

#include "alwayson/OSPRY/core/utilities.h"

#include <array>

class UmbelSensor;

class ComponentCheck {
  public:
    enum Event : std::size_t {
        enabled,
        disabled,
        host_enabled,
        host_disabled,
        lockup,
        recovery,
        now,
        events
    };

    /// The check of that sensor, from now on bound to the service; null when there is none.
    static ComponentCheck* bind(const char* name, UmbelSensor* service);

    constexpr ComponentCheck(const char* name) : name_(name) {}

    void record(std::size_t event, std::uint64_t time);
    /// Before each sample is published.
    void sampleArrived(std::uint64_t time);
    void print(std::size_t event, OSPRYTextStream& text) const;

    /// The registers of the sensor's dump list, read just before a watchdog stops the firmware.
    std::array<std::byte, 16> registers{};

  private:
    struct Entry {
        std::uint64_t time, last_sample;
        std::uint32_t samples, delivered;
    };

    const char* const name_;
    UmbelSensor* service_ = nullptr;
    std::uint64_t last_sample_ = 0;
    bool locked_up_ = false;
    std::array<Entry, events> entries_{};
};
