/*
 * Turns a window of acceleration samples into a step record, pass by pass. A pass brings the
 * vertical acceleration up to date, asks the gait analysis for a rhythm, lets the detector count,
 * trims impossible counts and replaces fRecord. In a session a state machine then reads the new
 * record to tell standing, pausing and striding apart. The order matters, since the steps before
 * makeRecord still compare with the former pass's fRecord.
 */
#include "alwayson/motion/pedometer/VQPedometer.h"

#include "arch/saturate.h"

#include <numeric>
#include <utility>

using Pedometer = VQPedometer;

// The number given to output becomes fWalkingCode, so rows that lead to the same state can still
// be told apart through state(). The conditions overlap: a pass without steps and with an energy
// below 2.25 meets both hasFaded and hasNoSteps.
const Pedometer::Machine::Transition Pedometer::table[] = {
    {no_session, session_begins, standing, Machine::always, &Pedometer::output<0>},
    {standing, session_ends, no_session, Machine::always, &Pedometer::output<1>},
    {pausing, session_ends, no_session, Machine::always, &Pedometer::output<2>},
    {striding, session_ends, no_session, Machine::always, &Pedometer::output<3>},
    {pausing, passed, standing, &Pedometer::isStill, &Pedometer::output<4>},
    {striding, passed, standing, &Pedometer::isStill, &Pedometer::output<5>},
    {standing, passed, striding, &Pedometer::stepsOut, &Pedometer::output<6>},
    {standing, passed, striding, &Pedometer::stormsOut, &Pedometer::output<7>},
    {pausing, passed, striding, &Pedometer::hasSteps, &Pedometer::output<8>},
    {pausing, passed, standing, &Pedometer::hasFaded, &Pedometer::output<9>},
    {striding, passed, standing, &Pedometer::hasFaded, &Pedometer::output<10>},
    {pausing, passed, standing, &Pedometer::hasLongPaused, &Pedometer::output<11>},
    {striding, passed, pausing, &Pedometer::hasNoSteps, &Pedometer::output<12>},
};

namespace {

constexpr std::size_t samples_a_pass = 128;

/// A step's length in metres: a constant, and shares of the steps' amplitude, of the acceleration's
/// spread and of its mean. By the profile's index B, then A.
constexpr float step_length_models[2][4][4] = {
    {{-0.028212391f, 0, 0.05255888f, 0},
     {-0.05428398f, 0, 0.11020284f, 0},
     {0.26504779f, 0.50129133f, 0.13432305f, -0.89515901f},
     {0.16183648f, 0, 0.098375402f, -0.19924369f}},
    {{-0.48295349f, 0, 0, 0.32041439f},
     {-0.64071411f, 0, 0.15632284f, 0},
     {-0.83473498f, 0, 0, 0.58883697f},
     {-0.43528992f, 0, 0, 0.31278521f}}};
constexpr float step_share_of_height[2] = {0.415f, 0.585f};

/// With a sum of 1.
void fill_with_hamming(std::span<float> taps) {
    const auto last = static_cast<float>(taps.size() - 1);
    // The cosines from 0 to last add up to 1, so the raw weights sum to 0.54 * (last + 1) - 0.46,
    // which is the divisor: 17.36 for 33 taps.
    for (std::size_t i = 0; i < taps.size(); ++i)
        taps[i] = (0.54f - 0.46f * std::cos(2 * vq::pi * static_cast<float>(i) / last)) /
                  (0.54f * last + 0.08f);
}

} // namespace

void VQBandEnergyFeature::consume(const VQWindowSet& source, const VQSpectra& spectra) {
    // Windows of another kind leave the last energy standing.
    if (source.kind != 100) return;
    energy = 0;
    for (const VQSpectrum& axis : spectra.axes)
        energy = std::inner_product(&axis[2], &axis[22], &axis[2], energy);
}

Pedometer::VQPedometer(const VQWindowSet& samples, const VQSpectralPeaks& peaks,
                       const VQBandEnergyFeature& energy)
    : fSamples(samples), fEnergy(energy), fGait(peaks), fMachine(table) {
    // The arrays have no initial values, so they must be filled before the first pass.
    fill_with_hamming(fGravityTaps);
    fill_with_hamming(fVerticalTaps);
}

