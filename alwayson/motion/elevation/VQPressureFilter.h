#pragma once
// Smooths the barometer's samples into about three values a second: a plain low-pass at first, and
// the mean over five seconds once the samples have come steadily for longer than that.

#include "alwayson/motion/core/VQLowPass.h"
#include "alwayson/motion/core/VQStatWindow.h"
#include "alwayson/motion/core/records.h"

/// Metres, by the standard atmosphere.
inline float VQ_altitude_at(float pascal) {
    return 44330.77f * (1 - std::pow(std::max(pascal, 0.f) / 101325, 0.19026324f));
}

class VQPressureFilter {
  public:
    /// True when there is a new output.
    bool add(float pascal, std::uint64_t time);

    /// Its time is that of the middle of the samples that it stands for.
    std::optional<VQTimedValue> fOutput;
    float fSpread = -1;       ///< of the last second's samples; -1 at first
    float fVerticalSpeed = 0; ///< metres a second, up or down

  private:
    static constexpr float start_time_constant = 1.5915495f;
    struct RateClass {
        std::size_t first, length, step;
        float hertz;
    };

    bool smoothAtFirst(float pascal, float interval, std::uint64_t time);
    void classifyRate(std::uint64_t time);
    bool average(std::uint64_t time);
    bool emit(VQTimedValue output);
    void followAltitude(float altitude);

    VQRing<float, 3> fLatest;
    VQRing<float, 164> fSamples;
    std::uint64_t fLastTime = 0, fStartTime = 0;
    std::optional<RateClass> fRate;
    std::size_t fCounter = 0;
    std::optional<VQLowPass<float>> fStartFilter;
    std::uint64_t fStartOutputTime = 0;
    VQRing<float, 6> fAltitudes;
};
