/*
 * Takes gravity through the states waiting, raising and viewing, and tells a callback when a raise
 * starts, is confirmed or cancelled, or ends face down. Once there is enough history, each sample
 * refreshes the end pose, and while waiting the start pose too; a step event then lets the guards
 * compare the two. Steps that look like a view gather score, and with enough of it the raise is
 * confirmed, unless a recent dismiss() shows that the device is being put away. clear() forgets
 * the start pose, so notifications have to go out before it.
 */
#include "alwayson/motion/gesture/VQGestureDetector.h"

#include <utility>

using Detector = VQGestureDetector;

// Each row gives a state, an event, the next state, a guard and an action. Some actions post
// further events: the pose updates post step, and evaluateRequest() posts cancel or confirm. A
// view that is over after 60 s is cleared without a notification. The header declares 13 rows, so
// adding or removing one means changing that number as well.
const Detector::Machine::Transition Detector::table[] = {
    {waiting, sample, waiting, Machine::always, &Detector::updateStartPose},
    {waiting, step, raising, &Detector::hasStarted, &Detector::begin},
    {raising, sample, raising, Machine::always, &Detector::updateEndPose},
    {raising, step, waiting, &Detector::hasTimedOut, &Detector::abort},
    {raising, step, raising, &Detector::meetsCriteria, &Detector::addToScore},
    {raising, step, raising, &Detector::isOutOfView, &Detector::lowerScore},
    {raising, request, raising, &Detector::hasScored, &Detector::evaluateRequest},
    {raising, cancel, waiting, Machine::always, &Detector::cancelGesture},
    {raising, confirm, viewing, Machine::always, &Detector::confirmView},
    {viewing, sample, viewing, Machine::always, &Detector::updateEndPose},
    {viewing, step, viewing, Machine::always, &Detector::trackView},
    {viewing, check, waiting, &Detector::isPutDown, &Detector::putDown},
    {viewing, check, waiting, &Detector::isOver, &Detector::clear},
};

namespace {

constexpr std::uint8_t gesture_machine_id = 1;
constexpr std::size_t short_window = 20;
constexpr std::size_t least_history = 14; ///< three fifths of it hold a start's eight entries
/// Shorter vectors have no direction.
constexpr float least_gravity = 1e-5f;

float pose_angle(VQVector gravity) { return tilt_of(gravity) * vq::degrees_per_radian; }

/// How far the device is from having an edge down.
float swivel_of(VQVector gravity) {
    const float angle = pose_angle(gravity), x = std::fabs(gravity.x), y = std::fabs(gravity.y);
    // Near flat, x and y are too small to tell an edge, so the swivel counts as 0. Otherwise it
    // lies between 0 and 45 degrees: x = 0.3 and y = 0.8 give 20.6.
    if (angle <= 30 || angle >= 150) return 0;
    return std::atan2(std::min(x, y), std::max(x, y)) * vq::degrees_per_radian;
}

bool leans_along_x(VQVector gravity) { return std::fabs(gravity.x) > std::fabs(gravity.y); }

} // namespace

Detector::VQGestureDetector(Callback callback, void* context)
    : fCallback(callback), fContext(context), fMachine(table, gesture_machine_id) {}

void Detector::addGravity(VQVector gravity, std::uint64_t time) {
    fNow = time;
    fHistory.push(gravity);
    // From 21 samples on, the windows of 5 and 20 can be filled, and three fifths of the history
    // still hold the eight entries that refreshStartGravity() reaches back for.
    if (fHistory.size() <= short_window) return;
    fMachine.postEvent(*this, sample);
    // The state is read after the sample has been posted, because that event may itself have begun
    // or aborted a raise.
    fMachine.postEvent(*this, fMachine.state() == raising ? request : check);
}

void Detector::dismiss(std::uint64_t time) {
    fRequestTime.reset();
    if (vq::age(time, fDetectedAt) < vq::one_second) return; // it has only just been raised
    clear();
    // Kept for the next raise that gathers enough score; evaluateRequest() uses it up there.
    // clear() leaves it alone, as it does the histories and the magnitude reference.
    fRequestTime = time;
}

void Detector::reset() {
    // With the histories empty, no events are posted until 21 new samples have come. After a mere
    // clear() the next sample can already begin a raise.
    fHistory.clear();
    fSlowHistory.clear();
    clear();
}

void Detector::clear() {
    fMachine.restart();
    fScore = 0;
    fStartPose = StartPose::none;
    fStartReference.reset();
    fWasStill = false;
}

