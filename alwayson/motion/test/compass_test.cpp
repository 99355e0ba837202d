// Calibrator, tracker of disturbances and heading filter together, as people use a tablet for some
// minutes. What helps in one row easily harms in another.

#include "alwayson/motion/attitude/VQCourseFilter.h"
#include "alwayson/motion/compass/VQCompassCalibrator.h"
#include "alwayson/motion/compass/VQFieldDisturbance.h"
#include "alwayson/motion/test/drawn.h"

#include <gtest/gtest.h>

#include <utility>

namespace {

// The earth's field is 48 long and the device's own iron 106, so an uncalibrated compass shows
// little but the iron.
constexpr VQVector earth{24, 0, -41.6f}, own_iron{100, -20, 30}; // microtesla

float between(chip::Noise& noise, float least, float most) {
    return static_cast<float>(noise.between(least, most));
}

// A magnet on the device turns with it and looks like more hard iron. One in the room keeps its
// direction in the world, and a passing one gets a new direction every 1 to 5 s. The strength is
// in microtesla, from and to are in seconds.
struct Magnet {
    enum Place : std::uint8_t { on_device, in_room, passing } place = on_device;
    float strength = 0, from = 0, to = 0;
};

struct Wrong {
    float calibration = 0, heading = 0; // seconds in which north is more than 15 degrees off
};

struct Surroundings {
    float host = -1;      ///< how far off the host's calibration is; none below 0
    float unevenness = 0; ///< of the building's field
    float room = 1;       ///< the strength of the field from the second minute on
    Magnet magnet{};
};

struct Use {
    const char* what;
    float seconds;
    float since; ///< from then on the compass is looked at
    Wrong wrong; ///< the most, on average
    Surroundings around{};
};

/// A tablet in the hands and on the table. Who begins without the host's calibration turns it well.
class Hand {
  public:
    Hand(unsigned seed, bool turnsWell) : fNoise(seed), fTurningWell(turnsWell ? 20 : 0) {}

    // Call it once for each sample of 10 ms, with rising times. The pose and the tremor move on by
    // a fixed share per call, whatever time has passed.
    VQQuaternion attitude(float time) {
        if (time < fTurningWell) {
            // Twenty seconds of this swing the tablet by up to 86 and 69 degrees about x and y,
            // while z goes round four times. The field is thus met from many sides.
            fNow = {1.5f * std::sin(time * 0.9f), 1.2f * std::sin(time * 0.53f), time * 1.3f};
            // Wanting the present z lets the hand settle into holding the tablet when the turning
            // ends, without spinning back.
            fWanted = {0.8f, 0, fNow.z};
        } else if (time >= fNext) {
            // A new pose is chosen every 2 to 12 s. In 18 of 100 cases it is flat on the table,
            // where it stays for up to 20 s more.
            fNext = time + between(fNoise, 2, 12);
            fWanted.z += drawn(fNoise, 0.9).z;
            fLies = between(fNoise, 0, 1) < 0.18f;
            fWanted.x = fLies ? 0 : 0.8f + drawn(fNoise, 0.15).x;
            fWanted.y = fLies ? 0 : drawn(fNoise, 0.12).y;
            if (fLies) fNext += between(fNoise, 0, 20);
        }
        // Each call covers a fortieth of the way, so a new pose is reached smoothly with a time
        // constant of 0.4 s.
        if (time >= fTurningWell) fNow = mad(fWanted - fNow, 0.025f, fNow);
        // The tremor settles at a deviation of about 0.01 radians. On the table nothing is added
        // and it dies away, but only once the tablet is really down and not while it is being
        // lowered.
        fTremor = fTremor * 0.97f + drawn(fNoise, fLies && fNow.x < 0.01f ? 0 : 0.0025);
        return normalised(rotation_by(VQVector{0, 0, fNow.z}) *
                          rotation_by(VQVector{fNow.x + fTremor.x, 0, 0}) *
                          rotation_by(VQVector{0, fNow.y + fTremor.y, 0}));
    }

