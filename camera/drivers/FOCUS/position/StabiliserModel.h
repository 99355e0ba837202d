#pragma once
// How a module's two coils move the lens sideways, and how its two Hall sensors see it. Places are
// µm with 8 fraction bits, codes signed around no current.

#include "camera/drivers/FOCUS/position/chip.h"
#include "camera/drivers/FOCUS/position/curve.h"
#include "camera/records/lens/stabiliser_calibration.h"

namespace focus {

struct Pair {
    float x, y;
};

struct Matrix {
    float xx = 0, xy = 0, yx = 0, yy = 0;

    constexpr Pair operator*(Pair v) const { return {xx * v.x + xy * v.y, yx * v.x + yy * v.y}; }
    /// All 0 for a matrix that has no inverse.
    Matrix inverse() const;
};

/// What counts for a module that has said nothing yet.
sOisCalData unmeasured_stabiliser();

class StabiliserModel {
  public:
    static constexpr int fullScale = 1023; ///< codes

    /// How the matrices bend away from the centre.
    enum class Bends : std::uint8_t {
        never,
        crosswise, ///< only what one axis does to the other, and within narrow bounds
        everywhere
    };

    /// A record without gains is that of a module without a stabiliser: it rests at its centre.
    void Calibrate(const sOisCalData& data, Bends bends, const StabiliserChip& chip = {});

    /// What the Hall sensors see of the coils, and with the lens in the middle, in counts.
    Pair FieldOf(Pair codes) const { return codesToHall_ * codes; }
    Pair Centre() const { return centre_; }
    /// The place for what the Hall sensors see of the lens. The matrices follow it.
    Pair PlaceOf(Pair hall);
    /// The codes for a place, with or without boost, and within what both coils may take together.
    Pair CodesFor(Pair place, bool boost, int budget) const;
    Pair PlaceOfCodes(Pair codes) const { return toPlace_ * codes; }
    /// Where the lens is when the sensors count 0.
    Pair PlaceOfZero() const { return hallToPlace_ * Pair{-centre_.x, -centre_.y}; }
    /// In the scale that the module's calibration was corrected by afterwards.
    Pair WithoutFudge(Pair place) const { return {place.x / fudge_, place.y / fudge_}; }

    const Matrix& HallToPlace() const { return hallToPlace_; }
    const Matrix& ToPlace() const { return toPlace_; }
    const Matrix& ToCodes() const { return toCodes_; }

  private:
    /// By the position, of first and second order.
    struct Bend {
        float linear = 0, quadratic = 0;
        float at(float v) const { return v * (linear + v * quadratic); }
    };
    struct Bending {
        Bend xx, xy, yx, yy;
        Matrix of(const Matrix& centre, Pair micrometres, bool narrow) const;
    };

    Pair Held(Pair place) const;
    void Bend_(Pair place);

    Bends bends_ = Bends::never;
    float fudge_ = 1;
    int usualLimit_ = 784;
    Matrix codesToHall_;
    Pair centre_ = {};
    Matrix hallToPlace_, toPlace_, toCodes_;
    Matrix hallAtCentre_, coilsAtCentre_;
    Bending hallBends_, coilBends_;
};

} // namespace focus
