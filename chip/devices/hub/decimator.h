#pragma once
// One channel from the air to samples: a microphone's one-bit modulator, and a decimator of three
// stages, a comb filter and two with programmed taps. Full scale is 1.

#include "chip/devices/hub/audio_clocks.h"

#include <array>
#include <vector>

namespace chip::hub {

/// A modulator of second order. Full scale is half of the bits' range, which keeps the loop stable.
class Modulator {
  public:
    /// 1 or -1.
    int step(double pressure) {
        const int bit = second_ >= 0 ? 1 : -1;
        first_ += pressure / 2 - bit;
        second_ += first_ - bit;
        return bit;
    }
    /// A louder sound is clipped.
    static constexpr double loudest = 1.6;

  private:
    double first_ = 0, second_ = 0;
};

class Decimator {
  public:
    using Air = std::function<double(double time)>;

    /// Takes the registers' settings over, and forgets all that it has heard.
    void start();
    /// Bits for a sample; 0 when it isn't set up.
    std::uint32_t ratio() const { return factors_[0] * factors_[1] * factors_[2]; }

    /// The sample whose bits end at that time.
    double next(const Air& air, double end, double bit_time);
    /// The same without bits and filters, but with their gain and their delay.
    double next_roughly(const Air& air, double end, double bit_time);

    WordRegisters registers;
    std::uint32_t status = 0;

  private:
    struct Filter {
        void push(double value);
        double output() const;

        std::vector<double> taps, history; ///< the history twice in a row, so that it needn't wrap
        std::size_t newest = 0;
    };

    double comb(double from, double to);
    double saturated(double value, unsigned stage);

    std::array<std::uint32_t, 3> factors_{};
    Modulator modulator_;
    double pressure_ = 0;
    // The sums wrap, and the differences undo that.
    static constexpr std::uint32_t highest_order = 5;
    std::uint32_t order_ = 0;
    std::uint64_t sums_[highest_order] = {}, before_[highest_order] = {};
    double comb_gain_ = 1;
    Filter filters_[2];
    double gain_ = 0, delay_ = 0; ///< of all stages; the delay in bits
};

} // namespace chip::hub
