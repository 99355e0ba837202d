/*
 * Converts Hall readings to the stabiliser's place, and a wanted place to coil codes, with 2 by 2
 * matrices. Calibrate brings old and new records to the same gains and builds the matrices.
 * PlaceOf bends them around the place it finds and renews the inverse that CodesFor uses, so for a
 * bending module CodesFor depends on the last reading. Places have 8 fraction bits.
 */
#include "camera/drivers/FOCUS/position/StabiliserModel.h"

#include <cmath>
#include <numbers>

namespace focus {

namespace {

// 500 µm in the places' unit of 1/256 µm.
constexpr float farthest = 500 * 256;
constexpr std::uint8_t coils_lie_across = 1 << 2; ///< in the flags of the oldest records

/// Each column points along an axis of a sensor or coil.
Matrix axes(const float (&radians)[2], float lengthX, float lengthY) {
    return {std::cos(radians[0]) * lengthX, std::cos(radians[1]) * lengthY,
            std::sin(radians[0]) * lengthX, std::sin(radians[1]) * lengthY};
}

/// What a record says, whatever its age.
struct Gains {
    float hall[2], codes[2];
    Matrix codesToHall;
    Pair centre;
};

Gains gains_of(const sOisCalData& data, bool crossed) {
    const auto field = [&](unsigned axis) {
        return static_cast<float>(data.emCoupling[axis]) / 65536;
    };
    const float x = field(0), y = field(1);
    return {{static_cast<float>(data.hToMicrons[0]) / 256,
             static_cast<float>(data.hToMicrons[1]) / 256},
            {static_cast<float>(data.micronsToB[0]), static_cast<float>(data.micronsToB[1])},
            crossed ? Matrix{0, x, y, 0} : Matrix{x, 0, 0, y},
            {static_cast<float>(data.neutralHallPosition[0]) / 256,
             static_cast<float>(data.neutralHallPosition[1]) / 256}};
}

/// There a gain is that of lens and coil together, and the coupling is the lens's share of it.
Gains old_gains_of(const sOisCalData& data, const StabiliserChip& chip) {
    const float unit = chip.records == StabiliserChip::Records::oldest ? 1 : 256;
    const auto gain = [&](unsigned axis) {
        return static_cast<float>(data.hToMicrons[axis]) / unit;
    };
    const auto share = [&](unsigned axis) {
        return static_cast<float>(data.emCoupling[axis]) / unit;
    };
    const auto hall = [&](unsigned axis) {
        // Takes the coil's part out of the joint gain. A gain of 10 with a share of 241 in 256
        // gives 10 * 256 / 241 = 10.6; a share of 0 gives 0, not a division by it.
        return share(axis) != 0 ? gain(axis) * 256 / share(axis) : 0;
    };
    const auto field = [&](unsigned coil, unsigned axis) {
        const float micrometres = gain(axis) * data.micronsToB[coil];
        // What the lens leaves of 256 is the coil's: a share of 241 leaves 15. It is divided by
        // the gain and the coil's strength, so either being 0 yields no coupling.
        return micrometres != 0 ? chip.oldCodes * 256 * std::trunc(256 - share(axis)) / micrometres
                                : 0;
    };
    const auto codes = [&](unsigned axis) {
        return std::trunc(data.micronsToB[axis] * chip.oldCodes);
    };
    // Only the oldest records say by a flag how the coils lie; later old ones always have them
    // across.
    const bool across =
        chip.records != StabiliserChip::Records::oldest || (data.flags & coils_lie_across) != 0;
    return {{hall(0), hall(1)},
            {codes(0), codes(1)},
            across ? Matrix{0, field(1, 0), -field(0, 1), 0}
                   : Matrix{-field(0, 0), 0, 0, field(1, 1)},
            {static_cast<float>(data.neutralHallPosition[0]),
             static_cast<float>(data.neutralHallPosition[1])}};
}

float beside(float value, float centre, float share) {
    // With a centre of 2 and a share of 0.1 the value stays within 1.8 and 2.2. Working with the
    // ratio also keeps the order of the bounds for a negative centre; a centre of 0 has no ratio.
    if (centre == 0) return value;
    return centre * limit(value / centre, 1 - share, 1 + share);
}

} // namespace

sOisCalData unmeasured_stabiliser() {
    constexpr float pi = std::numbers::pi_v<float>;
    sOisCalData it = {};
    it.flags = 1 << 2;
    it.emCoupling[0] = it.emCoupling[1] = 61696;
    it.micronsToB[0] = 4330;
    it.micronsToB[1] = 4361;
    it.radiansFromXtoH[0] = 1.25f * pi;
    it.radiansFromXtoH[1] = 1.75f * pi;
    it.radiansFromXtoB[0] = 0.75f * pi;
    it.radiansFromXtoB[1] = 1.25f * pi;
    it.autofocusDampingGel = 1;
    return it;
}

Matrix Matrix::inverse() const {
    const float determinant = xx * yy - xy * yx;
    // A matrix that can't be inverted gives an empty one, which keeps infinities out of the codes.
    if (determinant == 0 || !std::isfinite(determinant)) return {};
    return {yy / determinant, -xy / determinant, -yx / determinant, xx / determinant};
}

void StabiliserModel::Calibrate(const sOisCalData& data, Bends bends, const StabiliserChip& chip) {
    using enum StabiliserChip::Records;
    bends_ = bends;
    usualLimit_ = chip.usualLimit;
    // Bend_ divides by this, so 0 has to become 1.
    fudge_ = data.calFudgeFactor != 0 ? data.calFudgeFactor : 1;
    // The old reading of the record needs both a chip with older records and a record without the
    // flag for the new calculation.
    const bool old = chip.records != usual && (data.flags & OIS_CAL_NEW_CALCULATION) == 0;
    const Gains it = old ? old_gains_of(data, chip) : gains_of(data, chip.hallsFeelOtherCoil);
    codesToHall_ = it.codesToHall;
    centre_ = it.centre;
    hallToPlace_ = axes(data.radiansFromXtoH, it.hall[0], it.hall[1]);
    const bool drives = it.codes[0] != 0 && it.codes[1] != 0;
    // 4096 codes for 256 µm make a code 65536 / 4096 = 16 units, or 1/16 µm. If either coil has no
    // strength, neither axis is built, as the division would fail.
    toPlace_ =
        drives ? axes(data.radiansFromXtoB, 65536 / it.codes[0], 65536 / it.codes[1]) : Matrix{};
    toCodes_ = toPlace_.inverse();
    // Bending starts from these each time, so successive readings don't pile up their corrections.
    hallAtCentre_ = hallToPlace_;
    coilsAtCentre_ = toPlace_;

    const auto pair = [](const float(&terms)[2]) { return Bend{terms[0], terms[1]}; };
    if (bends == Bends::everywhere) {
        hallBends_ = {pair(data.gld_H0_quad_x), pair(data.gld_H1_quad_x), pair(data.gld_H0_quad_y),
                      pair(data.gld_H1_quad_y)};
        coilBends_ = {{}, pair(data.gld_B2_quad_x), pair(data.gld_B1_quad_y), {}};
    } else {
        // Here only the cross terms bend, and only by their first coefficient.
        hallBends_ = {{}, {data.gld_H1_quad_x[0]}, {data.gld_H0_quad_y[0]}, {}};
        coilBends_ = {{}, {data.gld_B2_quad_x[0]}, {data.gld_B1_quad_y[0]}, {}};
    }
}

Matrix StabiliserModel::Bending::of(const Matrix& centre, Pair at, bool narrow) const {
    Matrix it = {centre.xx + xx.at(at.x), centre.xy + xy.at(at.x), centre.yx + yx.at(at.y),
                 centre.yy + yy.at(at.y)};
    if (narrow) {
        // The cross terms may leave their centre values by 10% and 2% at most.
        it.xy = beside(it.xy, centre.xy, 0.1f);
        it.yx = beside(it.yx, centre.yx, 0.02f);
    }
    return it;
}

void StabiliserModel::Bend_(Pair place) {
    // The bends take µm, so the 8 fraction bits go first, then the record's correction factor.
    const Pair at = {place.x / 256 / fudge_, place.y / 256 / fudge_};
    const bool narrow = bends_ == Bends::crosswise;
    hallToPlace_ = hallBends_.of(hallAtCentre_, at, narrow);
    toPlace_ = coilBends_.of(coilsAtCentre_, at, narrow);
}

Pair StabiliserModel::Held(Pair place) const {
    return {limit(place.x, -farthest, farthest), limit(place.y, -farthest, farthest)};
}

// Place and matrices depend on each other, so this goes round twice: the first guess uses the
// matrices left by the previous call, the second those bent around that guess. The last bend fits
// the final place, and only then is the inverse worth computing. Held keeps a wild reading from
// driving the bends.
Pair StabiliserModel::PlaceOf(Pair hall) {
    Pair place = Held(hallToPlace_ * hall);
    if (bends_ == Bends::never) return place;
    Bend_(place);
    place = Held(hallToPlace_ * hall);
    Bend_(place);
    toCodes_ = toPlace_.inverse();
    return place;
}

// Limits each axis first, then shrinks both by one share so that their sum fits the budget. Codes
// 600 and -400 with a budget of 500 become 300 and -200, which keeps the direction. Truncating
// goes towards 0, so rounding can't exceed either limit.
Pair StabiliserModel::CodesFor(Pair place, bool boost, int budget) const {
    const auto most = static_cast<float>(boost ? fullScale : usualLimit_);
    const Pair wanted = toCodes_ * place;
    Pair codes = {std::trunc(limit(wanted.x, -most, most)),
                  std::trunc(limit(wanted.y, -most, most))};
    const float sum = std::fabs(codes.x) + std::fabs(codes.y);
    // For a budget of 0 or more this also catches a sum of 0 before the division.
    if (sum <= static_cast<float>(budget)) return codes;
    const float share = static_cast<float>(budget) / sum;
    return {std::trunc(codes.x * share), std::trunc(codes.y * share)};
}

} // namespace focus
