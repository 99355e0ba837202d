#pragma once
// The black levels that a sensor has measured in its last frames, and their average.

#include <array>
#include <cstdint>

class BlackLevelHistory {
  public:
    using Levels = std::array<std::int32_t, 5>; ///< of the four colours, then of all
    static constexpr std::uint32_t longestWindow = 64;
    static constexpr int referenceBits = 11; ///< results are scaled to so many

    void Restart() { count_ = index_ = 0, lastAnalogGain_ = 256; }
    void WindowSet(std::uint32_t frames); ///< 1 to longestWindow; others are cut to that

    /// A gain that differs from the last frame's by more than half starts the history anew.
    void Add(const Levels& levels, std::uint32_t analogGain);
    Levels Average(int bits) const;
    static Levels Scaled(const Levels& levels, int bits);

  private:
    std::array<Levels, longestWindow> blcHistory = {};
    std::uint32_t blcWindow = longestWindow;
    std::uint32_t count_ = 0, index_ = 0;
    std::uint32_t lastAnalogGain_ = 256;
};
