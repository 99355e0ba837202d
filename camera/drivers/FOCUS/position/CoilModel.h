#pragma once
// The focus coil of one module: which current lifts the lens where, and what gravity does to it.
// Codes are signed, around no current. The curves hold with the lens facing up.

#include "camera/drivers/FOCUS/position/chip.h"
#include "camera/drivers/FOCUS/position/curve.h"
#include "camera/records/lens/focus_calibration.h"

#include <optional>

namespace focus {

/// Where the lens touches its ends, in µm.
struct Stops {
    float bottom, top;
    float Hold(float height) const { return limit(height, bottom, top); }
};
/// Nothing for a module whose stops weren't measured.
std::optional<Stops> stops_of(const sApsCalData& data);

class CoilModel {
  public:
    struct OpenLoop {
        float height;
        /// 1: at the bottom stop, or low with the lens facing up; 2: low with the lens facing down.
        std::uint16_t status;
    };

    void Calibrate(const PositionChip& chip, const sApsCalData& data, float neutral, float sag);

    /// Where the lens is by its code alone.
    OpenLoop HeightOf(int code, float gravity) const;
    /// Where it rests without a current.
    float Rest(float gravity) const { return neutral_ + (1 - gravity) * halfSag_; }
    float Neutral() const { return neutral_; }
    /// The codes that lift the lens facing down as high as it rests facing up are so many more.
    float Sag(float gravity) const { return (1 - gravity) / 2 * sagCodes_; }
    float FullSag() const { return sagCodes_; }

    /// mA for a µm: on the way from the neutral position, or there.
    float Secant(float height) const { return aroundNeutral_.secant(height - neutral_); }
    float Tangent(float height) const { return aroundNeutral_.slope(height - neutral_); }
    /// Kept near the module's nominal slope, if it has one.
    float Bounded(float slope, float low, float high) const;
    float CodesPerMilliampere() const { return codesPerMilliampere_; }
    const Cubic& AroundNeutral() const { return aroundNeutral_; }

  private:
    float codesPerMilliampere_ = 1, nominalSlope_ = 0;
    Cubic current_, height_, aroundNeutral_;
    float neutral_ = 85, halfSag_ = 50, sagCodes_ = 0;
    float bottomCode_ = 0, topCode_ = 0; ///< beyond them the curve goes on straight
    float middle_ = 0;                   ///< of the range that the factory measured by laser
    std::optional<Stops> stops_;
    bool sagLifts_ = false;
};

} // namespace focus
