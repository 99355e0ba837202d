/*
 * Follows rest and motion chunk by chunk, and the steadiness of the tilt while moving. update()
 * measures the latest samples, posts them to the transition table as events, and calls trackTilt()
 * only if the state ends up as moving. fAtRest is separate from the state: it says that a
 * levelling has been found, against which later chunks are measured, and it can be set while the
 * state is still moving. refreshTilt() supplies the tilt that trackTilt() uses, so steadiness
 * can't be found before its first call.
 */
#include "alwayson/motion/activity/VQRestStateMachine.h"

#include <utility>

using Rest = VQRestStateMachine;

// Where a state and event appear twice, the guarded row stands before the unconditional one, which
// is the fallback. Moving is left only by was_resting: one chunk must first pass checkRest() and
// set the levelling, and a later one must then look upright and still through it.
const Rest::Machine::Transition Rest::table[] = {
    {unknown, shaken, moving, Machine::always, &Rest::clear},
    {unknown, shifted, settling, Machine::always, &Rest::mark},
    {unknown, calm, settling, Machine::always, &Rest::mark},
    {at_rest, shifted, moving, Machine::always, &Rest::leave},
    {at_rest, shaken, moving, Machine::always, &Rest::leave},
    {at_rest, calm, at_rest, &Rest::hasSettled, &Rest::countAndRest},
    {at_rest, calm, settling, Machine::always, &Rest::count},
    {at_rest, travelling, moving, Machine::always, &Rest::clear},
    {settling, shaken, moving, Machine::always, &Rest::leave},
    {settling, shifted, moving, Machine::always, &Rest::leave},
    {settling, calm, at_rest, &Rest::hasSettled, &Rest::countAndRest},
    {settling, calm, settling, Machine::always, &Rest::count},
    {settling, travelling, moving, Machine::always, &Rest::clear},
    {moving, was_resting, settling, &Rest::isUprightStill, &Rest::mark},
    {moving, was_resting, moving, Machine::always, &Rest::dropRest},
    {moving, was_not_resting, moving, Machine::always, &Rest::checkRest},
};

namespace {
constexpr std::size_t summarised_samples = 16;
constexpr float shaken_variance = 0.00459375f; ///< g^2, as tuned

// Bounds of the tilt, in radians: 25, 15 and 20 degrees. Below `nearly_flat` the device is more
// likely to lie somewhere than to be mounted.
constexpr float nearly_flat = 0.43633f, same_tilt = 0.2618f, other_tilt = 0.34906f;
constexpr float steady_tilt_variance = 0.05148f, wild_tilt_variance = 0.12185f;
} // namespace

Rest::VQRestStateMachine(const VQWindowSet& samples) : fSamples(samples), fMachine(table) {}

void Rest::update(float speed, bool inVehicle) {
    summarise();
    // A sideways mean of 0.009 g is about half a degree away from the levelled position.
    const bool has_shifted = std::fabs(fMean.x) > 0.009f || std::fabs(fMean.z) > 0.009f;
    fMachine.postEvent(*this, largest_magnitude(fVariance) > shaken_variance ? shaken
                              : has_shifted                                  ? shifted
                                                                             : calm);
    // Read after the first event, whose action may just have cleared fAtRest.
    fMachine.postEvent(*this, fAtRest ? was_resting : was_not_resting);
    // The limit depends on the state the two events above have led to: 20 km/h at rest, otherwise
    // 1 km/h.
    if (speed > speedLimit()) fMachine.postEvent(*this, travelling);
    if (fMachine.state() == moving) trackTilt(inVehicle);
}

void Rest::summarise() {
    if (fAtRest)
        for (std::size_t back = summarised_samples; back-- > 0;) {
            // Oldest first, so that the levelled window stays in time order. Each call adds 16
            // samples, so a second call for the same chunk would count them twice.
            const VQVector sample = fSamples.newest(back);
            fLevelled.push({dot(fLevelling[0], sample), dot(fLevelling[1], sample),
                            dot(fLevelling[2], sample)});
        }
    const VQStatistics<VQVector> latest =
        fAtRest ? fLevelled.latest(summarised_samples) : fSamples.latest(summarised_samples);
    fMean = latest.mean();
    fVariance = latest.variance();
}

VQActivityRecord Rest::fillActivityRecord() const {
    // Indexed by the state, so the order must match that of the State enum.
    constexpr std::uint32_t words[] = {vq::word::unknown, vq::word::at_rest, vq::word::settling,
                                       vq::word::moving};
    const bool moves = fMachine.state() == moving;
    const std::uint32_t word = words[fMachine.state()];
    // Level 2 has two sources: a tilt that has been steady for at least four updates, or strong
    // shaking while moving without a steady tilt.
    const bool is_strong = fSteady ? fSteadyRun > 3 : moves && fRestVariance > 0.18f;
    return {.word = word,
            .code = VQActivityRecord::usual,
            .steady = fSteady,
            .steadyLevel = is_strong ? 2u : fSteady,
            .moving = moves,
            .time = fSamples.time,
            .firstWord = word,
            .firstCode = VQActivityRecord::usual};
}

// --- guards and actions -----------------------------------------------------------------------

bool Rest::isQuiet() const {
    // These are deviations of about 0.0087 g on x and z, and 0.024 g on y.
    return std::max(fVariance.x, fVariance.z) < 7.640625e-5f && fVariance.y < 0.00058593747f;
}

bool Rest::isUprightStill() const {
    return std::fabs(fMean.x) < 0.005f && std::fabs(fMean.z) < 0.005f &&
           fVariance.y < shaken_variance;
}

void Rest::clear() {
    fUpdateCount = fQuietRun = 0;
    fAtRest = false;
}