void Detector::notify(vq::Gesture kind) const {
    const Notification notification{kind, 1, fStartPose, fEndPose};
    VQ_log("[Gesture] notify %hhu, mode %hhu, start %hhu, end %hhu", kind, notification.mode,
           fStartPose, fEndPose);
    fCallback(fContext, notification, fNow);
}

// --- poses ------------------------------------------------------------------------------------

float Detector::startAngle() const { return pose_angle(fStartGravity); }
float Detector::endAngle() const { return pose_angle(fEndGravity); }
float Detector::rotation() const {
    return angle_between(fStartGravity, fEndGravity) * vq::degrees_per_radian;
}
float Detector::sidewaysChange() const {
    // Differences of unit vectors, scaled as if they were radians. From flat to x = 0.5 this gives
    // 28.6, where the true tilt is 30 degrees.
    const VQVector change = fEndGravity - fStartGravity;
    return std::max(std::fabs(change.x), std::fabs(change.y)) * vq::degrees_per_radian;
}

void Detector::updateStartPose() {
    // A raise can take two seconds, and only the slow history reaches back to before it. Soon after
    // another movement that one shows no start yet.
    const bool is_found = fSlowHistory.size() >= least_history && refreshStartGravity(fSlowHistory);
    // The fast history helps out just until there is a first reference. Later on, an unsettled
    // slow history leaves the old reference standing.
    if (!is_found && !fStartReference) refreshStartGravity(fHistory);
    const VQVector reference = fStartReference.value_or(VQVector{});
    fStartGravity = normalised(reference);
    const float angle = startAngle();
    fStartPose = length(reference) < least_gravity ? StartPose::none
                 : angle <= 30                     ? StartPose::flat
                 : angle < 60                      ? StartPose::sloped
                 : angle <= 125                    ? StartPose::upright
                                                   : StartPose::face_down;
    // Comes last, because it posts the step whose guards compare both poses.
    updateEndPose();
}

template <typename History>
bool Detector::refreshStartGravity(const History& history) {
    // After stillness the newest part is left out, so that a raise doesn't drag its own start
    // along.
    const std::size_t end = fWasStill ? history.size() * 3 / 5 : history.size();
    const VQStatistics<VQVector> all(history, 0, end);
    const VQVector variance = all.variance();
    const float magnitude = length(all.mean()), change = std::fabs(magnitude - fMagnitudeReference);
    fWasStill = largest_magnitude(variance) < 1e-4f && change < 0.05f;
    // The reference follows slowly varying readings near 1 g; a push or a jolt beyond 0.1 g
    // doesn't shift it. The change tested below was measured against the old value.
    if (std::fabs(magnitude - 1) < 0.1f) fMagnitudeReference = magnitude;
    // Unrest in either history keeps the old reference, so the start pose isn't taken from the
    // middle of a movement.
    if (change >= 0.1f || sum_of(variance) >= 0.08f ||
        largest_magnitude(fHistory.latest(short_window).variance()) >= 0.245f)
        return false;
    // Four entries that end four before the end: with 15 in use, those at 7 to 10. Axes that
    // hardly vary take the mean of the whole stretch instead, which has less noise.
    VQVector lately = VQStatistics<VQVector>(history, end - 8, end - 4).mean();
    for (std::size_t axis = 0; axis < 3; ++axis)
        if (variance[axis] < 0.005f) lately[axis] = all.mean()[axis];
    // Each update goes half of the way: from 0 towards 0.4 it reaches 0.2, then 0.3. The first one
    // is taken as it is.
    fStartReference = (lately + fStartReference.value_or(lately)) * 0.5f;
    return true;
}

void Detector::updateEndPose() {
    // Five samples are a tenth of a second, short enough to follow the movement. The limits for
    // flat and face down differ from those of the start pose.
    const VQStatistics<VQVector> latest = fHistory.latest(5);
    fShortVariance = latest.variance();
    fEndMagnitude = length(latest.mean());
    fEndGravity = normalised(latest.mean());
    const float angle = endAngle();
    fEndPose = fEndMagnitude <= least_gravity ? EndPose::none
               : angle < 20                   ? EndPose::flat
               : angle > 135                  ? EndPose::face_down
               : swivel_of(fEndGravity) > 30  ? EndPose::none
               : leans_along_x(fEndGravity)   ? EndPose::landscape
                                              : EndPose::portrait;
    // Posted after all the end values are set, since the guards and actions of a step read them.
    fMachine.postEvent(*this, step);
}

// --- the raise --------------------------------------------------------------------------------

