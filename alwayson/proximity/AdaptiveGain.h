#pragma once
// Which groups of the front end's channels take part in a scan.

#include "alwayson/proximity/vl62l0_registers.h"
#include "alwayson/proximity/wire.h"

/// What each group adds to the counts, by its bit in a gain mask.
struct ChannelWeights {
    static constexpr std::size_t full_groups = 5; ///< the others are attenuated

    float of(std::uint8_t mask) const;
    /// Takes, in their order, those of the first groups that still fit. 0 when none does.
    std::uint8_t within(float budget, std::size_t count) const;
    /// The mask of the lightest group that has a weight.
    std::uint8_t lightest() const;

    std::array<float, vl62l0::channel_groups> groups{};
};

/// Keeps the counts within what the front end can add up, with as many channels as that allows.
class AdaptiveGain {
  public:
    /// The sums over all channels.
    struct Rates {
        float signal = 0, ambient = 0;
    };

    void restart();
    /// The next scan's mask, from the latest valid scan.
    std::uint8_t choose(const ChannelWeights& weights, Rates latest);
    zeph::proximity::GainReport report() const;

  private:
    static constexpr std::size_t first_step = 11;

    std::size_t step_ = first_step;
    bool restarts_ = true, has_changed_ = false, has_ratio_ = false;
    float brightness_ = 0, target_ = 0;
    float ratio_ = 1; ///< of the brightness after the latest change to that before it
};
