/*
 * Turns reference and measurement into a drive with up to three parts, which setControlArch
 * selects: state-space feedback, feed-forward through an inverse of the lens, and an observer that
 * subtracts disturbances. The filters are designed when the model, the corner or the low-pass
 * changes, and run uses them. The loop gain enters those designs, so setCalibration belongs before
 * setPlantModel. Feed-forward leaves through `second`, apart from the returned drive.
 */
#include "camera/drivers/APS/CApsControllerPositionStabilizationQ8X.h"

#include "camera/drivers/APS/controller_tables.h"
#include "camera/numerics/filter_design.h"
#include "camera/records/lens/focus_calibration.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float q8x_period = 0.001f;
constexpr float corner_quality = 0.9f;
constexpr float fast_corner = 150, slow_corner = 70; ///< Hz
constexpr float long_move = 70;                      ///< µm
constexpr sLpf1TustinCoeff usual_low_pass = {0.09906318f, 0.8018736f};

constexpr CApsControllerPositionStabilizationQ8X::Row q8x_rows[] = {
    {21, "Q8x Controller LR w/ inner-loop", aps::v21, 0.6f, 1.0f, 6.0f, 5.25f, 6.5f},
    {22, "Q8x Controller HK w/ inner-loop", aps::v22, 0.75f, 1.0f, 6.0f, 5.5f, 6.5f},
};

/// What came as many samples ago as there are elements.
template <std::size_t N>
float delayed(float (&line)[N], float newest) {
    // With two elements, the inputs a, b, c return 0, 0, a after a reset.
    const float oldest = line[N - 1];
    std::copy_backward(line, line + N - 1, line + N);
    line[0] = newest;
    return oldest;
}

void take_creep(GelTerms& creep, const parvoModel_t& model) {
    creep.Take({{model.creepGain1, model.creepPole1}, {model.creepGain2, model.creepPole2}});
}

} // namespace

const CApsControllerPositionStabilizationQ8X::Row*
CApsControllerPositionStabilizationQ8X::Find(eAbsolutePositionSystemController version) {
    const auto row = std::ranges::find(q8x_rows, version, &Row::version);
    return row != std::end(q8x_rows) ? row : nullptr;
}

CApsControllerPositionStabilizationQ8X::CApsControllerPositionStabilizationQ8X(const Row& row)
    : row_(row), loopGain_(row.middleGain) {
    static_cast<sLpf1TustinCoeff&>(creepLowPass_) = usual_low_pass;
    static_cast<sLpf1TustinCoeff&>(driveLowPass_) = usual_low_pass;
    observerLowPass_ = usual_low_pass;
    // corner_ is still 0 here, so reset also designs the smoothing for the first time.
    reset();
}

void CApsControllerPositionStabilizationQ8X::reset() {
    memory_ = {};
    ResetBiquadFilter(&smooth_);
    ResetBicubeFilter(&inverse_);
    ResetBicubeFilter(&observerInverse_);
    creep_.Reset();
    observerCreep_.Reset();
    ResetDOBLPFFilter(&creepLowPass_);
    ResetDOBLPFFilter(&driveLowPass_);
    std::ranges::fill(smoothed_, 0.0f);
    std::ranges::fill(driven_, 0.0f);
    // The next target is measured from -200: 0 is 200 away and gets the slow corner, -150 is 50
    // away and gets the fast one.
    zTarget_ = -200;
    setFFWDLPF(slow_corner);
}

// --- what is known of the module -----------------------------------------------------------------

void CApsControllerPositionStabilizationQ8X::setCalibration(const sApsCalData& data) {
    // With lowQuality 0.6 and highQuality 1, a quality of 0.8 is a share of 0.5, and gains from
    // 5.25 to 6.5 give 5.875. Past either end the gain stays at that end; NaN gives the low gain.
    const float share =
        (data.AFResFrequencyQ - row_.lowQuality) / (row_.highQuality - row_.lowQuality);
    loopGain_ = share > 0 ? row_.lowGain + std::min(share, 1.0f) * (row_.highGain - row_.lowGain)
                          : row_.lowGain;
}

float CApsControllerPositionStabilizationQ8X::getILGain() const {
    const float ratio = model_ ? model_->gainRatio : 1;
    return std::clamp(ratio * loopGain_, row_.lowGain, row_.highGain);
}

void CApsControllerPositionStabilizationQ8X::setPlantModel(const parvoModel_t& model) {
    // Sets model_, which the two steps after it read. Later updates renew the feed-forward alone,
    // so the observer keeps the model given here until setDOBLPF redesigns it.
    updatePlantModel(model);
    if (model_) take_creep(observerCreep_, *model_);
    DesignObserver();
}

void CApsControllerPositionStabilizationQ8X::updatePlantModel(const parvoModel_t& model) {
    model_ = model.IsResonance() ? std::optional(model) : std::nullopt;
    if (model_) take_creep(creep_, *model_);
    DesignFeedForward();
}

