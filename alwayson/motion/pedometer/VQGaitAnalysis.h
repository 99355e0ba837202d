#pragma once
// Looks for a gait in the spectra's peaks: how vigorous it is, on which axis it shows best, and at
// which frequency. Frequencies are hertz.

#include "alwayson/motion/activity/VQSpectralPeaks.h"

#include <optional>

class VQGaitAnalysis {
  public:
    /// From none at all up to running.
    enum Mode : std::uint8_t { no_gait, faint, walking, brisk, running };
    struct Options {
        bool forcesWalking = false;
        bool onTreadmill = false;
        bool inSession = false; ///< the host knows that the user is on foot
        bool isWalking = false; ///< steps are being counted
    };

    explicit VQGaitAnalysis(const VQSpectralPeaks& peaks) : fPeaks(peaks) {}

    /// For each pass. False when no axis has a peak.
    bool analyse(const Options& options);
    void reset();

    /// The rest is valid after an analysis that has succeeded.
    std::size_t band() const { return *fBand; }
    const VQPeak& step() const { return fBandHistories[*fBand].newest(); }
    /// The band has a clear peak there.
    bool hasPeakNear(float frequency) const;
    /// One axis has a peak that is too strong for anything but strides.
    bool showsStrides() const;
    bool historiesAgree() const;

    Mode fMode = no_gait;
    float fMinFrequency = 0; ///< of the steps of this mode
    /// Not 0 when the band shows strides in place of steps; 1 and more when that is sure.
    float fHalfFactor = 0;
    VQPeak fBandPeak;

  private:
    /// A list's main peak, and the one of the strides at half its frequency.
    struct Summary {
        VQPeak fundamental, partner;
        float strength = 0;
    };
    enum class WindowClass { none, unclear, by_odd_harmonic = 3, steps, strides };

    Summary summarise(const VQPeaks& list, float limit, float leastProminence, float before) const;
    const VQSpectralPeaks::Block& block() const { return fUsesNarrow ? fPeaks.at25 : fPeaks.at50; }
    float chooseStrength();
    void chooseMode(float strength);
    float windowTop();
    bool chooseBand(float top);
    bool isGait() const;
    void checkGait();
    WindowClass classifyWindow();
    WindowClass candidateTest(const VQPeaks& list, const VQPeak& fundamental) const;
    bool halfFrequencyTest(const VQPeaks& list);
    bool persists() const;

    const VQSpectralPeaks& fPeaks;
    Options fOptions;
    Summary fPeaksA, fPeaksB; ///< of the wide spectrum at 50 Hz, and the narrow one at 25 Hz
    bool fUsesNarrow = false;
    VQRing<float, 4> fWidePartners, fNarrowPartners;
    float fLowFrequency = 0, fHighFrequency = 0;

    std::optional<std::size_t> fBand;
    std::size_t fBestBand = 0;
    std::array<VQRing<VQPeak, 2>, 3> fBandHistories;
    VQPeak fBandPartner;
    VQRing<VQSpectralPeaks::Block, 2> fEarlierPeaks;

    int fGaitCount = 0, fNoGaitCount = 2;
    WindowClass fWindowClass = WindowClass::none;
    float fLastFrequency = 0;
};
