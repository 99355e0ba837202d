#pragma once
// What a white-balance core carries from frame to frame, by the reset that clears it.

#include "camera/drivers/Algorithm/3A/white_balance/assists/CAWBAFEFDAssist.h"
#include "camera/drivers/Algorithm/3A/white_balance/assists/flicker_evidence.h"
#include "camera/drivers/Algorithm/3A/white_balance/colour/colour_matrix.h"
#include "camera/drivers/Algorithm/3A/white_balance/estimator/estimator.h"
#include "camera/drivers/Algorithm/3A/white_balance/estimator/pace.h"

#include <memory>

namespace awb {

inline constexpr u32 noTag = 0xdeadbeef;

/// Starts anew with each stream: MinimalReset().
struct Stream {
    /// So many frames are taken to come before exposure has found its level; two more, and frames
    /// are averaged.
    static constexpr u16 firstNFrame = 16, awbFrameCountMax = 18;

    u16 awbFrameCount = 0;
    u64 defaultAEExposure = 0; ///< of the first frame
    /// This frame isn't averaged with those before: it has brought its white point along, or they
    /// were seen before a hold or another scheme.
    bool reprocessFrame = false;
    bool suspended = false;
    bool freezeAfterStart = false;
    u8 masterChannelFlag = 0;

    enum ManualMode { manualGains, manualTemperature } manualWBMode = manualGains;
    u32 manualTint = noTag, manualWBGainParam = noTag; ///< go back to the host as they came

    float skinOnlyWeight = 0;
    float skinCCMDesatFactor = 1;
    std::array<u16, 32> sceneHintRing = {};
    u16 sceneHintIndex = 0;
};

/// The light of the frame in hand.
struct Light {
    enum : u16 { flashLit = 1, flashChanged = 2 };

    u16 flashState = 0;
    LuxLevels ambient; ///< before the flash
    LuxLevels scene;
    u16 prevLux = 0;
    u32 sensorGainQ8 = 256;
    u32 lowLightMetric = 180;
    u16 frameRate = u16(nominalFrameRate); ///< of the frames that the core gets to see
    FlickerEvidence flicker;

    constexpr bool flash_changes() const { return flashState & flashChanged; }
};

/// The decision. It outlasts a stream, so that the next starts with good colours.
struct Balance {
    /// At first that of 4,000 K.
    Point wpEstimate = {15.67f, 18.78f};
    Point wpApplied = wpEstimate; ///< from which the gains come
    u32 newCCTEstimate = defaultCCT;
    FixedGains wbGain = defaultGains;
    Gains wbGainFloat = {float(defaultGains[0]) / unityGain, float(defaultGains[2]) / unityGain};
    FixedMatrix ccm = identityCCM;                             ///< to sRGB
    FixedGains secondGain = {unityGain, unityGain, unityGain}; ///< behind the matrix
    CalibrationPair colorCalGain;
    bool stable = false;

    /// What a flash has taken the place of, for its own frame only.
    struct Unlit {
        Gains wbGainFloat;
        FixedGains wbGain;
        FixedMatrix ccm;
    };
    std::optional<Unlit> unlit;
    bool flashWPActive = false; ///< the flash's white goes beside the gains, not into them
    FixedGains flashWBGain = secondGain;
    float flashWPParam = 0;

    // By-products, for others.
    FixedGains skinOnlyWBGain = secondGain;
    FixedGains grayWorldGain = secondGain;
    std::array<u32, 4> rawHistMean = {};
    u16 illuminantCCT = defaultCCT;
    std::array<u16, 3> illuminantRGB = {65535, 62209, 57303};
    float pixelFilterBlend = 1;
    float ccmDesatFactor = 1;
};

/// What the host has asked for in place of an estimate.
struct Manual {
    u32 manualCCT = defaultCCT;
    FixedGains manualWBGain = {11146, 4096, 6527};
    bool colorCalManual = false;
};

/// The memory and the workspace of the histogram scheme.
struct HistogramScheme {
    Histogram chromaHist = {};    ///< over the last frames
    Histogram chromaHistCur = {}; ///< of this one; later the former, trimmed
    Mask weightMask = {};
    AWBProjectionPoints polygons = {};
    sAWBInternalParams awbInternalParams;
    CoherenceFilter coherence;
};

/// Back to the defaults, without a copy of the whole on the task's small stack.
template <typename... Parts>
void renew(Parts&... parts) {
    (std::construct_at(&parts), ...);
}

} // namespace awb
