/*
 * Turns the counts of two sensors into one lens height, after taking off what the stabiliser, the
 * focus coil and a shift since the factory add to them. Calibrate() loads both sides and has to
 * come before Correct(), which derives the stabiliser's terms from what was stored. Recalibrate()
 * sets the shifts that HeightOf() subtracts, and both rely on Factory() for the bare conversion.
 */
#include "camera/drivers/FOCUS/position/TwoSensorModel.h"

#include "arch/saturate.h"

#include <numbers>

namespace focus {

namespace {

constexpr float q8 = 0x1p-8f, q15 = 0x1p-15f;

// The two couplings to the stabiliser's drive go to places 6 and 7, where field_of() and Correct()
// look for them.
sApsGaldrinCalData set_of(const std::int16_t (&terms)[6], std::int16_t b1, std::int16_t b2) {
    return {{terms[0], terms[1], terms[2], terms[3], terms[4], terms[5], b1, b2}};
}

} // namespace

float field_of(const sApsGaldrinCalData& neutral, const sApsGaldrinCalData& macro, float share,
               const PositionModel::Surroundings& around) {
    const auto term = [&](std::size_t i) {
        const float low = neutral.coefficient[i], high = macro.coefficient[i];
        // Cut to whole numbers towards 0: halfway from 10 to 15 gives 12, from -10 to -15 gives
        // -12. A share of 0 gives the neutral term.
        return std::trunc(low + share * (high - low));
    };
    const Influence influence = {q8 * term(1), q15 * term(2), q8 * term(3), q15 * term(4),
                                 q15 * term(5)};
    // The drive's part comes from the neutral set whatever the share is; only the terms of the
    // place are blended.
    return influence.at(around.x, around.y) +
           q15 * static_cast<float>(neutral.coefficient[6] * around.driveX) +
           q15 * static_cast<float>(neutral.coefficient[7] * around.driveY);
}

void TwoSensorModel::Calibrate(const sApsCalData& data) {
    const auto calibrate = [](Side& side, const sApsSensorModel& sensor,
                              const sApsGaldrinCalData& neutral, const sApsGaldrinCalData& macro,
                              float coilAtLow, float coilAtHigh) {
        side.table.Calibrate(sensor);
        side.measured[0] = side.stabiliser[0] = neutral;
        side.measured[1] = side.stabiliser[1] = macro;
        side.coilAtLow = coilAtLow;
        side.coilAtHigh = coilAtHigh;
    };
    calibrate(west_, data.APS_West,
              set_of(data.W_ois_inter_c, data.W_B1_emCoupling, data.W_B2_emCoupling),
              set_of(data.W_ois_inter_macro_c, data.unnamed140[0], data.unnamed140[1]),
              data.w_Bz_emCoupling_n, data.w_Bz_emCoupling_p);
    calibrate(east_, data.APS_East,
              set_of(data.E_ois_inter_c, data.E_B1_emCoupling, data.E_B2_emCoupling),
              set_of(data.E_ois_inter_macro_c, data.unnamed156[0], data.unnamed156[1]),
              data.e_Bz_emCoupling_n, data.e_Bz_emCoupling_p);
    current_ = Cubic::of(data.aps_vcm_c);
    // While this is false, FieldOfStabiliser() puts 0 in place of the share, and the macro set has
    // no effect.
    atTwoHeights_ = (data.apsCalibrationOption & chip_.twoHeights) != 0;
}

void TwoSensorModel::Correct(const sOisCalData& data) {
    // Codes a µm along X and Y, of each coil.
    const float fudge = data.calFudgeFactor != 0 ? data.calFudgeFactor : 1;
    const float x = fudge * data.micronsToB[0] / 256, y = fudge * data.micronsToB[1] / 256;
    // Both angles count from X, so a second axis exactly at right angles gives 0 here. If along is
    // 0 too, the sines vanish: b1 then corrects only term 1, and b2 only term 3.
    const float across = data.radiansFromXtoB[1] - std::numbers::pi_v<float> / 2;
    const float along = data.radiansFromXtoB[0];
    const auto correct = [](std::int16_t& term, float b1, float b2) {
        // The couplings have 15 fraction bits and these terms 8, so the sum is divided by 128: a
        // b1 of 256 at 5 codes a µm takes 10 off the term. Saturating keeps a large correction
        // from wrapping round in 16 bits.
        term = arch::saturate<std::int16_t>(static_cast<float>(term) - (b1 + b2) * q15 / q8);
    };
    for (Side* const side : {&west_, &east_})
        for (std::size_t i = 0; i < 2; ++i) {
            // Starting from the measured set lets a repeated call replace the last correction
            // instead of adding to it.
            sApsGaldrinCalData& it = side->stabiliser[i] = side->measured[i];
            const float b1 = it.coefficient[6], b2 = it.coefficient[7];
            correct(it.coefficient[1], b1 * std::cos(across) * x, -b2 * std::sin(along) * y);
            correct(it.coefficient[3], b1 * std::sin(across) * x, b2 * std::cos(along) * y);
        }
}

void TwoSensorModel::SetDrifts(std::int16_t west, std::int16_t east) {
    west_.table.SetDrift(west);
    east_.table.SetDrift(east);
}

TwoSensorModel::Sensors TwoSensorModel::FieldOfStabiliser(const PositionModel::Surroundings& around,
                                                          float share) const {
    const auto field = [&](const Side& side) {
        return field_of(side.stabiliser[0], side.stabiliser[1], atTwoHeights_ ? share : 0, around);
    };
    return {field(west_), field(east_)};
}

void TwoSensorModel::Recalibrate(Sensors factory, float factoryTemperature, Sensors now,
                                 float temperature, const PositionModel::Surroundings& around,
                                 float share) {
    // With both places at 0 nothing is taken off, not even the drive's part.
    const bool isStabilised = around.x != 0 || around.y != 0;
    const Sensors field = isStabilised ? FieldOfStabiliser(around, share) : Sensors{};
    // Factory() leaves out shifts_, so an earlier result doesn't leak into the new one. Each pair
    // of counts goes in with its own temperature, and the comparison uses the counts at
    // calibration, so that a change of temperature isn't taken for a shift.
    const Reading before = Factory(factory, factoryTemperature),
                  after = Factory({now.west - field.west, now.east - field.east}, temperature);
    // Now minus factory, because HeightOf() subtracts it: 100 then and 103 now give 3.
    shifts_ = {after.countsAtCalibration.west - before.countsAtCalibration.west,
               after.countsAtCalibration.east - before.countsAtCalibration.east};
}

/// More or less than when the coil held the lens at its height in the factory.
float TwoSensorModel::FieldOfCoil(const Side& side,
                                  const PositionModel::Surroundings& around) const {
    const auto field = [&](float code) {
        return code * chip_.coupling.blend(side.coilAtLow, side.coilAtHigh, code);
    };
    // The difference is 0 when the code is just what the curve asks for at around.height. The
    // curve gives mA, hence the factor to codes. The caller has to supply that height, since this
    // runs before the new one is known.
    return field(static_cast<float>(around.code)) -
           field(current_.at(around.height) * chip_.codesPerMilliampere);
}

TwoSensorModel::Reading TwoSensorModel::Factory(Sensors counts, float temperature) const {
    const SensorTable::Reading west = west_.table.HeightOf(counts.west, temperature);
    const SensorTable::Reading east = east_.table.HeightOf(counts.east, temperature);
    // Both sides weigh the same: 100 and 104 µm give 102, so an error in one sensor enters by
    // half.
    return {.height = (west.height + east.height) / 2,
            .stabiliser = {},
            .coil = {},
            .counts = {west.counts, east.counts},
            .countsAtCalibration = {west.countsAtCalibration, east.countsAtCalibration},
            .heights = {west.height, east.height}};
}

TwoSensorModel::Reading TwoSensorModel::HeightOf(Sensors counts, float temperature,
                                                 const PositionModel::Surroundings& around,
                                                 float share) const {
    const Sensors field = FieldOfStabiliser(around, share);
    const Sensors coil = {FieldOfCoil(west_, around), FieldOfCoil(east_, around)};
    // Everything that disturbs comes off the counts before the tables turn them into µm. Factory()
    // leaves both fields at 0, so they are filled in afterwards.
    Reading it = Factory({counts.west - shifts_.west - field.west - coil.west,
                          counts.east - shifts_.east - field.east - coil.east},
                         temperature);
    it.stabiliser = field;
    it.coil = coil;
    return it;
}

} // namespace focus
