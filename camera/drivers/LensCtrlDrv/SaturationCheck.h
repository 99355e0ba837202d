#pragma once
// Whether a focus's two sensors can be believed: in a hundred samples both must move, and stay off
// their ends.

#include <cstdint>

class SaturationCheck {
  public:
    enum class Result { unfinished, sound, saturated, at_the_end };
    struct Limits {
        int low, high;
    };
    static constexpr int lastCode = 2046;

    bool requested = false, running = false;
    int marginLow = 600, marginHigh = 600; ///< codes, from the sensors' ends

    Limits CodeLimits() const { return {marginLow - lastCode, lastCode - marginHigh}; }
    void Restart();
    Result Step(std::int16_t west, std::int16_t east);

    struct Range {
        int min = INT16_MAX, max = INT16_MIN;
        void Take(int value);
        int Largest() const; ///< without its sign
    };
    int LargestWest() const { return largestWest_; }
    int LargestEast() const { return largestEast_; }
    const Range& West() const { return west_; }
    const Range& East() const { return east_; }

  private:
    static constexpr unsigned length = 100;

    unsigned sample_ = 0;
    Range west_, east_;
    int largestWest_ = 0, largestEast_ = 0;
};
