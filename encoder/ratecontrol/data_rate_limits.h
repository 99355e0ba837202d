#pragma once

#include <array>
#include <cstdint>

/// Two limits on the data rate, each "at most so many bits in any so many seconds", and what the
/// last frames cost. Times are seconds since any fixed moment.
class DataRateLimits {
  public:
    struct Limit {
        float seconds;
        float bits;

        bool IsSet() const { return seconds > 0 && bits > 0; }
    };

    void Set(const float seconds[2], const float bits[2]);

    /// Frames come in coding order, each with the time at which it is shown. The windows end at the
    /// latest of these times; without bits they only move on.
    void updateDataRateLimitsBuffer(std::uint32_t bits, double seconds);
    std::uint64_t BitsWithin(const Limit& limit) const;

    auto begin() { return limits.begin(); }
    auto end() { return limits.end(); }
    auto begin() const { return limits.begin(); }
    auto end() const { return limits.end(); }

  private:
    /// Enough for the longest limit, 8 s, at 60 frames a second. Faster streams share records.
    static constexpr std::uint32_t size = 481;

    struct Record {
        std::uint32_t bits;
        std::uint32_t time; ///< 1/10000 s, wraps around
    };

    std::array<Limit, 2> limits = {};
    std::array<Record, size> records = {};
    std::uint32_t newest = 0;
    double latestSeconds = 0;
};