bool Pedometer::setProfile(const vq::UserProfile& profile) {
    // stepLength uses both indexes unchecked, so they are held in range here.
    if (profile.indexB >= std::size(step_length_models) ||
        profile.indexA >= std::size(step_length_models[0]) || !vq::is_usable(profile.height) ||
        profile.height < 0)
        return false;
    fProfile = profile;
    fProfile.height = std::round(profile.height * 100) / 100;
    return true;
}

void Pedometer::setActivityType(std::int32_t type) {
    // Only a real switch gets through: 17 outside a session, 0 within one. Repeats and other types
    // change nothing.
    if (type != (fOptions.inSession ? usual_type : session_type)) return;
    fOptions.inSession = type == session_type;
    fOptions.onTreadmill = fProfile.treadmill && !fOptions.inSession;
    // A session needs a different number of swings to confirm a walk, so candidates gathered in
    // the former mode are dropped.
    fDetector.abandonWalk();
    fIdlePasses = 0;
    fStill = false;
    fMachine.postEvent(*this, fOptions.inSession ? session_begins : session_ends);
}

void Pedometer::reset() {
    fGait.reset();
    fDetector.reset();
}

// --- the pass ---------------------------------------------------------------------------------

void Pedometer::pass(std::uint32_t period) {
    followVertical(fSamples.time);
    fOptions.forcesWalking = fProfile.forcedMode || stepCountingForceCodeTransition;
    // This is the state that the former pass left behind, as detection comes later.
    fOptions.isWalking = fDetector.fWalkState == fDetector.walking;
    unsigned steps = 0;
    // The detector reads its axis, frequency and mode from fGait, so the analysis has to come
    // first.
    if (fGait.analyse(fOptions))
        steps = fDetector.detect(fSamples, samples_a_pass, period, fOptions);
    else
        reset();
    const float seconds = steps == 0 ? 0 : vq::seconds_in(fDetector.fTimeOfSteps);
    makeRecord(corrected(steps, seconds), seconds);
    if (fOptions.inSession) runWalkingMachine();
}

/// Takes back what no gait of this mode can do in that time.
unsigned Pedometer::corrected(unsigned steps, float seconds) {
    constexpr float fastest_cadences[] = {4.25f, 2.5f, 2.5f, 3.4f, 4.25f};
    // The table is indexed by the gait's mode, so a new mode needs an entry of its own.
    const float possible = fastest_cadences[fGait.fMode] * seconds;
    // A walk's first step has no time of its own.
    const auto counted = static_cast<float>(steps - (steps != 0 && fRecord.steps == 0));
    if (counted <= possible) return steps;
    if (counted >= 2 * possible) return static_cast<unsigned>(possible);
    // With 5 steps possible, a count of 10 or more becomes 5, one from 6.75 is halved and a
    // smaller excess loses a third. The remainder is carried: 7 steps give 3 and carry 1, and the
    // next 7 give 4.
    const bool halves = counted >= 1.35f * possible;
    unsigned& carry = halves ? fHalves : fThirds;
    const unsigned parts = halves ? 2 : 3, total = steps * (parts - 1) + carry;
    carry = total % parts;
    return total / parts;
}

/// In centimetres.
float Pedometer::stepLength() const {
    VQStatistics<float> magnitudes;
    for (const VQVector sample : fSamples)
        magnitudes.add(length(sample));
    const float mean = magnitudes.mean();
    // The variance plus the squared distance of the mean from 1 g is the mean square deviation
    // from rest.
    const float spread = 4 * std::sqrt(magnitudes.variance() + vq::square(mean - 1));
    const float* const model = step_length_models[fProfile.indexB][fProfile.indexA];
    const float metres = model[0] + model[1] * fDetector.fStepAmplitudes.mean() +
                         model[2] * spread + model[3] * mean +
                         fProfile.height * step_share_of_height[fProfile.indexB];
    // The half makes the later cast to whole centimetres round to the nearest, and the upper limit
    // fits the record's eight bits.
    return std::clamp(metres * 100 + 0.5f, 0.f, 244.f);
}

