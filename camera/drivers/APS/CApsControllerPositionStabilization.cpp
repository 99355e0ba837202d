/*
 * Runs a state-space controller: each sample, run steps the memory with reference, measurement and
 * gravity and returns the drive. The matrices are either copied from the version's row or designed
 * by setF0 from gains interpolated at the lens's resonance. setGravitySag repeats that design with
 * a new sag, and neither call changes a controller with fixed matrices.
 */
#include "camera/drivers/APS/CApsControllerPositionStabilization.h"

#include "camera/drivers/APS/controller_tables.h"
#include "camera/numerics/plant.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float period = 0.001f;

/// Exactly at a row, and anywhere beyond the first or last one, that row's.
GainPoint gains_at(std::span<const GainPoint> rows, float hertz) {
    // Staying 0.1 Hz inside the ends means that the search finds a row and that high[-1] exists.
    // Rows must ascend, and a NaN must not get here.
    const float at = std::clamp(hertz, rows.front().hertz + 0.1f, rows.back().hertz - 0.1f);
    const GainPoint* const high = std::ranges::find_if(rows.subspan(1), [&](const GainPoint& it) {
                                      return at <= it.hertz;
                                  }).base();
    const GainPoint& low = high[-1];
    // Between rows at 60 and 80 Hz, 65 Hz gives a share of 5 / 20 = 0.25.
    const float share = (at - low.hertz) / (high->hertz - low.hertz);
    const auto between = [&](float a, float b) { return a + share * (b - a); };
    GainPoint result = {at, {}, {}};
    std::ranges::transform(low.estimate, high->estimate, result.estimate, between);
    std::ranges::transform(low.feedback, high->feedback, result.feedback, between);
    return result;
}

} // namespace

// clang-format off
constinit const CApsControllerPositionStabilization::Row CApsControllerPositionStabilization::rows[] = {
    { 0, "ApsControllerDZ", &aps::v0},
    { 3, "ApsControllerJW", &aps::v3},
    { 4, "ApsControllerJWv04", &aps::v4},
    { 5, "APS_DZ_HighFreq", &aps::v5},
    { 6, "75hz notch 145 160", &aps::v6},
    { 7, "85hz notch 150 190", &aps::v7, {}, 0, 0, 0, aps::v7_at_rest},
    { 8, "FQ controller 01", nullptr, aps::q3x, 20},
    { 9, "CX controller 01", nullptr, aps::q3x, 20},
    {10, "BV controller 01", nullptr, aps::q3x, 20},
    {11, "PV controller 01", nullptr, aps::q3x, 20},
    {12, "Q5x Controller: MTM", nullptr, aps::q5x_mtm, 0.9f, 40},
    {13, "Q5x Controller: ALPS", nullptr, aps::q5x_alps, 0.6f, 40},
    {14, "Q5x Controller: ALPS Low Q", &aps::v14},
    {15, "Q5x Controller ALPS+MTM: C4.0", &aps::v15},
    {16, "Q5x Controller ALPS+MTM: C4.1 w/ inner-loop", &aps::v16, {}, 0, 0, 3.7737999f},
    {17, "Q5x Controller CX-P: C4.1 w/ inner-loop", nullptr, aps::q5x_cx, 1, 40, 3.7737999f},
};
// clang-format on

const CApsControllerPositionStabilization::Row*
CApsControllerPositionStabilization::Find(eAbsolutePositionSystemController version) {
    const auto row = std::ranges::find(rows, version, &Row::version);
    return row != std::end(rows) ? row : nullptr;
}

CApsControllerPositionStabilization::CApsControllerPositionStabilization(const Row& row)
    : row_(row), sag_(row.sag) {
    // Without fixed matrices, setF0(0) designs for the first row's resonance, so run works before
    // the module's is known.
    if (row.matrices != nullptr)
        matrices_ = *row.matrices;
    else
        setF0(0);
}

float CApsControllerPositionStabilization::run(float reference, float measurement) {
    // Gravity counts as the change from a lens that looks up: 0 there, -2 * 256 when it looks
    // down.
    const float inputs[] = {reference, measurement, gravity_ * 256};
    return memory_.Step(matrices_, inputs) - offset_;
}

void CApsControllerPositionStabilization::reset() {
    memory_ = {};
    offset_ = 0;
}

void CApsControllerPositionStabilization::init(float position) {
    if (row_.atRest == nullptr) return;
    std::transform(row_.atRest, row_.atRest + matrices_.order, memory_.x,
                   [&](float share) { return share * position; });
    // The drive that this state gives. Taking it off in run makes the drive start from about 0
    // after init.
    offset_ = blaslite::dot(matrices_.order, matrices_.c, memory_.x);
}

void CApsControllerPositionStabilization::setF0(float hertz) {
    if (row_.matrices != nullptr) return;
    // A module may not know its resonance.
    const float first = row_.gains.front().hertz;
    // Written as a negation so that NaN is caught too.
    if (!(hertz > 0) || !std::isfinite(hertz)) hertz = first;
    hertz_ = hertz;

    sStateSpace2nd lens;
    // Quality becomes damping: 20 gives 0.5 / 20 = 0.025.
    C2dReso2ndOrderModel(hertz, 0.5f / row_.quality, period, &lens);
    // In a and b below, the columns come one after another. The drive's row in a equals c, so the
    // third state repeats what run returned, and the fourth adds up period * (reference -
    // measurement).
    const auto [_, l, k] = gains_at(row_.gains, hertz);
    // The estimated place and speed, the last drive, and the integrated error.
    matrices_ = {.order = 4,
                 .inputs = 3,
                 .a = {lens.a11 - l[0], lens.a21 - l[1], k[0], 0, //
                       lens.a12, lens.a22, k[1], 0,               //
                       lens.b1, lens.b2, k[2], 0,                 //
                       0, 0, k[3], 1},
                 .b = {0, 0, 0, period,        //
                       l[0], l[1], 0, -period, //
                       lens.b1 * sag_, lens.b2 * sag_, 0, 0},
                 .c = {k[0], k[1], k[2], k[3]}};
}

void CApsControllerPositionStabilization::setGravitySag(float micrometres) {
    if (row_.matrices != nullptr || !(std::abs(micrometres) > 0) || !std::isfinite(micrometres))
        return;
    sag_ = std::abs(micrometres);
    // hertz_ is the value that setF0 settled on, so the sag may come before or after the
    // resonance.
    setF0(hertz_);
}

sInnerLoopParams CApsControllerPositionStabilization::getInnerLoopParams() const {
    return row_.innerLoopGain != 0 ? innerLoop(row_.innerLoopGain) : sInnerLoopParams{};
}