void Rest::mark() { clearTiltWindow(); }

void Rest::leave() {
    // Must come before clear(), which zeroes the count. A shorter rest leaves the tilt saved
    // earlier in place.
    if (fUpdateCount >= 9) fTiltAtEntry = fRestTilt;
    clear();
}

void Rest::count() {
    // The comparison waits for eleven earlier updates. With an entry tilt of 1.0 and a rest tilt
    // of 0.5 the difference of 0.5 exceeds 0.349, so the device no longer counts as steady.
    if (fTiltAtEntry && fSteady && fUpdateCount >= 11 &&
        std::fabs(fRestTilt - *fTiltAtEntry) > other_tilt)
        becomeUnsteady();
    // Nothing asks for more than a dozen.
    fUpdateCount = std::min(fUpdateCount + 1, 100);
    // hasSettled() reads this before the present chunk is counted, so it holds from the tenth
    // quiet chunk in a row.
    fQuietRun = isQuiet() ? std::min(fQuietRun + 1, 100) : 0;
    clearTiltWindow();
}

void Rest::rest() {
    // Taken from the raw samples, not the levelled ones, so that a repeated call finds the full
    // rotation anew.
    const VQVector g = fSamples.latest(summarised_samples).mean();
    const float phi = std::atan2(g.x, g.z);
    const VQVector sideways{std::cos(phi), 0, -std::sin(phi)}, forward{-sideways.z, 0, sideways.x};
    const float psi = std::atan2(dot(g, forward), g.y);
    const float sine = std::sin(psi), cosine = std::cos(psi);
    // The rows take the mean gravity to (0, |g|, 0). For g = (0, 0, 1), phi is 0 and psi is 90
    // degrees; the rows are then (1, 0, 0), (0, 0, 1) and (0, -1, 0), and g becomes (0, 1, 0).
    fLevelling = {sideways, forward * sine + VQVector{0, cosine, 0},
                  forward * cosine - VQVector{0, sine, 0}};
    fRestTilt = tilt_of(g);
    // The window is emptied only when rest begins, as its old samples were turned by an earlier
    // levelling.
    if (!std::exchange(fAtRest, true)) fLevelled.clear();
}

// The limit is a quarter of shaken_variance.
void Rest::checkRest() { largest_magnitude(fVariance) < 0.0011484375f ? rest() : dropRest(); }

// --- the tilt ---------------------------------------------------------------------------------

void Rest::refreshTilt() {
    VQStatistics<float> tilts;
    for (const VQVector sample : fSamples)
        tilts.add(tilt_of(sample));
    fTilt = tilts.mean();
    fTiltVariance = tilts.variance();
    fSmoothedTilt = 0.995f * fSmoothedTilt + 0.005f * fTilt;
}

void Rest::trackTilt(bool inVehicle) {
    // fTilt changes only in refreshTilt(), so updates between two passes see a change of 0, as
    // does the first one ever.
    const float change = std::fabs(std::exchange(fLastTilt, fTilt).value_or(fTilt) - fTilt);
    if (fTiltAtEntry) compareWithRest(inVehicle);
    if (fSteady) {
        fSmoothedTilt = fTilt;
        clearTiltWindow();
        if (change > other_tilt || fTiltVariance > wild_tilt_variance) becomeUnsteady();
    } else {
        seekSteadyTilt(inVehicle);
    }
    fRestVariance = largest_magnitude(fAtRest ? fLevelled.variance() : fSamples.variance());
    fSteadyRun = fSteady ? std::min(fSteadyRun + 1, 100) : 0;
}

/// A device that keeps the tilt at which it rested is steady at once.
void Rest::compareWithRest(bool inVehicle) {
    // Outside a vehicle, a rest at less than 25 degrees is taken as lying on something, and its
    // tilt is no reference for a holder.
    if (!inVehicle && *fTiltAtEntry < nearly_flat) {
        becomeUnsteady();
        fTiltAtEntry.reset();
    } else if (fTiltVariance == 0) {
        becomeUnsteady();
    } else if (std::fabs(fTilt - *fTiltAtEntry) < same_tilt &&
               fTiltVariance < steady_tilt_variance &&
               (inVehicle || !fSteady || fTilt >= nearly_flat)) {
        // The third match makes the device steady; a plain mismatch in between doesn't reset the
        // count.
        fUnsteadyCount = 0;
        if (fSteadyCount < 2)
            ++fSteadyCount;
        else if (!fSteady)
            becomeSteady();
    }
}

void Rest::seekSteadyTilt(bool inVehicle) {
    const auto forget_rest = [this] { fSteadyCount = 0, fTiltAtEntry.reset(); };
    // After 40 searches with no match in compareWithRest() between them, the next one drops the
    // saved tilt.
    if (fUnsteadyCount < 40)
        ++fUnsteadyCount;
    else if (fTiltAtEntry)
        forget_rest();
    if (fWindowCount++ == 0) fWindowTilt = fTilt;
    const bool has_changed =
        fTiltVariance > steady_tilt_variance || std::fabs(fTilt - fWindowTilt) > same_tilt;
    // A window ends early on a change; otherwise its sixth update judges it.
    if (!has_changed && fWindowCount < 6) return;
    if (!has_changed && (inVehicle || fSmoothedTilt >= nearly_flat)) {
        becomeSteady();
        fTiltAtEntry = fTilt;
        return;
    }
    // The tilt held but is too flat for a holder, so the reference goes. After a change it is
    // kept, as the device may yet return to it.
    if (!has_changed) forget_rest();
    fSmoothedTilt = fTilt;
    clearTiltWindow();
}
