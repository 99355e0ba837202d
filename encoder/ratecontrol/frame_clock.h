#pragma once

#include <cstdint>

/// The time and the frame rate of a stream, from the time stamps of its frames.
///
/// Time stamps come from outside: they repeat, jump back or change their unit. Time then stands
/// still for that frame and goes on with the next, and the measured rate stays what it was.
class FrameClock {
  public:
    void Start(float expectedRate);

    /// A frame has come in: they come in display order and count from 0.
    void Arrived(std::uint32_t frame, std::uint64_t pts, std::int32_t timescale);

    /// Renews rate and durations from the distance of a frame to the one before it.
    void Measure(std::uint32_t frame, std::int32_t timescale);

    void TruncateRate();

    bool HasTimestamps() const { return hasTimestamps; }
    double Seconds(std::uint32_t frame) const { return slots[frame % slotCount].seconds; }

    float Rate() const { return rate; }         // frames per second, smoothed
    float Duration() const { return duration; } // of the last frame, in its ticks

    /// Smoothed, in ticks of the frame that asks: it may have another unit than the last one
    /// measured.
    float AverageDuration(std::int32_t timescale) const;

  private:
    static constexpr std::uint32_t slotCount =
        8; // more than there are frames between arrival and coding

    struct Slot {
        std::uint64_t pts;
        std::int32_t timescale;
        double seconds;
    };

    Slot slots[slotCount] = {};
    Slot latest = {};
    bool hasTimestamps = false;
    float rate = 30;
    std::int32_t unit = 0; ///< ticks per second of both durations
    float duration = 0;
    float averageDuration = 0;
};
