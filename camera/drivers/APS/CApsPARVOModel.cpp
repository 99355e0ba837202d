/*
 * Turns a module's measured creep times, weights and qualities into the coefficients of a
 * resonance with two creep terms. setCalibration builds a low and a high set, which hold reference
 * values and their slopes over temperature. setTemperature works out the present values of both
 * sets, and useTemperature interpolates between them by height and returns the model. A new
 * temperature therefore shows in the model only after the next useTemperature.
 */
#include "camera/drivers/APS/CApsPARVOModel.h"

#include "camera/numerics/filter_design.h"
#include "camera/records/lens/focus_calibration.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float creep_period = 0.001f;
constexpr float slowest_pole = 0.9999f;

constexpr CApsPARVOModel::Slopes usual_slopes = {
    {{0, 0}, {0.00035986f, -0.028385f}, {0.00020883f, -0.017658f}}};
constexpr CApsPARVOModel::Row rows[] = {
    {18, usual_slopes, usual_slopes},
    {19,
     usual_slopes,
     {{{5.3643042e-05f, 0.01584727f},
       {9.0905502e-05f, -0.01374362f},
       {0.00013385181f, -0.01644651f}}}},
    {20,
     usual_slopes,
     {{{-5.1007552e-05f, 0.0119716f},
       {3.100649e-05f, -0.01536034f},
       {5.8389542e-05f, -0.01592012f}}}},
};

/// The height at which the coil has a code of eleven bits.
float height_of(const sApsCalData& data, int code, float more) {
    // Code 1024 stands for no current, and code 2047 for 1023 * 300 / 2047 = 149.9 mA, before
    // `more` is added.
    const float milliamperes = static_cast<float>(code - 1024) * (300.0f / 2047) + more;
    const float(&c)[4] = data.aps_vcm_c_ummA;
    return c[0] + milliamperes * (c[1] + milliamperes * (c[2] + milliamperes * c[3]));
}

} // namespace

// A quality of 0 in the calibration makes zeta infinite, and NaN fails the comparisons, so neither
// passes.
bool parvoModel_t::IsResonance() const {
    return f0 > 0 && zeta > 0 && std::isfinite(f0) && std::isfinite(zeta);
}

const CApsPARVOModel::Row* CApsPARVOModel::Find(std::uint32_t version) {
    const auto row = std::ranges::find(rows, version, &Row::version);
    return row != std::end(rows) ? row : nullptr;
}

// The row is kept by reference; those from Find lie in the static table. Until setCalibration, f0
// is 0 and the model is no resonance.
CApsPARVOModel::CApsPARVOModel(const Row& row) : row_(row) {
    model_.creepGain1 = 1.39582407f;
    model_.creepPole1 = 0.57983196f;
    model_.creepGain2 = 0.15248869f;
    model_.creepPole2 = 0.9706856f;
}

/// `creep` has both times, then both weights.
CApsPARVOModel::Values CApsPARVOModel::values(float quality, const float (&creep)[4]) {
    // A term without a time or a weight is left out.
    const auto term = [](float time, float weight) {
        sLeadCoeff filter = {};
        if (time > 0 && std::isfinite(time) && std::isfinite(weight))
            GetAntidampingLeadFilterCoeffs(weight, time, creep_period, &filter);
        return filter;
    };
    const sLeadCoeff first = term(creep[0], creep[2]), second = term(creep[1], creep[3]);
    return {{quality, first.k, second.k}, first.a, second.a};
}

