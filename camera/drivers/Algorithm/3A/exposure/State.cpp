/*
 * Builds the shared state of an exposure core and keeps its limits in step with the calibration.
 * Frame heights and boundaries go into the limits, which the solver reads by reference. A change
 * marks the ranges dirty, and FollowSifr later turns that mark into a new turn-off EIT.
 */
#include "camera/drivers/Algorithm/3A/exposure/State.h"

namespace aaa::exposure {

// The solver holds references to this object's limits and tables, so a copied State would have a
// solver that reads the original's.
State::State(const CObject& core, Calibration& kept, u32 boardId)
    : Part(core), calibration(kept), board(camera::traits_of(boardId)), limits(core),
      tables(core, !board.first_tele_tables), solver(core, limits, tables), meter(core) {
    constexpr u32 initialEIT = 300'000;
    curParams.vFrameSize = limits.virtFrmHeight;
    curParams.exposure = curParams.sifrShutter = initialEIT;
    curParams.analogGain = curParams.digitalGain = curParams.sifrAG = curParams.sifrDG = unity;
    curParams.currentEIT = curParams.previousEIT = curParams.currentEITCopy = initialEIT;
    curParams.RDOffset = limits.virtFrmHeight / 2;
    curParams.bracketMode = AE_BRACKET_MODE_NONE;
    curParams.bracketRatio = curParams.nextBracketRatio = unity;
}

bool State::UpdateEITBoundaries(s32 context) {
    AE_REQUIRE(context != CONTEXT_SWITCH_CONFIG_NONE);
    AE_REQUIRE_TEXT("context < CONTEXT_SWITCH_CONFIG_TOT", is_configuration(context));
    const sEITParams* const pstEITParams = &calibration.eitBoundaries[context];
    AE_REQUIRE_TEXT("the configuration has its boundaries", pstEITParams->uVirtFrmWidth != 0);
    // The shortest exposure has to be at least one line.
    AE_REQUIRE(pstEITParams->uMinEIT >= pstEITParams->uVirtFrmWidth);
    const s32 inUse = limits.contextSwitchConfigCurr;
    limits.Adopt(eContextSwitchConfiguration(context), *pstEITParams,
                 is_configuration(inUse) ? &calibration.eitBoundaries[inUse] : nullptr);
    return true;
}

void State::FollowSifr(u8 channel) {
    if (solver.FollowSifrMode()) {
        limits.Configure();
        limits.rangesDirty = true;
    }
    // The mark is taken only in SIFR mode; while that is off it stays set, and the turn-off EIT is
    // worked out once the mode comes on.
    if (solver.sifrMode && std::exchange(limits.rangesDirty, false))
        solver.UpdateSifrTurnoffEIT(tableType, channel);
}

void State::SetFrameHeights(u32 height, u32 maxHeight) {
    limits.virtFrmHeight = height;
    limits.maxVirtFrmHeight = maxHeight;
    limits.rangesDirty = true;
    if (is_configuration(limits.contextSwitchConfigCurr)) {
        // A reference into the calibration, so the heights outlive this State.
        sEITParams& params = calibration.eitBoundaries[limits.contextSwitchConfigCurr];
        params.uVirtFrmWidth = limits.virtFrmWidth;
        params.uVirtFrmHeight = height;
        params.uMaxVirtFrmHeight = maxHeight;
        params.uPixelClock = limits.pixelClock;
    }
    limits.Configure();
}

} // namespace aaa::exposure
