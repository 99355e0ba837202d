#pragma once
// Learns where the lens really stops: where it rests, but not where it was told to. Heights have 8
// fraction bits.

#include <cstdint>

namespace focus {

class EndStopClamp {
  public:
    enum Mode : int { off = 0, learning = 2 };

    /// `patience`: how many calls at rest, beyond the thirtieth, mode 2 waits at least. No lens
    /// travels farther than `longestTravel`, in µm.
    explicit EndStopClamp(std::uint16_t patience = 10, int longestTravel = 1000)
        : patience_(patience), longestTravel_(longestTravel) {}

    /// Every other mode only remembers that it was chosen.
    void ModeSet(int mode);
    /// The target `height`, within the stops that are known.
    int Hold(int height, int measured);
    int Bottom() const { return bottom_; }
    int Top() const { return top_; }

  private:
    void Learn(float error);

    std::uint16_t patience_;
    int longestTravel_;
    int mode_ = off;
    int bottom_ = -100 * 256, top_ = 450 * 256;
    bool bottomOpen_ = true, topOpen_ = true; ///< still to be learned
    float follower_ = 0;                      ///< what the lens should do, by its past
    int previousMeasured_ = 0, output_ = 0, previousOutput_ = 0;
    float lowest_ = 0, highest_ = 0; ///< error since the lens has come to rest
    std::uint16_t atRest_ = 0, trustedFrom_ = 60, restartFrom_ = 60;
    std::uint16_t restarts_ = 0, mostRestarts_ = 0;
};

} // namespace focus
