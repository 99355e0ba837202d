#pragma once
// The frequency of the mains that a camera's exposure allows for: what its flicker detector finds,
// unless the photometer has fixed one. Frequencies are Hz with 16 fraction bits.

#include "camera/drivers/Algorithm/3A/exposure/CFlickerDetection.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"

class MainsFrequency {
  public:
    using u32 = std::uint32_t;
    static constexpr u32 hertz = 1 << 16;

    MainsFrequency(CObject& filter, std::size_t channel);

    void Reset();
    void Restart() { holdOff_ = 0; }
    u32 Detected() const { return detected_; }
    /// Answers the frequency for this frame.
    u32 Measure(const aaa::StatsView& stats, const sAEMetaData& applied);
    /// `lux` is that of the last result, if there has been one.
    void Report(sAEPhotometerData data, bool apply, std::optional<std::uint16_t> lux, u32 board);

    CFlickerDetection pAntiFlickering;
    bool hostTable = false; ///< the host's exposure table needs no bands under steady light

  private:
    static constexpr u32 none = 0xFFFFFFFF; ///< above all that the core makes bands for

    void FollowLight(std::uint16_t lux);
    void Fix(u32 frequency);

    const std::size_t channel_;
    u32 fixed_ = 0, hint_ = 0, detected_ = 60 * hertz;
    u32 holdOff_ = 0; ///< reports that are still to be ignored
    std::uint16_t lastLux_ = 0;
};
