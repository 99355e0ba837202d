#pragma once
// The codes that the focus coil may get. Around the middle of the scale, which is no current, the
// lens moves both ways; at both ends it would hit a stop, sooner or later by the way it faces.

#include "camera/drivers/FOCUS/position/chip.h"
#include "camera/records/lens/focus_calibration.h"

namespace focus {

struct CodeWindow {
    std::uint16_t min = 0, max = 2047;                      ///< the positions' ends
    std::uint16_t infinity = 0, macro = 2047;               ///< narrowed by the calibration
    std::uint16_t gravityInfinity = 0, gravityMacro = 2047; ///< and as far as gravity asks for it
    bool calibrated = true;                                 ///< the calibration may narrow it
    bool macroLimiting = true;

    /// The host's.
    void Limit(std::uint16_t low, std::uint16_t high);
    void Calibrate(const PositionChip& chip, const Module& module, const sApsCalData& data);
    /// In g along the optical axis: at -1 the whole window is free towards infinity, at 1 towards
    /// macro.
    void Follow(float gravity);

    std::uint16_t Hold(int code) const;
    /// Lets a code pass that is a share of the limits outside.
    std::uint16_t Hold(int code, float widening) const;

    int Span() const { return max - min + 1; }
    std::uint16_t CodeOf(float position) const;
    std::uint16_t PositionOf(int code) const;
    /// A position of the closed loop as the open loop counts them.
    std::uint16_t OpenLoopPosition(std::uint16_t position, float gravity) const;

  private:
    std::uint16_t highest_ = 2047; ///< that the host allows
};

} // namespace focus