bool Detector::hasStarted() const {
    const float unrest = sum_of(fHistory.variance());
    // Too calm a second means that nothing has begun. hasTimedOut() asks again during a raise, and
    // there calm alone doesn't count against it.
    if (unrest > 5 || (unrest <= 0.04f && fMachine.state() != raising) ||
        length(fEndGravity * fEndMagnitude - fStartGravity) <= 0.4f)
        return false;
    const float rise = endAngle() - startAngle();
    switch (fStartPose) {
    case StartPose::flat:
        // Tilting back towards flat has to go further: from 28 to 10 degrees the limit is 39
        // instead of 25.
        return sidewaysChange() > 25 + (rise < -10 ? startAngle() / 2 : 0);
    case StartPose::sloped:
        return rise < -20 && rotation() > startAngle() - 10;
    case StartPose::upright:
        return rise < -40;
    case StartPose::face_down:
        return rise < -50;
    default:
        return false;
    }
}

void Detector::begin() {
    fStartedAt = fNow;
    // With 0 here, the raise counts as not having had a qualifying step, so two seconds without
    // one end it.
    fLastStepAt = 0;
    notify(vq::Gesture::started);
}

bool Detector::hasTimedOut() const {
    const std::uint64_t lasted = vq::age(fNow, fStartedAt);
    // Past two seconds a raise lives on only while steps keep qualifying, with gaps of no more
    // than 0.3 s.
    if (lasted > 2 * vq::one_second && vq::age(fNow, fLastStepAt) > 300'000) return true;
    // Gives up earlier when the movement has died down and the start conditions no longer hold.
    return lasted > 600'000 && !hasStarted() &&
           sum_of(fHistory.latest(fHistory.size() / 2).variance()) < 0.5f;
}

void Detector::abort() {
    // The reason goes to the log and the trace; the callback isn't told of an abort.
    enum Reason { invalid_pose = 1, too_little_rotation, too_dynamic } reason = invalid_pose;
    if (fEndPose == EndPose::none || fEndPose == EndPose::face_down) {
        VQ_log("[Gesture] pre-detect aborted. Invalid view pose. startPose, %hhu, endPose, %hhu, "
               "endSwivel, %.1f",
               fStartPose, fEndPose, swivel_of(fEndGravity));
    } else if (rotation() < 35) {
        reason = too_little_rotation;
        VQ_log(
            "[Gesture] pre-dectect aborted. Insufficient rotation. startPose, %hhu, endPose %hhu",
            fStartPose, fEndPose);
    } else {
        reason = too_dynamic;
        VQ_log("[Gesture] pre-dectect aborted. Likely too much dynamics. nonUnitAcc, %.1f, "
               "startPose, %hhu, endPose %hhu",
               std::fabs(fEndMagnitude - fMagnitudeReference), fStartPose, fEndPose);
    }
    VQ_trace(0x301, reason, fStartPose, fEndPose);
    // Last, because the log and the trace still need the start pose.
    clear();
}

bool Detector::meetsCriteria() const {
    if (fEndPose == EndPose::none || fEndPose == EndPose::face_down) return false;
    const float wobble = length(across(fShortVariance, fEndGravity));
    const float pull = std::fabs(fEndMagnitude - fMagnitudeReference);
    const bool is_held = pull <= 0.375f && wobble < 0.025f;
    const float angle = endAngle(), fall = startAngle() - angle;
    switch (fStartPose) {
    case StartPose::flat:
        return is_held && fEndPose != EndPose::flat && qualifiesFromFlat();
    case StartPose::sloped: { // over to the other side
        // The axis that gravity leaned along at the start has to change sign. From y = 0.5 to y =
        // -0.3 the difference is 0.8 and the rotation about 47 degrees, enough for both limits.
        const std::size_t axis = leans_along_x(fStartGravity) ? 0 : 1;
        const float from = fStartGravity[axis], to = fEndGravity[axis];
        return is_held && angle > 15 && angle < 70 && rotation() > 40 && from * to < 0 &&
               std::fabs(from - to) > 0.6f;
    }
    case StartPose::upright:
        // Both limits matter: 80 to 28 degrees passes, while 90 to 38 falls far enough but ends
        // too steep.
        return is_held && fall > 50 && angle <= 35;
    case StartPose::face_down:
        // Turning over from face down has tighter limits of its own in place of is_held. A flat
        // end counts only from a start beyond 160 degrees.
        return fall > 80 && wobble < 0.02f && pull < 0.25f &&
               (startAngle() > 160 || fEndPose != EndPose::flat);
    default:
        return false;
    }
}

bool Detector::qualifiesFromFlat() const {
    const VQStatistics<VQVector> lately = fHistory.latest(short_window);
    const float pull = std::fabs(length(lately.mean()) - fMagnitudeReference);
    const VQVector variance = fHistory.variance();
    const float unrest = sum_of(variance);
    // A push along the table changes x and y, but not z.
    const bool is_pushed =
        pull <= 0.6f && unrest >= 0.015f && variance.z < unrest * (unrest > 0.72f ? 0.4f : 0.2f);
    if (is_pushed || endAngle() <= 15 || sidewaysChange() < 30) return false;

    // Any one of three signs will do: a steady last stretch, a sideways change of more than 0.8 of
    // the unit vector, or a clear tilt with the last five samples quiet.
    const bool is_steady = pull <= 0.1f && sum_of(lately.variance()) <= 0.045f &&
                           std::min(variance.z, variance.x + variance.y) <= 0.045f;
    return is_steady || sidewaysChange() > 0.8f * vq::degrees_per_radian ||
           (endAngle() > 30 && largest_magnitude(fShortVariance) < 0.02f);
}

void Detector::addToScore() {
    fLastStepAt = fNow;
    // The score has to reach 5: five good steps do it, or nine weak ones at 0.6. Each step out of
    // view takes 1 away again.
    fScore += largest_magnitude(fShortVariance) < 0.005f || rotation() > 30 ? 1 : 0.6f;
}

bool Detector::isOutOfView() const {
    return fScore > 0 && fEndPose != EndPose::portrait && fEndPose != EndPose::landscape;
}

void Detector::evaluateRequest() {
    // Taken out at once, so that one dismissal can cancel no more than one raise.
    const auto requested_at = std::exchange(fRequestTime, std::nullopt);
    bool is_put_away = false;
    if (requested_at && fStartPose != StartPose::face_down) {
        const std::uint64_t since = vq::age(fNow, *requested_at);
        const float from = startAngle(), to = endAngle();
        // Within a second, ending flatter than the start or falling by more than 70 degrees means
        // putting away: 80 to 5 is cancelled. Within two seconds, so is ending between 60 and 120
        // degrees.
        is_put_away = (since < vq::one_second && (to <= std::min(from, 30.f) || from - to > 70)) ||
                      (since < 2 * vq::one_second && std::fabs(to - 90) <= 30);
    }
    fMachine.postEvent(*this, is_put_away ? cancel : confirm);
}

// --- the view ---------------------------------------------------------------------------------

void Detector::confirmView() {
    fViewReference = fEndGravity;
    // Starts both the 60 s that a view may last and the second in which dismiss() is ignored.
    fDetectedAt = fNow;
    notify(vq::Gesture::raised);
}

void Detector::trackView() {
    if (fEndPose != EndPose::portrait && fEndPose != EndPose::landscape) return;
    // The reference moves only to steeper, steady poses. Lowering the device towards flat
    // therefore leaves the confirmed direction as it was.
    if (endAngle() > pose_angle(fViewReference) + 10 &&
        std::fabs(fEndMagnitude - fMagnitudeReference) <= 0.1f &&
        largest_magnitude(fShortVariance) < 0.0025f)
        fViewReference = fEndGravity;
}

bool Detector::isPutDown() const {
    // Between unit vectors, 1.05 is a turn of about 63 degrees. The whole history must be quiet,
    // so passing through face down isn't enough.
    return length(fEndGravity - fViewReference) > 1.05f && endAngle() > 150 &&
           largest_magnitude(fHistory.variance()) < 0.005f;
}

vq::Orientation Detector::direction() const {
    using vq::Orientation;
    if (fMachine.state() != viewing) return Orientation::none;
    const VQVector view = fViewReference;
    // The sign comes from the view even where the axis is chosen by an earlier pose.
    const auto edge = [&](bool along_x) {
        if (along_x) return view.x > 0 ? Orientation::plus_x : Orientation::minus_x;
        return view.y > 0 ? Orientation::plus_y : Orientation::minus_y;
    };
    const float tilt = pose_angle(view);
    if (tilt >= 30) return edge(leans_along_x(view));

    // Nearly flat, the view says little: the way in which it was reached decides.
    const bool is_from_upright = fStartPose == StartPose::upright;
    // Samples 20 to 44 of the 50 leave out the newest five, so the mean shows the approach and not
    // the pose reached.
    const VQVector before = is_from_upright && fHistory.full()
                                ? VQStatistics<VQVector>(fHistory, 20, fHistory.size() - 5).mean()
                                : fStartGravity;
    if (is_from_upright || fStartPose == StartPose::sloped) return edge(leans_along_x(before));
    // From flat, a shallow view has to lean along the same axis as the start did, or be tilted by
    // more than 20 degrees; otherwise no edge is named.
    const bool agrees = leans_along_x(before) == leans_along_x(view);
    return fStartPose == StartPose::flat && (agrees || tilt > 20) ? edge(leans_along_x(view))
                                                                  : Orientation::none;
}
