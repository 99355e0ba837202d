#pragma once
// The parts of an exposure core, and what they share. A new State is the power-on configuration.

#include "camera/drivers/Algorithm/3A/exposure/FaceMeter.h"
#include "camera/drivers/Algorithm/3A/exposure/Solver.h"
#include "camera/drivers/Algorithm/3A/exposure/Target.h"
#include "camera/drivers/Algorithm/3A/exposure/TileWeights.h"
#include "camera/system/traits/board_traits.h"

namespace aaa::exposure {

/// What is set once for a camera, and outlives Initialize().
struct Calibration {
    sEITParams eitBoundaries[CONTEXT_SWITCH_CONFIG_TOT] = {};
    sLuxCalcParams lux = {472, 5};
    bool oneFrameAE = true; ///< every frame may bring a request, while others are on their way
    bool slowSyncFlash = false;
};

constexpr bool is_configuration(s32 context) {
    return context >= 0 && context < CONTEXT_SWITCH_CONFIG_TOT;
}

struct State : Part {
    State(const CObject& core, Calibration& kept, u32 boardId);

    Calibration& calibration;
    const camera::BoardTraits& board;
    Limits limits;
    Tables tables;
    Solver solver;
    Meter meter;
    TileWeights weights;
    SceneWeights scene;
    FaceMeter faces;
    Motion motion;
    Target target;
    EVMinus evMinus;

    /// The exposure of the frame; then, if its `request` isn't 0, the next one.
    EITUpdateParams curParams = {};
    u32 ev0Ratio = unity; ///< by which the sensor gets less than `currentEIT`
    u16 hdrExposureRatio = unity;
    /// What the last solution came to.
    struct {
        u64 exposure = 300'000, analogGain = unity, digitalGain = unity;
    } last;
    u32 contextSwitchMode = CONTEXT_SWITCH_MODE_OFF;
    eContextSwitchConfiguration contextSwitchConfigNext = CONTEXT_SWITCH_CONFIG_NONE;

    u32 tableType = CAE_TABLE_NONE;
    u32 spareProperty = 0xffffffff;
    u32 aeMode = AE_MODE_NORMAL;
    s16 aeLockEVMax = 256, aeLockEVMin = -256;
    u64 aeLockRefEIT = 300'000;

    bool firstFrame = true, holdExposure = false, flickerChanged = false;
    bool isStable = false, overexposedAtLimit = false, underexposedAtLimit = false;
    bool flashRestorePending = false;   ///< exposure goes to its target at once
    bool flashSequenceActive = false;   ///< from before the pre-flashes up to the main flash
    bool flashExposureOverride = false; ///< the main flash's exposure stands in `curParams`

    LuxScale Lux(u16 gainFactor) const { return {calibration.lux, limits.pixelClock, gainFactor}; }
    bool UpdateEITBoundaries(s32 context);
    /// Whether the sensor takes two exposures, and up to which EIT.
    void FollowSifr(u8 channel);
    /// Keeps the heights for the configuration in use, too.
    void SetFrameHeights(u32 height, u32 maxHeight);
    void Solved(const EITUpdateParams& set) {
        last = {set.exposure, set.analogGain, set.digitalGain};
    }
};

} // namespace aaa::exposure
