#pragma once
// Tells when a magnet or iron is near. The earth's field keeps its strength and its dip, and its
// direction turns only as much as the gyroscope says.

#include "alwayson/motion/core/geometry.h"

#include <optional>

class VQFieldDisturbance {
  public:
    /// The calibrated field in the device's axes, gravity's direction, and the attitude as the
    /// gyroscope alone has it. True while the field can be used.
    bool isUndisturbed(VQVector field, VQVector down, VQQuaternion turned, std::uint64_t time);
    /// The device may have turned while the gyroscope was off. A magnet still shows by the rest.
    void forgetDirection() { fKnowsDirection = false; }

  private:
    struct Field {
        float strength;
        float dip;          ///< its sine
        VQVector direction; ///< in axes that don't turn with the device
    };
    static bool isLike(const Field& field, const Field& other);
    bool resembles(const Field& field, float strengthLimit, float turnLimit) const;
    bool hasRecovered(const Field& field, std::uint64_t time);

    std::optional<Field> fUsual;
    std::optional<Field> fReplaced; ///< a building's, perhaps, for which a truer one was taken
    bool fKnowsDirection = true;
    std::optional<std::uint64_t> fDisturbedSince;
    Field fHeld{}; ///< what the disturbed field has stayed close to
    std::uint64_t fBegan = 0, fHeldSince = 0, fLastUnusual = 0;
};
