#pragma once
// Lamps flicker at twice the mains frequency. An exposure of whole periods of that flicker, whole
// bands, gets the same light in every line.

#include "camera/drivers/Algorithm/3A/exposure/basics.h"

namespace aaa::exposure {

class Bands {
  public:
    /// The frequency has 16 fraction bits.
    constexpr Bands(u32 pixelClock, u32 flickerFreq)
        : half_second_(u64{pixelClock} << 15), frequency_(flickerFreq) {}

    /// In ticks; 0 without a frequency.
    constexpr u64 one() const { return u32(ticks_of(1)); }

    // A time of exactly whole bands counts as a little less: up() leaves it, down() takes one off.
    constexpr u64 down(u64 time) const { return ticks_of(count(time)); }
    constexpr u64 up(u64 time) const { return ticks_of(count(time) + 1); }
    /// Up, unless that is longer than `most`.
    constexpr u64 within(u64 time, u64 most) const {
        return up(time) <= most ? up(time) : down(time);
    }

  private:
    constexpr u64 count(u64 time) const {
        return quotient(u64{limit32(time)} * frequency_, half_second_ + frequency_ / 2);
    }
    constexpr u64 ticks_of(u64 bands) const {
        return rounded_quotient(bands * half_second_, frequency_);
    }

    u64 half_second_; ///< in ticks, with 16 fraction bits
    u32 frequency_;
};

} // namespace aaa::exposure
