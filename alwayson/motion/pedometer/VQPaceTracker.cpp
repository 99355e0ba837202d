/*
 * Smooths pace and cadence over entries that agree with one another. update() turns steps, seconds
 * and metres into an entry, judge() weighs it against the recent ones and the current pace, and
 * accept() averages what was taken. An entry that stands out is held back as a rejection and may
 * still be taken once a later one bears it out.
 */
#include "alwayson/motion/pedometer/VQPaceTracker.h"

namespace {
constexpr float least_amount = 0.04f, slowest_pace = 1.31f; // metres; seconds for one of them
constexpr std::size_t most_rejections = 3;
} // namespace

void VQPaceTracker::reset() {
    // The first reset leaves the old pace standing; two more while idle clear it.
    if (fState == State::idle) {
        fHold = std::max(fHold - 1, 0);
        if (fHold == 0) fPace = fCadence = 0;
        return;
    }
    fState = State::idle;
    fHold = 2;
    fRejections = 0;
    fAccepted.clear();
    fRecent.clear();
}

void VQPaceTracker::update(unsigned steps, float seconds, float metres) {
    // Who goes on at a stroll has left the earlier pace as well.
    if (metres < least_amount || seconds > slowest_pace * metres) {
        // Two low inputs in a row are tolerated; from the third on they reset. Returning here also
        // keeps a distance of 0 from the division below.
        if (fLowInputs < 2) return void(++fLowInputs);
        return reset();
    }
    fLowInputs = 0;
    if (fState == State::idle) fState = State::collecting;
    const Entry entry{seconds, static_cast<float>(steps), metres, seconds / metres};

    const float tolerance = 0.1f * (fState == State::locked ? fPace : 1);
    // Taken before the push, so that the entry is compared with its predecessors.
    const float usual = fRecent.mean().pace;
    const float deviation = fRecent.full() ? std::sqrt(fRecent.variance().pace) : tolerance;
    fRecent.push(entry);
    switch (judge(tolerance, usual, deviation)) {
    case Verdict::wait:
        return;
    case Verdict::reject:
        if (++fRejections > most_rejections) reset();
        return;
    case Verdict::start_anew:
        // reset() empties fRecent, and accept() reads the entry from there, so it is pushed again.
        reset();
        fRecent.push(entry);
        return accept();
    case Verdict::accept_alone:
        fRejections = 0;
        return accept();
    case Verdict::accept:
        return accept();
    }
}

VQPaceTracker::Verdict VQPaceTracker::judge(float tolerance, float usual, float deviation) const {
    const auto agree = [&](float a, float b) { return std::fabs(a - b) < tolerance; };
    const auto trend = [&](float p, float q, float r) {
        return std::min(std::fabs(r - q), std::fabs(q - p)) >= tolerance / 2 &&
               (q - p) * (r - q) > 0;
    };
    // The first entry counts as a rejection, so that an agreeing second one brings both into the
    // mean.
    if (fRecent.size() == 1) return Verdict::reject;
    const float r3 = fRecent.newest().pace, r2 = fRecent.newest(1).pace;
    if (fRecent.size() == 2) return agree(r3, r2) ? Verdict::accept : Verdict::wait;

    const float r1 = fRecent.newest(2).pace, r0 = fRecent.oldest().pace;
    if (fRejections == 0) return agree(r3, r2) ? Verdict::accept : Verdict::reject;
    if (std::max(deviation, std::fabs(r3 - usual)) < tolerance / 4) return Verdict::accept;
    if (trend(r1, r2, r3)) {
        if (fRejections == 1) return Verdict::reject;
        if (trend(r0, r2, r3) && !trend(r1, fPace, r3)) return Verdict::start_anew;
    }
    if (agree(r3, fPace) || (fRejections == 1 && agree(r3, r1))) return Verdict::accept_alone;
    if (!agree(r3, r2) || fRejections == 1) return Verdict::reject;
    const bool is_unsettled = !trend(r0, r1, r2) && (!agree(r1, r2) || !agree(r1, r3));
    return is_unsettled && fState == State::locked ? Verdict::reject : Verdict::start_anew;
}

/// The newest entry, and those that have waited.
void VQPaceTracker::accept() {
    // Two rejections and this entry make three, pushed from the oldest to the newest.
    for (std::size_t back = std::min(fRejections + 1, fRecent.size()); back-- > 0;)
        fAccepted.push(fRecent.newest(back));
    fRejections = 0;
    fState = State::locked;
    const Entry mean = fAccepted.mean();
    const bool is_enough = std::min({mean.seconds, mean.steps, mean.metres}) > least_amount;
    fCadence = is_enough ? mean.steps / mean.seconds : 0;
    fPace = is_enough ? mean.seconds / mean.metres : 0;
}
