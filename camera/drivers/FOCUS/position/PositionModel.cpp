/*
 * Turns sensor counts into lens heights and derives the ranges in which to search. Calibrate finds
 * the sensor's curve, then the rest position and coil, then the coupling, then the stops; each
 * step reads what the ones before left. Search follows once the allowed codes are known. Live
 * readings and the factory's own go through the same HeightOf, so stops and measurements can be
 * compared, while Disturb tells how many counts come from something other than the lens.
 */
#include "camera/drivers/FOCUS/position/PositionModel.h"

#include <algorithm>
#include <bit>

namespace focus {

namespace {

constexpr float full_reverse = -1022; // codes

// Heights in the record have 8 fraction bits: 5120 is 20 µm.
float z(float raw) { return raw / 256; }

// Term 0 is left out because it is no coefficient: FindRest reads it as the counts at which the
// set was measured.
Influence influence_of(const float (&c)[6]) { return {c[1], c[2], c[3], c[4], c[5]}; }

/// How much flatter the linear scale is near a stop than the laser says.
float scale(float linearEnd, float linearStop, float laserEnd, float stop) {
    // Linear ends 10 and 40 against laser heights 20 and 60 give 30 / 40 = 0.75. A missing laser
    // height, no length or opposite directions give 1, which leaves margins as they are.
    const float length = laserEnd - stop;
    if (laserEnd == 0 || length == 0 || (linearEnd - linearStop) / length <= 0) return 1;
    return std::min((linearEnd - linearStop) / length, 2.0f);
}

struct Point {
    float height, counts;
};
/// Between three points, from a stop inwards.
float counts_at(float height, Point stop, Point full, Point end) {
    // Without a middle point the outer segment runs all the way from the stop to the end.
    if (full.height == 0 && full.counts == 0) full = end;
    // Multiplying by the direction lets one test serve both ends. For a top stop at 250, a middle
    // at 230 and an end at 200, height 240 gives 10 * -50, which is negative, so it lies in the
    // outer segment.
    const bool inner = (height - full.height) * (end.height - stop.height) >= 0;
    const Point& from = inner ? full : stop;
    const Point& to = inner ? end : full;
    if (from.height == to.height) return to.counts;
    // The share is held to 0..1, so a height outside gets the counts of the nearest point instead
    // of an extrapolation.
    const float share = limit((height - from.height) / (to.height - from.height), 0.0f, 1.0f);
    return from.counts + share * (to.counts - from.counts);
}

} // namespace

// An unknown project gets the last row, so the table must have at least one and its last row must
// suit as the default.
const Module& module_of(const PositionChip& chip, std::uint8_t project) {
    const auto found = std::ranges::find(chip.modules, project, &Module::project);
    return found != chip.modules.end() ? *found : chip.modules.back();
}

void PositionModel::Calibrate(const sApsCalData& data) {
    // This is a copy of its own, as FindRest writes a curve back into it.
    data_ = data;
    module_ = &module_of(chip_, data.CameraProject);
    const unsigned signs = data.ApsSectionFlags & 3u;
    const bool early = chip_.earlyModulesSubtract && data.CameraProject == 25 &&
                       data.ProjectVersion == 0x0F && data.CameraBuild == 0x40 &&
                       data.ConfigNumber >= 1 && data.ConfigNumber <= 3;
    // The halves are added if both sign bits agree (0 or 3). A single set bit, an early module or
    // a subtracting chip rules that out.
    sums_ = (signs == 0 || signs == 3) && !early && !chip_.subtractsHalves;
    moveGain_ = chip_.laterFields && data.useCalGain != 0 ? data.calGain : 1;

    const bool tele = module_->camera == Camera::tele;
    influence_[0] = influence_of(tele ? data.ois_inter_tele_c : data.ois_inter_c);
    influence_[1] = influence_of(tele ? data.ois_inter_tele_c_M : data.ois_inter_c_M);
    const auto measured = [](const float(&c)[6]) {
        return std::any_of(c + 1, std::end(c), [](float term) { return term != 0; });
    };
    // A chip with a mask for two heights needs the record to set one of its bits; a mask of 0
    // means blending always. Otherwise InfluenceBetween keeps the share at 0.
    blendsInfluence_ = chip_.twoHeights == 0 || (data.apsCalibrationOption & chip_.twoHeights) != 0;
    // Without a mask, one nonzero coefficient at the upper height, for either lens, shows that the
    // influence was measured.
    hasInfluence_ = module_->camera != Camera::other &&
                    (chip_.twoHeights != 0 || measured(data.ois_inter_c_M) ||
                     measured(data.ois_inter_tele_c_M));
    nominal_ = module_->camera == Camera::wide ? chip_.wideCoupling : chip_.coupling;
    effective_ = nominal_;

    FindSensor();
    FindRest();
    // Gravity 1 makes the sag 0. This needs the coil from FindRest, and FindStops needs the
    // coupling that it sets.
    Follow(1, true);
    FindStops();
}

float PositionModel::MeasuredNeutral() const {
    // The long holds the bits of a float, so they are taken over unchanged; a numeric conversion
    // would give another temperature.
    return FactoryHeight(static_cast<std::int16_t>(data_.ApsReservedWord),
                         std::bit_cast<float>(data_.ApsReservedLong));
}

void PositionModel::FindSensor() {
    const float(&c)[6] = data_.APS_Delta_C;
    const float(&a)[5] = data_.APS_Delta_A;
    const bool bends = chip_.bendsMore;
    toHeight_ = {{c[0], c[1], c[2], bends ? c[3] : 0}};
    // Without bendsMore only the first two terms count, and the others are set to 0 so that
    // nothing stays from an earlier calibration.
    for (std::size_t i = 0; i < std::size(fading_); ++i)
        fading_[i] = bends || i < 2 ? data_.rho_Delta * a[i] : 0;
    drift_[0] = data_.beta_Delta;
    drift_[1] = bends ? data_.d2_Delta : 0;
    hasScale_ = data_.APS_Lin_C[1] != 0;
}

/// A sensor without a linear scale has its heights.
float PositionModel::OnScale(float counts) const {
    return hasScale_ ? data_.APS_Lin_C[0] + data_.APS_Lin_C[1] * counts : toHeight_.at(counts);
}

// Finds the neutral height and half the sag, then sets up the coil with them. FindSensor must have
// run, because the measured heights come from Factory.
void PositionModel::FindRest() {
    const bool tele = module_->camera == Camera::tele;
    if (module_->camera != Camera::other) {
        const float lower = (tele ? data_.ois_inter_tele_c : data_.ois_inter_c)[0];
        const float upper = (tele ? data_.ois_inter_tele_c_M : data_.ois_inter_c_M)[0];
        // Passing the calibration's own temperature makes the warming 0, so no temperature term
        // enters these two heights.
        measuredAt_[0] = Factory(lower, data_.ApsInitialTemp_Delta).height;
        measuredAt_[1] = Factory(upper, data_.ApsInitialTemp_Delta).height;
    }
    const float(&heights)[4] = data_.aps_vcm_c_ummA;
    const bool hasCurve = heights[0] != 0 || heights[1] != 0;
    // The first source that applies wins: the coil's curve, the recorded position, the measured
    // neutral, and last the height of the lower stabiliser measurement.
    const float rest = chip_.restsWhereCoilSays && hasCurve ? heights[0]
                       : data_.pAps_B_zPos != 0             ? data_.pAps_B_zPos
                       : chip_.measuresNeutral              ? MeasuredNeutral()
                                                            : measuredAt_[0];
    // The record has the whole sag, with either sign: -86 becomes 43.
    halfSag_ = data_.VCMSag_um != 0 ? std::fabs(data_.VCMSag_um) / 2 : chip_.usualHalfSag;
    // The line is written into the record as well, so users of Data() see the curve that the coil
    // works with.
    if (!hasCurve) {
        data_.aps_vcm_c_ummA[0] = rest;
        data_.aps_vcm_c_ummA[1] = data_.vcmSensitivity;
    }
    coil_.Calibrate(chip_, data_, rest, halfSag_);
    std::copy_n(coil_.AroundNeutral().c, 4, data_.aps_vcm_d_Delta);
}

void PositionModel::Follow(float gravity, bool tracksStops) {
    // Starting from the nominal range each time keeps repeated calls from adding one sag to
    // another.
    effective_ = nominal_;
    if (!tracksStops || !chip_.couplingFollowsStops) return;
    const float sag = coil_.Sag(gravity);
    // Both ends move by the same sag. An end that wasn't measured, 0, moves from its nominal
    // place.
    effective_.low =
        sag + (data_.Bottom_endStop_DAC != 0 ? data_.Bottom_endStop_DAC : nominal_.low);
    effective_.high = sag + (data_.Top_endStop_DAC != 0 ? data_.Top_endStop_DAC : nominal_.high);
}

PositionModel::Reading PositionModel::AtBottomStop(std::uint8_t undriven) const {
    // The two drives are averaged as integers before the zero code is taken off: 200 and 301 give
    // 250, less the zero code.
    const int pressed = (static_cast<std::int16_t>(data_.endStopDriveA) +
                         static_cast<std::int16_t>(data_.endStopDriveB)) /
                            2 -
                        chip_.zeroCode;
    const bool isDriven = (data_.apsCalibrationOption & undriven) == 0;
    // The coil's own field adds coupling times code to the reading. It comes off before the
    // conversion, or the stop would seem to lie elsewhere.
    const float coil = isDriven ? CouplingAt(pressed) * pressed : 0;
    return Factory(data_.endstop_MI_Delta - coil, data_.endstop_APS_Delta_temp);
}

void PositionModel::FindStops() {
    // These two readings keep the coil's share, unlike the one from AtBottomStop below.
    // LinearByScale compares them with other factory readings converted in the same way.
    const Reading bottom = Factory(data_.endstop_MI_Delta, data_.endstop_APS_Delta_temp);
    const Reading top =
        Factory(static_cast<std::int16_t>(data_.topEndStopRaw), data_.topEndStopTemp);
    linearBottomStop_ = bottom.linear;
    linearTopStop_ = top.linear;
    // Calibrate may run again, so limits from an earlier record have to go first.
    stopCounts_.reset();
    // Counts may fall as the height rises, hence the sorting: limit needs the lower bound first.
    if (chip_.laterFields && data_.useHybridZFeedback != 0)
        stopCounts_ = {std::min(bottom.countsAtCalibration, top.countsAtCalibration),
                       std::max(bottom.countsAtCalibration, top.countsAtCalibration)};

    const Reading pressed = AtBottomStop(chip_.undrivenStop);
    bottomStop_ = pressed.height;
    // The distance in codes from the measured bottom stop to full reverse. Its inverse is 0 if
    // there is none, which drops the sag's part.
    const float sag = coil_.FullSag(), reverse = full_reverse - data_.Bottom_endStop_DAC;
    const float perCode = reverse != 0 ? 1 / reverse : 0;
    if (chip_.laterFields && data_.bottomStopRawAlt != 0) {
        const float at = static_cast<std::int16_t>(data_.bottomStopRawAlt) -
                         CouplingAt(full_reverse) * full_reverse;
        const float counts = Factory(at, data_.endstop_APS_Delta_temp).countsAtCalibration;
        stopFacingUp_ = OnScale(counts);
        // Two readings at different codes show how the stop yields a code. With counts 500 at full
        // reverse, 480 pressed, a sag of -100 and a reverse of -822, the stop facing down is at
        // 500 - 2.4 = 497.6 counts.
        stopFacingDown_ = OnScale(counts - sag * (counts - pressed.countsAtCalibration) * perCode);
        return;
    }
    const float(&c)[6] = data_.APS_Delta_C;
    const float height = chip_.laterFields ? bottomStop_ - data_.aps_bottomEndStop_zPos : 0;
    const float bent = sag * data_.aps_bottomEndStop_zPos * perCode;
    // Goes back from a height to counts through the quadratic part of the sensor's curve, then
    // onto the linear scale. Only with laterFields does the height differ from 0: by what the
    // sensor and the record disagree about the bottom stop.
    stopFacingUp_ = OnScale(quadratic_root(c[0] - height, c[1], c[2]));
    stopFacingDown_ = OnScale(quadratic_root(c[0] - height - bent, c[1], c[2]));
}

// Sets both ranges in order: the open loop's from codes, held off the stops, then the linear one,
// which may be derived from it. Calibrate must have run, and a new calibration or window needs
// another call.
void PositionModel::Search(const CodeWindow& window) {
    constexpr float above_bottom_stop = 15;
    const auto height = [this](int code, float gravity) {
        // The codes given here have no current at 1024, while the coil model takes signed ones.
        return coil_.HeightOf(code - 1024, gravity).height;
    };
    // Here the factory's two readings are the range for both loops, without margins and without
    // regard to the stops.
    if (chip_.searchAsMeasured) {
        const auto end = [this](std::uint16_t counts, float temperature) {
            return FactoryHeight(static_cast<std::int16_t>(counts), temperature);
        };
        openLoop_ = linear_ = {end(data_.linearBottomRaw, data_.linearBottomTemp),
                               end(data_.linearTopRaw, data_.linearTopTemp)};
        return;
    }
    const float bottom = z(data_.linear_zLaser_BottomLin), top = z(data_.linear_zLaser_TopLin);
    if (chip_.searchByLimits) {
        openLoop_ = {height(window.min, -1) - chip_.beyondInfinity,
                     height(window.max, 1) + chip_.beyondMacro};
        // A laser height can only widen the range, never narrow it; 0 means that there is none.
        if (bottom != 0) openLoop_.bottom = std::min(openLoop_.bottom, bottom - 25);
        if (top != 0) openLoop_.top = std::max(openLoop_.top, top + 30);
    } else {
        // Infinity may be lowest in either pose, so the lower of the two heights counts before the
        // margin is taken off.
        openLoop_ = {std::min(height(data_.infdPeak, -1), height(window.infinity, 1)) -
                         chip_.beyondInfinity,
                     height(data_.mcupPeak, 1) + chip_.beyondMacro};
    }
    // This comes after the margins so that they can't push the range into a stop.
    if (const auto stops = stops_of(data_)) {
        openLoop_.bottom = std::max(openLoop_.bottom, stops->bottom + above_bottom_stop);
        openLoop_.top = std::min(openLoop_.top, stops->top - chip_.belowTopStop);
    }
    // Must stay last, as two of the three choices read the finished openLoop_.
    if (!chip_.searchByLimits)
        linear_ = LinearByScale();
    else
        linear_ = stopCounts_ ? openLoop_ : LinearByCounts();
}

// Widens the factory's readings on the linear scale by the chip's margins, which are in µm and so
// are first multiplied by the scale near each stop.
PositionModel::Range PositionModel::LinearByScale() const {
    constexpr float highest_bottom = 45, clear_of_bottom = 15;
    const auto linear = [this](std::uint16_t counts, float temperature) {
        return Factory(static_cast<std::int16_t>(counts), temperature).linear;
    };
    const float bottom = linear(data_.linearBottomRaw, data_.linearBottomTemp);
    const float top = linear(data_.linearTopRaw, data_.linearTopTemp);
    const float laserBottom = z(data_.linear_zLaser_BottomLin),
                laserTop = z(data_.linear_zLaser_TopLin);
    const float low = scale(bottom, linearBottomStop_, laserBottom, data_.aps_bottomEndStop_zPos);
    // Older memories don't say where the upper stop is.
    const bool hasTopStop = stops_of(data_).has_value();
    const float high =
        hasTopStop ? scale(top, linearTopStop_, laserTop, data_.aps_topEndStop_zPos) : 1;
    // A bottom of 50 counts as 45; with a margin of 10 and a scale of 0.8 the range then starts at
    // 37.
    const float capped = std::min(bottom, highest_bottom);
    Range range = {capped - chip_.beyondInfinity * low, top + chip_.beyondMacro * high};
    // Without both laser heights the scales aren't well founded, so the stops don't limit the
    // range.
    if (laserBottom == 0 || laserTop == 0) return range;
    // A stop above the capped bottom is passed over; one below may raise the start to 15 scaled µm
    // above itself.
    if (linearBottomStop_ <= capped)
        range.bottom = std::max(range.bottom, linearBottomStop_ + clear_of_bottom * low);
    if (hasTopStop &&
        (data_.CameraBuild < 0x40 || data_.CameraProject == 35 || data_.CameraProject == 36))
        range.top = std::min(range.top, linearTopStop_ - chip_.belowTopStop * high);
    return range;
}

// Takes the open loop's ends from µm to counts and from there to the linear scale. Each end has
// its points from the stop inwards, so an end beyond the stop gets the stop's counts.
PositionModel::Range PositionModel::LinearByCounts() const {
    const auto counts = [](std::uint16_t word) {
        return static_cast<float>(static_cast<std::int16_t>(word));
    };
    return {
        OnScale(
            counts_at(openLoop_.bottom,
                      {data_.aps_bottomEndStop_zPos, static_cast<float>(data_.endstop_MI_Delta)},
                      {z(data_.aps_bottomFullLinearRegionZPos),
                       static_cast<float>(data_.aps_bottomFullLinearRegionADC)},
                      {z(data_.linear_zLaser_BottomLin), counts(data_.linearBottomRaw)})),
        OnScale(counts_at(openLoop_.top, {data_.aps_topEndStop_zPos, counts(data_.topEndStopRaw)},
                          {z(data_.aps_topFullLinearRegionZPos),
                           static_cast<float>(data_.aps_topFullLinearRegionADC)},
                          {z(data_.linear_zLaser_TopLin), counts(data_.linearTopRaw)}))};
}

float PositionModel::Between(float height) const {
    // Measured at 100 and 200, a height of 150 gives 0.5. The share isn't held to 0..1, and the
    // tiny minimum keeps the divisor above 0 when both heights are equal.
    return (height - measuredAt_[0]) / std::max(measuredAt_[1] - measuredAt_[0], 1e-8f);
}

float PositionModel::Blend(const CouplingRange& range, float code) const {
    return range.blend(data_.Bz_emCoupling_n_Delta, data_.Bz_emCoupling_p_Delta, code);
}

// Adds nothing up itself: parts that the chip or module doesn't have stay 0, so Sum can be used
// for all of them.
PositionModel::Disturbance PositionModel::Disturb(const Surroundings& around) const {
    Disturbance it;
    const float share = chip_.besideStabiliser ? around.neighboursShare : Between(around.height);
    if (hasInfluence_) it.stabiliser = InfluenceBetween(share).at(around.x, around.y);
    if (hasInfluence_ || chip_.laterFields)
        it.drives = data_.ois_inter_b1 * around.driveX + data_.ois_inter_b2 * around.driveY;
    it.coil = CouplingAt(around.code) * around.code;
    if (chip_.neighbourDisturbs) it.neighbour = data_.Cross_AF_emCoupling_C[1] * around.neighbour;
    // Replaces the line above instead of adding to it, if a chip has both.
    if (chip_.besideStabiliser) it.neighbour = data_.AF_emCoupling_Delta * around.neighbour;
    return it;
}

// Takes off the offsets, then the drift with temperature, then a fading that depends on the height
// itself. As that height is still unknown, a first estimate from partly corrected counts serves
// for it.
PositionModel::Reading PositionModel::HeightOf(float counts, float temperature,
                                               const Offsets& offsets, bool useUnexplained) const {
    Reading it;
    const float warmer = temperature - data_.ApsInitialTemp_Delta;
    it.counts = counts - offsets.stop - offsets.estimated;
    // With 10 degrees more and a drift of 2 counts a degree, 20 counts come off; the second term
    // grows with the square.
    it.countsInTheWarm = it.counts - warmer * (drift_[0] + warmer * drift_[1]);
    float about = toHeight_.at(it.countsInTheWarm);
    // Keeps the fading's polynomial to heights that the lens can have.
    if (const auto stops = stops_of(data_)) about = stops->Hold(about);
    const float x = it.countsAtCalibration =
        it.countsInTheWarm - warmer * without_constant(fading_, about);
    it.height = toHeight_.at(x);
    // The unexplained part never enters height; linear loses it only on request, and feedback as
    // well unless the branch below replaces it.
    it.heightWithoutOffset = toHeight_.at(x - offsets.unexplained);
    it.linear = OnScale(useUnexplained ? x - offsets.unexplained : x);
    it.feedback = it.linear;
    if (stopCounts_) {
        const float edge = limit(x, stopCounts_->bottom, stopCounts_->top);
        // Between the stops this equals height, so hybrid feedback follows the sensor's curve and
        // not the linear scale.
        it.feedback = toHeight_.at(edge) + (x - edge) * toHeight_.slope(edge);
    }
    return it;
}

// Both sides are counts brought to the calibration's temperature and freed of disturbance, so
// their difference is 0 for a sensor that hasn't shifted.
float PositionModel::ShiftAtStop(float counts, float temperature,
                                 const Surroundings& around) const {
    return Factory(counts - Disturb(around).Sum(), temperature).countsAtCalibration -
           AtBottomStop(chip_.undrivenReference).countsAtCalibration;
}

float PositionModel::StopReference(std::optional<float> gravity) const {
    if (data_.useBescDirect == 0)
        return chip_.laterFields && data_.topStopSide != 0 ? linearTopStop_ : linearBottomStop_;
    // Gravity 1 takes the stop facing up, -1 the one facing down, and 0.5 three quarters of the
    // first. No gravity counts as 0, the mean.
    const float up = (gravity.value_or(0) + 1) / 2;
    return up * stopFacingUp_ + (1 - up) * stopFacingDown_;
}

float PositionModel::ToCounts(float micrometres) const {
    // Converts a distance, not a place: the scale's constant is left out. Without a linear scale
    // the result is 0.
    return data_.APS_Lin_C[1] != 0 ? micrometres / data_.APS_Lin_C[1] : 0;
}

} // namespace focus