void CApsPARVOModel::setCalibration(const sApsCalData& data) {
    const sApsViscoElastic &cold = data.ViscoElasticLowTemp, &warm = data.ViscoElasticHighTemp;
    const auto mixed = [&](float share, float(&creep)[4]) {
        const auto mix = [&](float a, float b) { return (1 - share) * a + share * b; };
        creep[0] = mix(cold.Tau1, warm.Tau1);
        creep[1] = mix(cold.Tau2, warm.Tau2);
        creep[2] = mix(cold.Rho1, warm.Rho1);
        creep[3] = mix(cold.Rho2, warm.Rho2);
        return mix(cold.Temp, warm.Temp);
    };
    twoSets_ = data.ApsViscoElasticEnable != 0 && data.ApsViscoElasticValid != 0;
    model_.f0 = twoSets_ ? data.AFResFrequencyHTemp : data.AFResFrequency;
    model_.zeta = 0.5f / (twoSets_ ? data.AFResFrequencyQHTemp : 3 * data.AFResFrequencyQ);
    zA_ = height_of(data, data.infUpPeak, 20);
    zB_ = height_of(data, data.mcupPeak, 0);

    low_ = {};
    float creep[4];
    if (data.ApsViscoElasticEnable != 0) {
        // Without a valid pair, the one set lies a tenth of the way from cold to warm: records of
        // 30 and 55 °C give 32.5 °C.
        low_.celsius = mixed(twoSets_ ? 0.0f : 0.1f, creep);
    } else {
        // The parabolas below are held to this range: a saddle of 0.5 counts as 0.65 and gives
        // weights of about 1.67 and 0.057.
        const float x = std::clamp(data.AFResFrequencyQSaddle, 0.65f, 1.1f);
        low_.celsius = 30;
        creep[0] = 0.0016649445f;
        creep[1] = 0.04386676f;
        creep[2] = 5.712956f * x - 5.1172104f * x * x + 0.12113388f;
        creep[3] = 3.2132232f * x - 2.0058827f * x * x - 1.184482f;
    }
    // Going back through zeta keeps the factor 3 of the one-set case.
    const float quality = 0.5f / model_.zeta;
    low_.reference = values(quality, creep);
    low_.Calibrate(twoSets_ ? row_.twoSets : row_.oneSet, twoSets_);
    high_ = low_;
    if (twoSets_) {
        high_.celsius = mixed(1, creep);
        high_.reference = values(quality, creep);
        high_.Calibrate(row_.twoSets, true);
    }

    // Until it is asked for a height, the model lies between both sets.
    mixed(0.5f, creep);
    const Values middle = values(quality, creep);
    model_.creepGain1 = middle.scaled[1];
    model_.creepGain2 = middle.scaled[2];
    model_.creepPole1 = middle.pole1;
    model_.creepPole2 = middle.pole2;
    setTemperature(high_.celsius);
}

/// The slopes are known around 30 °C; from here on they are those around the calibration's.
void CApsPARVOModel::Set::Calibrate(const Slopes& around30, bool qualityChanges) {
    const float rise = celsius - 30;
    current = reference;
    slopes = around30;
    // Where the quality is skipped, at30[0] stays 0 from the cleared set, so Warm leaves the
    // quality as it is.
    for (unsigned i = qualityChanges ? 0 : 1; i < slopes.size(); ++i) {
        auto& [square, linear] = slopes[i];
        at30[i] = reference.scaled[i] / (1 + square * rise * rise + linear * rise);
        // With r = rise, s(r+d)² + l(r+d) exceeds its value at d = 0 by sd² + (l + 2sr)d, hence
        // the new linear part.
        linear += 2 * square * rise;
    }
    const auto turn = [this](unsigned i) {
        // The parabolas of both gains open upwards, so beyond this rise a gain would grow again.
        // The usual slopes turn 39.4 and 42.3 degrees above 30 °C; a set calibrated beyond the
        // turn gets 0.
        return std::max(0.0f, -slopes[i].linear / (2 * slopes[i].square));
    };
    mostRise = std::min(turn(1), turn(2));
}

void CApsPARVOModel::Set::Warm(float to) {
    // Only warming is limited. The sum starts from the reference, so repeated calls do not add up.
    const float rise = std::min(to - celsius, mostRise);
    for (unsigned i = 0; i < slopes.size(); ++i)
        current.scaled[i] = reference.scaled[i] +
                            at30[i] * (slopes[i].square * rise * rise + slopes[i].linear * rise);
}

void CApsPARVOModel::setTemperature(float celsius) {
    low_.Warm(celsius);
    high_.Warm(celsius);
}

parvoModel_t CApsPARVOModel::useTemperature(float height) {
    const auto &low = low_.current, &high = high_.current;
    float share = 0;
    if (twoSets_) {
        // A module whose two heights are one has only the first set.
        if (zA_ != zB_) share = std::max(0.0f, (height - zA_) / (zB_ - zA_));
        model_.zeta = 0.5f / low.scaled[0];
    }
    const auto between = [&](float a, float b) { return a + share * (b - a); };
    // Far beyond the second height a pole must still fade.
    const auto pole = [&](float a, float b) { return std::min(between(a, b), slowest_pole); };
    const float quality = low_.reference.scaled[0];
    // The ratio follows the low set alone, and a calibrated quality of 0 yields 1 instead of a
    // division by zero.
    model_.gainRatio = quality > 0 ? low.scaled[0] / quality : 1;
    model_.creepGain1 = between(low.scaled[1], high.scaled[1]);
    model_.creepPole1 = pole(low.pole1, high.pole1);
    model_.creepGain2 = between(low.scaled[2], high.scaled[2]);
    model_.creepPole2 = pole(low.pole2, high.pole2);
    model_.zPos = height;
    return model_;
}