void CApsControllerPositionStabilizationQ8X::setControlArch(std::uint32_t architecture) {
    // Just the low four bits count. 1 is feedback with the observer, 2 feedback with feed-forward,
    // 3 all of them, 4 feed-forward alone, and 5 hands out the reference itself as `second` with
    // no drive; the rest are plain feedback.
    architecture_ = architecture & 0xF;
    observes_ = architecture_ == 1 || architecture_ == 3;
    feedsForward_ = architecture_ >= 2 && architecture_ <= 5;
    if (architecture_ == 3) setFFWDLPF(fast_corner);
}

void CApsControllerPositionStabilizationQ8X::setZTarget(float micrometres) {
    setFFWDLPF(std::abs(micrometres - zTarget_) <= long_move ? fast_corner : slow_corner);
    zTarget_ = micrometres;
}

// --- filters -------------------------------------------------------------------------------------

void CApsControllerPositionStabilizationQ8X::setFFWDLPF(float corner) {
    if (corner == corner_) return;
    corner_ = corner;
    sBiquadPoles it;
    GetPlantRoots(corner_, corner_quality, q8x_period, &it);
    // The inverse of the inverse.
    GetInvQuadFilterCoeffs({1 / it.gain, it.pole1, it.pole2, it.zero1, it.zero2}, &smooth_);
    // inverse_ contains this smoothing, so it must follow each change of corner.
    DesignFeedForward();
}

void CApsControllerPositionStabilizationQ8X::setDOBLPF(sLpf1TustinCoeff lowPass) {
    observerLowPass_ = lowPass;
    DesignObserver();
}

/// The lens with the chip's own loop around it. Two of its zeros are 0 and -1.
sBicubePoles CApsControllerPositionStabilizationQ8X::Plant() const {
    // Callers make sure that model_ is set. The gain is the loopGain_ of this moment.
    const sInnerLoopParams loop = getInnerLoopParams();
    sBicubePoles plant;
    GetPlantRootsWithInnerLoop(model_->f0, 0.5f / model_->zeta, loop.highPass, loop.gain,
                               q8x_period, &plant);
    return plant;
}

/// The smoothing has the plant's own two zeros, which so never become poles.
void CApsControllerPositionStabilizationQ8X::DesignFeedForward() {
    if (!model_) return;
    sBiquadPoles smooth;
    GetPlantRoots(corner_, corner_quality, q8x_period, &smooth);
    const sBicubePoles plant = Plant();
    // This is the smoothing divided by the plant in one filter, which is why run feeds it the raw
    // reference and not the smoothed one.
    GetInvCubicFilterCoeffs({plant.gain / smooth.gain, plant.zero1, smooth.pole1, smooth.pole2,
                             plant.pole1, plant.pole2, plant.pole3},
                            &inverse_);
}

void CApsControllerPositionStabilizationQ8X::DesignObserver() {
    if (!model_) return;
    const sBicubePoles plant = Plant();
    GetInvCubicFilterCoeffs({plant.gain / observerLowPass_.k, plant.zero1, 0, observerLowPass_.a,
                             plant.pole1, plant.pole2, plant.pole3},
                            &observerInverse_);
}

// --- a sample ------------------------------------------------------------------------------------

float CApsControllerPositionStabilizationQ8X::run(float reference, float measurement) {
    float unused;
    return run(reference, measurement, &unused);
}

float CApsControllerPositionStabilizationQ8X::run(float reference, float measurement,
                                                  float* second) {
    const auto feedback = [&](float target) {
        // Each call advances memory_, so at most one may be made per sample.
        const float inputs[] = {target, measurement, 0};
        return memory_.Step(row_.matrices, inputs);
    };
    float drive = 0;
    *second = 0;
    if (!feedsForward_) {
        drive = feedback(reference);
    } else if (architecture_ == 5) {
        *second = reference;
    } else {
        const float smooth = CalculateBiquadFilter(reference, &smooth_);
        // The feedback aims at the place of two samples ago, as the lens can't have followed later
        // ones yet.
        const float target = delayed(smoothed_, smooth);
        *second = CalculateBicubeFilter(reference, &inverse_) + creep_.Step(smooth);
        if (architecture_ != 4) drive = feedback(target);
    }
    // The observer judges the whole drive; `second` comes off again because the caller gets it
    // separately.
    return observes_ && model_ ? WithoutDisturbance(drive + *second, measurement) - *second : drive;
}

/// Without a model of the lens there is nothing to compare the measurement with.
float CApsControllerPositionStabilizationQ8X::WithoutDisturbance(float drive, float measurement) {
    const float creep = observerCreep_.Step(measurement);
    const float needed = CalculateBicubeFilter(measurement, &observerInverse_) +
                         CalculateLpf1Tustin(creep, &creepLowPass_);
    // The drive is smoothed and held for two samples to line up with the measurement. If the lens
    // moved as if by 105 while 100 was given, 5 is disturbance and comes off.
    const float given = delayed(driven_, CalculateLpf1Tustin(drive, &driveLowPass_));
    return drive - (needed - given);
}
