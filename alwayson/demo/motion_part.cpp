/*
 * Boots a machine of its own with the motion services and plays five scenes on it, from the first
 * log lines to a walk upstairs. Each scene changes the simulated world or asks the hub for
 * something, lets emulated time pass with wait(), and then compares what MotionHost has gathered
 * from the hub's reports with what was done to the world. The first scene has to come first,
 * because it installs the listener, starts the image and enables the step counting that the last
 * one checks.
 */
#include "alwayson/demo/motion_part.h"

#include "alwayson/demo/machine.h"
#include "chip/host/hub/motion_host.h"
#include "chip/surroundings/activities.h"

#include <cstdio>
#include <memory>

namespace {

using namespace chip::hub;
using zeph::property::interval;

class MotionStory {
  public:
    bool start(const char* image) {
        std::puts("\n-- a new start, now with the motion services; from their compact log");
        world_.hard_iron = {100, -20, 30};
        // In microtesla: 24 along x and 41.57 downwards make a field of 48 that dips 60 degrees
        // below the horizon. It is set before the image starts, as is the magnet's offset, so the
        // firmware never sees another field.
        world_.world_field.set(0, {24, 0, -41.57});
        hub_.listen([this](const Report& report) { motion_.take(report); });
        if (!machine_.start(image, Boot::repeatable(1)) || !hub_.open() ||
            !motion_.send(motion::Configure{.LogLevel = 1}) || !motion_.introduce() ||
            !hub_.set("devmotion6", interval, 20'000) || !wait(0.3))
            return false;
        for (const std::string& line : motion_.log)
            if (!line.starts_with("VQOspryService") && line.size() < 100) std::puts(line.c_str());
        return motion_.logged("initialized down,1") == 1 &&
               motion_.send(motion::Configure{.enableActivity = 1, .enableStepCounting = 1});
    }

    bool raise() {
        std::puts("\n-- the device is raised from the table to 70 degrees");
        if (!wait(1)) return false;
        // The turn takes 0.5 s and the five waits 0.8 s, so the last attitude is taken at rest.
        // Reports come every 20 ms, as start() has asked, which gives back() something to return.
        world_.turn(machine_.now(), 0.5, chip::x_axis, 70);
        double angle = 0;
        for (int line = 0; line < 5; ++line) {
            if (!wait(0.16)) return false;
            const motion::Quaternion q = motion_.attitudes.back().attitude;
            // A turn by an angle about x has x = sin(angle / 2) and w = cos(angle / 2). For 70
            // degrees these are 0.574 and 0.819, and twice their arctangent is 70 again.
            angle = 2 * std::atan2(q.x, q.w) / chip::degree;
            std::printf("attitude %6.3f %6.3f %6.3f %6.3f: %4.1f degrees about x; orientation %d\n",
                        q.x, q.y, q.z, q.w, angle,
                        static_cast<int>(motion_.orientations.back().orientation));
        }
        for (const motion::GestureReport& gesture : motion_.gestures)
            std::printf("gesture %d\n", static_cast<int>(gesture.code));
        return std::abs(angle - 70) < 1 && motion_.gestures.size() == 2 &&
               motion_.orientations.back().orientation == motion::Orientation::minus_y &&
               hub_.set("devmotion6", interval, 0);
    }

    bool steady_the_camera() {
        std::puts("\n-- the camera asks for the attitude, for 100 ms");
        namespace isp = zeph::link;
        if (!machine_.camera.open(isp::motion) || !hub_.set("vqa", motion::camera_enabled, 1) ||
            !wait(0.1) || !hub_.set("vqa", motion::camera_enabled, 0))
            return false;
        const auto& packets = machine_.camera.received(isp::motion);
        std::printf("it gets %zu records\n", packets.size());
        // Sixteen records in 100 ms mean one every 6.25 ms or faster.
        return packets.size() >= 16;
    }

    bool find_north() {
        std::puts(
            "\n-- a magnet inside it adds (100, -20, 30) uT; it is tumbled, and ends facing west");
        chip::tumble(world_, machine_.now(), 8, 1);
        if (!hub_.set("devmotion", interval, 100'000)) return false;
        for (int line = 0; line < 5; ++line) {
            if (!wait(2.5)) return false;
            const auto& sample = motion_.device_motions["devmotion"].back();
            std::printf(
                "hard iron %6.1f %6.1f %6.1f, confidence %.2f; heading %5.1f +- %5.1f degrees\n",
                sample.hardIron.x, sample.hardIron.y, sample.hardIron.z, sample.confidence,
                sample.heading, sample.headingAccuracy);
        }
        // Only the heading decides, west being 270 degrees; the hard iron and the confidence are
        // printed but not checked.
        return std::abs(motion_.device_motions["devmotion"].back().heading - 270) < 3 &&
               hub_.set("devmotion", interval, 0);
    }

    bool climb() {
        std::puts(
            "\n-- the host sleeps until its user has walked for 10 s; 60 steps lead up 10.5 m");
        const double start = machine_.now();
        const double end = chip::go(world_, start, 60, chip::Gait::walking(1), 10.5);
        // The alarm is set while the host is still awake. Its duration is in microseconds, so this
        // is 10 s of walking.
        if (!motion_.send(
                motion::SetAlarm{.trigger = motion::trigger_walking, .duration = 10'000'000}) ||
            !hub_.sleep())
            return false;
        // Ends at the first wake request or with the walk. The check after it fails if no request
        // came, or more than one.
        while (hub_.wake_requests().empty() && machine_.now() < end)
            if (!wait(0.5)) return false;
        if (hub_.wake_requests().size() != 1) return false;
        std::printf("%4.1f s: woken, with reason %u\n", machine_.now() - start,
                    hub_.wake_requests()[0].value);
        if (!hub_.wake()) return false;
        while (machine_.now() < end + 15) {
            if (!wait(5.12)) return false;
            const auto steps = motion_.latest<motion::StepReport>();
            std::printf("%4.1f s: activity %#4x, %2u steps, %u floors up\n", machine_.now() - start,
                        motion_.latest<motion::ActivityReport>().word, steps.count, steps.floorsUp);
        }
        const auto steps = motion_.latest<motion::StepReport>();
        // The cast makes the difference signed: 57 steps give -3, which is within the 6 allowed.
        return std::abs(static_cast<int>(steps.count) - 60) <= 6 && steps.floorsUp == 3;
    }

  private:
    // False once the core has stopped, which ends the scene that waits.
    bool wait(double seconds) { return machine_.pass_quietly(seconds); }
    // Gives the text at an address in the firmware's memory, up to its first zero, or all 256
    // bytes if there is none.
    std::string_view text_at(std::uint32_t address) {
        const auto bytes = machine_.core.memory(address, 256);
        const std::string_view all(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        return all.substr(0, all.find('\0'));
    }

    // Must stay the first member: the references and motion_ below are initialised from it, in the
    // order of declaration. They and the listener point into this object, so it has to stay where
    // it was made.
    HubMachine machine_;
    chip::Surroundings& world_ = machine_.world;
    HubHost& hub_ = machine_.hub;
    MotionHost motion_{hub_, [this](std::uint32_t address) { return text_at(address); }};
};

} // namespace

bool show_motion(const char* image) {
    const auto story = std::make_unique<MotionStory>();
    return story->start(image) && story->raise() && story->steady_the_camera() &&
           story->find_north() && story->climb();
}
