// Headings that don't come from the compass: the camera's correction, and in a vehicle's holder the
// course over the ground.

#include "alwayson/motion/device_motion/VQOspryDMProvider.h"

void VQOspryDMProvider::visionBiasChanged() {
    const vq::VisionCompassBias vision = fVisionBias.read();
    // NaN fails this comparison too, and so is handled like an angle out of range: the stored bias
    // becomes 0 and the flag is cleared.
    const bool is_angle = std::fabs(vision.CompassBias) <= 180;
    for (Client* client = Client::first; client; client = client->next) {
        if (!client->takesVisionBias) continue;
        if (!client->attached) {
            VQ_log(
                "[VQOspryDMContainer] Ignoring vision compass bias received while inactive,bias,%f",
                vision.CompassBias);
            continue;
        }
        Client::Attachment& state = *client->attached;
        // A bias that doesn't apply still sets the reference, to a rotation by zero, which takes
        // back an earlier correction. A bias of 10 with an uncertainty of -1 is stored and
        // flagged, but doesn't turn the heading.
        const bool applies =
            client->usesCompass && is_angle && vision.EstimatedBiasUncertainty >= 0;
        state.visionBias = is_angle ? static_cast<float>(vision.CompassBias) : 0;
        state.mark(vq::status::vision_bias, is_angle);
        state.filter.setReference(
            rotation_by(VQVector{0, 0, applies ? state.visionBias * vq::radians_per_degree : 0}));
    }
}

void VQOspryDMProvider::gpsChanged() {
    const vq::Gps gps = fGps.read();
    const std::uint64_t now = OSPRY_get_current_timestamp();
    // Without a fix the last course stays, until steer() finds it too old.
    if (gps.source == gps.no_fix) return;
    forEachAttached([&](Client& client, Client::Attachment& state) {
        if (!client.usesCourse) return;
        // Taken before the check for a holder, so that a course is at hand as soon as the mode
        // begins. The mode itself is entered only while fMounted holds.
        takeCourse(state, gps, now);
        if (!fMounted || std::exchange(state.inCourseMode, true)) return;
        // Starts the 1200 seconds after which activityChanged() gives up a mode that no course has
        // aided.
        state.courseUsedAt = now;
        VQ_log("CourseCorrection, Enter courseMode. course_unc,%.2f,speed,%.2f,timestamp,%llu",
               gps.courseUncertainty, static_cast<float>(gps.speed) * gps.speed_unit, now);
    });
}

void VQOspryDMProvider::takeCourse(Client::Attachment& state, const vq::Gps& gps,
                                   std::uint64_t now) const {
    constexpr float degree = vq::radians_per_degree;
    const float speed = static_cast<float>(gps.speed) * gps.speed_unit;
    const float doubt = static_cast<float>(gps.speedUncertainty) * gps.speed_unit;
    // A negative speed is an unknown one.
    const bool stands =
        fSource.fRates.mean() < 1.5f * degree && speed >= 0 && speed < 0.5f && doubt < 1;
    // The speed has to exceed its own uncertainty by more than 1: 3 with a doubt of 1.5 will do, 3
    // with 2.5 won't. A speed that is neither standing nor fast enough, such as 0.8, leaves no
    // course at all.
    const bool has_course = speed >= 0 && speed - doubt > 1 && gps.course >= 0 &&
                            gps.course <= 360 && gps.courseUncertainty >= 0 &&
                            gps.courseUncertainty <= 45;
    if (!stands) {
        state.course.reset();
        if (has_course) state.course = {gps.course * degree, gps.courseUncertainty * degree};
    } else if (!state.hasHeldCourse || vq::age(now, state.courseTime) > 3 * vq::one_second) {
        // A vehicle that stands keeps the heading with which it stopped. Records come once a
        // second: after a gap it may stand elsewhere.
        state.course = {state.filter.heading(state.filter.quaternion()) * degree,
                        std::min(2 * state.filter.headingDeviation(), vq::pi / 2)};
        // Without north the filter's heading is no direction over the ground, so it can't be held.
        if (!state.filter.hasNorth()) state.course.reset();
    }
    // Later records of the same stop find this set and keep the held heading instead of taking the
    // filter's again, which would let its drift in. They still renew courseTime, so that steer()
    // goes on using the course.
    state.hasHeldCourse = stands;
    state.courseTime = now;
}

void VQOspryDMProvider::steer(Client::Attachment& state, std::uint64_t time) {
    if (!state.course || vq::age(time, state.courseTime) >= vq::one_second) return;
    // Counts as use even when the filter turns the course down; only the status flag depends on
    // its answer.
    state.courseUsedAt = time;
    if (state.filter.updateCourse(state.course->angle, state.course->accuracy))
        state.mark(vq::status::course_aided);
}

void VQOspryDMProvider::activityChanged() {
    const VQActivityRecord activity = fActivity.read();
    const std::uint64_t now = OSPRY_get_current_timestamp();
    const bool is_sure = activity.code >= activity.usual;
    const bool mounted =
        activity.inVehicle && is_sure && activity.steady && activity.steadyLevel >= 1;
    // Renewed by each mounted record, so the 90 seconds below run from the last one, not from the
    // first.
    if (mounted) fMountedAt = now;
    if (!std::exchange(fMounted, mounted) && mounted)
        VQ_log("CourseCorrection, Enter VehicularMounted");

    const VQCalibration& calibration = fCompassInput.calibration;
    const bool is_compass_good =
        calibration.level == vq::CalibrationLevel::selected && calibration.confidence >= 0.95f;
    forEachAttached([&](Client&, Client::Attachment& state) {
        if (!state.inCourseMode) return;
        // Read and cleared before any decision: a new calibration can end the mode only at the
        // first record after it.
        const bool recalibrated = std::exchange(state.hasNewCalibration, false);
        const bool on_foot = !mounted && is_sure && (activity.word & vq::word::pedestrian_group);
        const bool long_unmounted = vq::age(now, fMountedAt) > 90 * vq::one_second;
        const bool long_unaided = vq::age(now, state.courseUsedAt) > 1200 * vq::one_second;
        // A steady record in a vehicle keeps the mode even if it isn't sure enough to count as
        // mounted. Walking ends it at once, and the lack of a course ends it even in the holder,
        // after which gpsChanged() may enter it anew.
        const bool taken_out = !mounted && (long_unmounted || (recalibrated && is_compass_good)) &&
                               (!activity.steady || !activity.inVehicle);
        if (!on_foot && !taken_out && !long_unaided) return;
        state.inCourseMode = false;
        state.filter.leaveCourse();
        VQ_log("CourseCorrection, exit course mode : ped %d vto %d cto %d state %d cal %d", on_foot,
               long_unmounted, long_unaided, activity.word, recalibrated);
    });
}