  private:
    chip::Noise fNoise;
    float fTurningWell, fNext = 0;
    bool fLies = false;
    VQVector fNow{0.8f, 0, 0}, fWanted{0.8f, 0, 0}, fTremor{};
};

class Compass {
  public:
    // The calibration is a scale and a shift, so the offset has to be scaled as well. An offset of
    // 100 on x becomes a shift of -2.08.
    void seed(VQVector offset) {
        constexpr float scale = 1 / 48.f;
        fCalibrator.seed(
            {.confidence = 0.9f, .scale = {scale, scale, scale}, .shift = offset * -scale});
    }
    void feel(VQVector rate, VQVector gravity, VQVector field, std::uint64_t time) {
        if (const auto step = fSource.stepTo(rate, time)) {
            // This attitude comes from the gyroscope alone. The tracker of disturbances can
            // compare the field with it without leaning on a heading that the compass itself has
            // corrected.
            fIntegrated = normalised(fIntegrated * step->rotation);
            fFilter.propagate(*step);
        }
        fSource.addGyro(rate, time);
        fSource.addAccel(gravity);
        fFilter.updateGravity();
        fCalibrator.addAccel({gravity, time});
        fCalibrator.addField({field, time});
        fInput.samples.push(field);
        const VQVector calibrated = fInput.calibration.apply(field);
        fInput.magnitudeError = length(calibrated) - 1;
        // The filter is asked first, since the tracker needs its direction of down. A field also
        // doesn't count while the mean rate is 1 or more.
        fInput.isReliable = fFilter.isInitialized() &&
                            fDisturbance.isUndisturbed(calibrated, down_of(fFilter.quaternion()),
                                                       fIntegrated, time) &&
                            fSource.fRates.mean() < 1;
        // Comes last because the filter reads fInput, which has to hold this sample's field and
        // its verdict by then.
        fFilter.updateHeading();
    }
    const VQCalibration& calibration() const { return fInput.calibration; }
    const VQCourseFilter& filter() const { return fFilter; }