void Pedometer::makeRecord(unsigned steps, float seconds) {
    const float centimetres = steps == 0 ? 0 : stepLength();
    fPaceTracker.update(steps, seconds, centimetres * static_cast<float>(steps) / 100);
    // Must be read before fRecord is replaced below.
    const bool continues = fRecord.steps != 0;
    const std::uint64_t end = fDetector.fLastCounted;
    const auto duration = arch::saturate<std::uint64_t>(seconds * 1e6f);
    // The duration includes the interval before this pass's first step, so a continuing walk
    // starts one interval later: 4 steps in 2 s start 1.5 s before the end.
    fRecord = {.count = fRecord.count + steps,
               .stepLength = static_cast<std::uint8_t>(centimetres),
               .updates = 1,
               .pace = fPaceTracker.fPace,
               .centimetres = steps * static_cast<std::uint32_t>(centimetres),
               .steps = steps,
               .walkState = fDetector.fWalkState,
               .mode = fGait.fMode,
               .start = !continues ? end
                        : steps    ? vq::age(end, duration * (steps - 1) / steps)
                                   : 0,
               .end = end,
               .projectedEnd = continues ? end : end + duration,
               .time = fSamples.time,
               .cadence = fPaceTracker.fCadence,
               .gait = gaitValue()};
}

void Pedometer::runWalkingMachine() {
    // Half a second without motion, anywhere in the last second.
    constexpr std::size_t span = 25;
    fStill = false;
    // Tries 32 positions for the span, the newest first; one quiet span is enough.
    for (std::size_t end = fSamples.size(); end > fSamples.size() - 32; --end)
        fStill |= sum_of(VQStatistics<VQVector>(fSamples, end - span, end).variance()) < 0.00722f;
    // Counted before the event is posted, because hasLongPaused reads it: the sixth idle pass in a
    // row, after some 15 s, meets it.
    fIdlePasses = hasSteps() ? 0 : fIdlePasses + 1;
    fMachine.postEvent(*this, passed);
    // A soft stroll can seem still between two of its steps.
    if (fStill && fDetector.fCandidates == 0) reset();
}

// --- the vertical acceleration ----------------------------------------------------------------

/// Looks at the window's middle half, where gravity can be averaged to both sides.
void Pedometer::followVertical(std::uint64_t time) {
    constexpr std::uint64_t pass_time = 2'560'000, tolerance = pass_time / 10;
    // One unsigned comparison checks both limits: a gap below 2.304 s wraps to a huge number, and
    // one above 2.816 s exceeds the tolerance. Filtering across such a break would join unrelated
    // samples.
    if (time - fRecord.time - (pass_time - tolerance) > 2 * tolerance) fRawVertical.clear();
    constexpr std::size_t reach = 64;
    const auto gravity_at = [this](std::size_t centre) {
        VQVector sum{};
        for (std::size_t i = 0; i < fGravityTaps.size(); ++i)
            sum = mad(fSamples[centre - reach + i], fGravityTaps[i], sum);
        return sum;
    };
    VQVector gravity{};
    for (std::size_t i = reach; i < reach + samples_a_pass; ++i) {
        // The first index is even, so gravity is set before its first use.
        if (i % 2 == 0) gravity = gravity_at(i); // it changes slowly
        // The share along gravity less gravity itself: zero at rest, negative while the user
        // falls.
        fRawVertical.push(dot(fSamples[i], normalised(gravity)) - length(gravity));
        // After a break the first 32 samples only fill the filter, so that pass yields 96 values
        // instead of 128.
        if (!fRawVertical.full()) continue;
        float smooth = 0;
        for (std::size_t tap = 0; tap < fVerticalTaps.size(); ++tap)
            smooth = vq::mad(fRawVertical[tap], fVerticalTaps[tap], smooth);
        fVertical.push(smooth);
    }
}

/// The speed of an inverted pendulum of the leg's length that falls as the user does.
float Pedometer::gaitValue() const {
    // 256 values are two unbroken passes' worth.
    if (!fVertical.full()) return 0;
    VQStatistics<float> falling;
    for (const float value : fVertical)
        if (value <= 0) falling.add(-value);
    // A mean of 0.1 g at a height of 1.8 m gives the root of 0.936, about 0.97 m/s.
    return std::sqrt(falling.mean() * 9.80665f * 0.53f * fProfile.height);
}
