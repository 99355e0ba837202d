#pragma once
// Finds out whether the mains have 50 or 60 Hz. An exposure of whole periods of the flicker that is
// assumed shows no bands. If regular bands still move through the picture, frame after frame, the
// light has the other frequency.
//
// Not thread-safe: the exposure filter owns one for each camera.

#include "camera/drivers/Algorithm/3A/exposure/basics.h"

#include <memory>

enum eCAEAntiFlickeringMode : std::uint32_t { CAE_ANTI_FLICKER_50HZ, CAE_ANTI_FLICKER_60HZ };

/// A frame's brightness from top to bottom.
struct FlickerProfile {
    std::array<std::uint32_t, 32> rows;
    std::uint32_t lineCount; ///< that they span

    /// From the statistics' row sums. There is none for less than 128 lines.
    static std::optional<FlickerProfile> Of(const aaa::StatsView& stats);
};

class CFlickerDetection final : public CObject {
  public:
    CFlickerDetection(const char* name, CObject* parent, eCAEAntiFlickeringMode mode,
                      int consecutiveFrameThreshold);

    int Info() const override;
    /// Makes room for so many rows, and starts anew.
    void Init(int statSize);
    void Config(std::uint32_t clock, std::uint32_t lineLength);
    /// The divisor of the difference between frames, and the margins below and above the expected
    /// count of bands. Refuses a divisor of 0.
    bool TuningParamsSet(const sFlickerDetectionTuningParams& params);

    /// Answers 50 or 60. A hint of one of these holds at once. Smooths the profile in place.
    std::uint32_t Process(std::span<std::uint32_t> brightness, std::uint32_t lineCount,
                          const sAEMetaData& meta, std::uint32_t hintFreq);

    int m_nToleranceValidFlickerBandCnt = 0; ///< more irregular bands that a frame may have
    /// A frame with an unlikely count of bands then says nothing, instead of "no".
    bool m_bCheckFlickerDataValidForFrameCount = false;

  private:
    /// Unknown: some sensors read a frame so quickly that under the lamps most have no whole band.
    enum class Verdict { implausible, unknown, steady, flickers };
    /// Entry i has row i, and the width of the i-th band between zero crossings.
    struct Entry {
        std::int64_t previous, difference;
        int bandWidth;
    };
    /// How far the score is from 1, with 12 fraction bits; each flickering frame halves that.
    static constexpr std::uint32_t fullDoubt = 9 << 12, leastDoubt = 82;

    std::uint32_t Frequency() const {
        return m_eAntiFlickerMode == CAE_ANTI_FLICKER_50HZ ? 50 : 60;
    }
    void StartAnew();
    /// By such a share of the brightness the assumed mains may still swing. Unless a third of the
    /// rows change by more, the frame says nothing: something may move in a few. Otherwise all
    /// count, also those that a window lights, which show little of the lamps' swing.
    void TakeDifference(std::span<std::uint32_t> brightness, double ownSwing);
    int FindBands(int size);
    Verdict IsFlickering(int bands, int size, std::uint32_t lineCount) const;
    /// Answers whether the evidence is now enough.
    bool DetectFlickering(int size, std::uint32_t lineCount);

    eCAEAntiFlickeringMode m_eAntiFlickerMode;
    const int m_nConsecutiveFrameThreshold; ///< is only shown
    std::int64_t m_nDiffDivisor = 2, m_nBandCntLowMargin = 2, m_nBandCntHighMargin = 1;
    std::uint32_t m_uClock = 0, m_uLineLength = 0;

    std::unique_ptr<Entry[]> entries_;
    int m_nStatSize = 0;
    bool m_bSkipFrame = true; ///< there is no previous profile to compare with
    int m_nNumConsecutiveFrames = 0;
    std::uint32_t doubt_ = fullDoubt;
};
