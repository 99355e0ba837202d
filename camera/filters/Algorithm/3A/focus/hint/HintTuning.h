#pragma once
// How touchy the focus hint is. That depends on what the pictures are for, on the light and on the
// zoom, and is worked out anew for each frame.

#include "camera/filters/Algorithm/3A/focus/hint/History.h"

namespace af {

struct HintConditions {
    bool video = false;       ///< the host's intent
    bool focusPixels = false; ///< the host has asked for phase detection
    bool muted = false;       ///< phase detection wants no search of the hint's
    bool lowLightProfile = false;
    bool tele = false;      ///< channel 1
    bool paired = false;    ///< it focuses together with the other rear camera
    bool takesOver = false; ///< the tele camera of a pair has just become a slave
    u16 frameRate = 0;      ///< 8 fraction bits
    u16 lux = 0;
    u32 gain = 256; ///< 8 fraction bits
    float zoom = 1;
};

struct HintTuning {
    /// For the hints that go by contrast, V1 and V2.
    void UpdateFocusHintTuningV1(const HintConditions& it);
    void UpdateFocusHintTuningV3(const HintConditions& it);

    // No frame sees these values: before each, the tables of HintTuning.cpp replace them.

    // Bands, in percent of the deviation and of the mean; those of blur as plain factors.
    BandLimits limits = {325, 325, 85};
    BandLimits metricLimits = {3, 3, 85};
    double extentLimit = 3;
    float scoreFactor = 1, lumaFactor = 5; ///< by which V2 widens the bands

    /// Percent by which a stable mean may change from frame to frame.
    float tolerance = 7, metricTolerance = 20;
    float weightFraction = 0.666f; ///< of the windows, that must have changed

    u32 aeStableFrames = 3, settleFrames = 7, outOfBandFrames = 5;
    u32 mutedFrameLimit = 15; ///< for which phase detection can put a search off
    float motionThreshold = 0.02f, scanAngleLimit = 0.044f;

    // While a face is the target.
    u32 sizeSimilarity = 0; ///< percent
    double targetBandFactor = 0;
    u32 targetFramesMultiplier = 0;

  private:
    void SetCommon();
    void SetBandFactors(const HintConditions& it);
};

} // namespace af
