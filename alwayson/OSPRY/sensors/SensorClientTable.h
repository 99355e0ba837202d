#pragma once
// What each client of a sensor has asked for. A client is known by the address of its service
// object or endpoint, and keeps its entry for good.

#include <array>
#include <cstdint>
#include <span>

struct SensorClient {
    enum class Value : std::uint32_t {
        periodic = 1, ///< 0: it takes the samples of others' periods without having one
        period,
        latency,
        power_mode,
        motion_threshold = 256, ///< the accelerometer's only, like the next
        motion_duration,
    };
    void set(Value kind, std::uint32_t value);
    std::uint32_t query(Value kind) const;

    const void* owner = nullptr; ///< null: free
    std::uint32_t tolerance = 0; ///< the sensor's period when the due time was set
    std::uint64_t due = 0;
    std::uint32_t period = 0, latency = 0; ///< microseconds
    std::uint8_t periodic = 1, powerMode = 0;
    std::uint32_t motionThreshold = 0, motionDuration = 0;
};

class SensorClientTable {
  public:
    using Value = SensorClient::Value;

    /// Null finds the first free entry.
    SensorClient* find(const void* owner);
    /// Stops the firmware when there is no room.
    SensorClient& findOrTake(const void* owner);
    // Without an owner these touch no entry.
    void set(Value kind, std::uint32_t value, const void* owner);
    std::uint32_t query(Value kind, const void* owner);
    /// The smallest that isn't 0, or 0. Active clients are those with a period.
    std::uint32_t minimum(Value kind, bool activeOnly) const;

    std::span<const SensorClient> all() const { return entries_; }
    /// Those that have an owner.
    std::span<SensorClient> taken() { return {entries_.data(), taken_}; }

  private:
    std::array<SensorClient, 8> entries_{};
    std::size_t taken_ = 0;
};