  private:
    // Members are built in this order, and the filter takes the source and the input, so both have
    // to come before it. The filter and the calibrator keep hold of this object's parts, so a
    // Compass must not be moved.
    VQMotionSource fSource{10'000};
    VQCompassInput fInput;
    VQCourseFilter fFilter{fSource, fInput};
    VQFieldDisturbance fDisturbance;
    VQQuaternion fIntegrated = vq::no_rotation;
    VQCompassCalibrator fCalibrator{2400,
                                    [](void* context, VQCalibrationRecord record) {
                                        auto& self = *static_cast<Compass*>(context);
                                        self.fInput.calibration = record.calibration;
                                        // What the tracker has learnt of the field was seen
                                        // through the old calibration, so it starts afresh with
                                        // the new one.
                                        self.fDisturbance = {};
                                    },
                                    this};
};

// Plays one row through with one seed and adds up the seconds in which north was wrong, once by
// the calibration alone and once by the filter.
Wrong wrong_in(const Use& use, unsigned seed) {
    const auto& [host, unevenness, room, source] = use.around;
    chip::Noise noise(seed * 1000);
    // The good turning is only for rows without the host's calibration that are looked at after
    // more than 130 s. The others have to do with ordinary handling.
    Hand hand(seed, host < 0 && use.since > 130);
    Compass compass;
    if (host >= 0) compass.seed(own_iron + normalised(drawn(noise, 1)) * host);
    VQVector magnet = normalised(drawn(noise, 1)) * source.strength, building{}, bend{};
    VQQuaternion before = hand.attitude(0);
    float next_place = 0, next_pass = 0;
    Wrong wrong;
    for (int i = 1; static_cast<float>(i) < use.seconds * 100; ++i) {
        const float time = static_cast<float>(i) / 100;
        if (time >= next_place) {
            next_place = time + between(noise, 15, 60);
            building = drawn(noise, unevenness);
        }
        if (source.place == Magnet::passing && time >= next_pass) {
            next_pass = time + between(noise, 1, 5);
            magnet = normalised(drawn(noise, 1)) * source.strength;
        }
        // The building's field changes its aim every 15 to 60 s, and the bend follows by a
        // hundredth per sample, in about a second, as if one walked there.
        bend = mad(building - bend, 0.01f, bend);
        const bool is_near = time >= source.from && time < source.to;
        const bool is_in_room = source.place != Magnet::on_device;
        // Magnets in the room are added here, in the world's axes. One on the device is added
        // further down, after the rotation into the device's axes.
        const VQVector place =
            earth * (time > 100 ? room : 1) + bend + (is_near && is_in_room ? magnet : VQVector{});
        const VQQuaternion attitude = hand.attitude(time), back = conjugate(attitude);
        const VQQuaternion turn = conjugate(std::exchange(before, attitude)) * attitude;
        const VQVector down = rotated(back, vq::reference_down), local = rotated(back, place),
                       field = local + own_iron + (is_near && !is_in_room ? magnet : VQVector{}) +
                               drawn(noise, 0.4);
        // The vector part of a small turn is half its angle, so over 0.01 s the rate is 200 times
        // as much: 1 radian per second gives 0.005. A quaternion and its negative are the same
        // turn, hence the sign of w.
        compass.feel(VQVector{turn.x, turn.y, turn.z} * (turn.w < 0 ? -200 : 200) +
                         drawn(noise, 0.001),
                     down + drawn(noise, 0.0008), field, 1'000'000 + 10'000ull * i);
        // Every tenth sample is judged, and each stands for the 0.1 s added below.
        if (i % 10 != 0 || time < use.since) continue;
        // Compares level directions only: the cosine falls below 0.9659 when they are more than 15
        // degrees apart. The earth's own north is {1, 0, 0}, as its field has no y.
        const auto is_off = [&](VQVector north) {
            constexpr float cosine_of_15_degrees = 0.9659f;
            const VQVector shown = normalised(across(north, down));
            // Where a building bends the field, either north is right.
            return dot(shown, normalised(across(local, down))) < cosine_of_15_degrees &&
                   dot(shown, rotated(back, {1, 0, 0})) < cosine_of_15_degrees;
        };
        wrong.calibration += 0.1f * is_off(compass.calibration().apply(field));
        wrong.heading += 0.1f * is_off(north_of(compass.filter().quaternion()));
    }
    return wrong;
}

TEST(MotionCompassUse, IsRightInEveryBuildingAndBehindMagnets) {
    using enum Magnet::Place;
    // The limits are seconds for the calibration and the heading, averaged over the runs. With a
    // magnet of 45 on the device from 160 to 170 s, for instance, either may be wrong for 1 s from
    // second 170 on.
    const Use uses[] = {
        {"first start", 300, 120, {1, 1}},
        {"first start, uneven building", 400, 120, {40, 10}, {.unevenness = 3}},
        {"started beside iron", 200, 60, {5, 10}, {.magnet{in_room, 15, 0, 60}}},
        {"iron on it for minutes", 600, 180, {90, 25}, {.magnet{on_device, 12, 180, 420}}},
        {"magnet for 10 s", 300, 170, {1, 1}, {.magnet{on_device, 45, 160, 170}}},
        {"magnet for 100 s", 400, 260, {6, 5}, {.magnet{on_device, 45, 160, 260}}},
        {"magnet in the room", 300, 200, {1, 1}, {.magnet{passing, 25, 160, 200}}},
        {"weaker room", 300, 160, {1, 1}, {.room = 0.9f}},
        {"magnet, weaker room", 400, 220, {5, 5}, {.room = 0.9f, .magnet{on_device, 45, 160, 220}}},
        {"magnet, stronger", 400, 220, {15, 60}, {.room = 1.1f, .magnet{on_device, 45, 160, 220}}},
        {"host's, right", 200, 10, {1, 1}, {.host = 0}},
        {"host's, right, uneven building", 300, 10, {5, 25}, {.host = 0, .unevenness = 3}},
        {"host's, 15 off", 300, 30, {20, 25}, {.host = 15}},
        {"host's, 40 off, uneven building", 300, 30, {60, 60}, {.host = 40, .unevenness = 3}},
        {"magnetised", 400, 200, {75, 20}, {.magnet{on_device, 20, 160, 1000}}},
    };
    constexpr unsigned runs = 4;
    for (const Use& use : uses) {
        Wrong sum;
        for (unsigned seed = 1; seed <= runs; ++seed) {
            const Wrong wrong = wrong_in(use, seed);
            sum.calibration += wrong.calibration / runs;
            sum.heading += wrong.heading / runs;
        }
        EXPECT_LE(sum.calibration, use.wrong.calibration) << use.what;
        EXPECT_LE(sum.heading, use.wrong.heading) << use.what;
    }
}

} // namespace
