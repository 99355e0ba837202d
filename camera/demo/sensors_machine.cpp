// camera-sensors IMAGE: the host powers the camera up with other sensors each time, until it has
// had every one that a board can start. It plays two rounds with each, and the second is like the
// first.

#include "camera/demo/SensorRound.h"
#include "camera/demo/run.h"

#include <cmath>
#include <cstdio>

namespace {

using camera::demo::FittedSensor;
using camera::demo::SensorRound;

// Prints what the firmware told of the sensor and compares the measured rate and level with what
// the fitted sensor should give.
bool is_right(const FittedSensor& it, const SensorRound& round) {
    constexpr std::uint32_t secure_mode = 2;
    const double rate = 1 / round.frame.period_seconds;
    const double expected = round.expected_level();
    std::printf("firmware: %s, sensor %#x%s%s\n", it.name, round.info.sensorId,
                *round.info.moduleSerialString != 0 ? ", module " : "",
                round.info.moduleSerialString);
    if (!round.key.empty())
        std::printf("firmware: the sensor's key begins with %02x%02x%02x%02x%s\n", round.key[0],
                    round.key[1], round.key[2], round.key[3],
                    round.isSecure ? "; with the host's it protects its pictures" : "");
    std::printf("host:     %ux%u at %.2f frames a second; %.2f ms x %.2f give a level of %.0f, and "
                "%.0f is expected\n",
                round.frame.width, round.frame.height, rate, round.frame.exposure.seconds * 1000,
                round.frame.exposure.analog_gain, round.level, expected);
    // The rate may be off by 0.2 percent, so 30 a second passes from 29.94 to 30.06, and the level
    // by 5 percent. The secure flag is tested both ways: a sensor that claims it out of turn fails
    // too.
    return std::abs(rate / it.rate - 1) < 0.002 && std::abs(round.level / expected - 1) < 0.05 &&
           round.isSecure == (it.chip == &chip::vd56g0 && it.configuration == secure_mode);
}

bool show(chip::CameraSystem& system, std::span<const FittedSensor> sensors) {
    // The sensors are fitted before the boot, so the firmware starts with them in place.
    SensorRound::fit(system, sensors);
    if (!system.boot()) return false;
    for (const FittedSensor& it : sensors) {
        SensorRound first(system, it), second(system, it);
        // play() answers how many pictures came, and fewer than planned is a failure. The second
        // round starts only once the first has been found right.
        if (first.play(true) != first.pictures || !is_right(it, first) ||
            second.play(false) != second.pictures)
            return false;
        // Printed before the comparison, so the levels can be seen when the rounds differ.
        std::printf("host:     the preview's level is %d, the still's %d; once more, %d and %d\n",
                    first.preview, first.still, second.preview, second.still);
        if (!second.is_like(first)) return false;
    }
    return true;
}

} // namespace

int main(int argc, char** argv) {
    int number = 0;
    for (const auto& now : camera::demo::power_ups(camera::demo::fitted_sensors(chip::Scene()))) {
        std::printf("%sPower-up %d\n", number == 0 ? "" : "\n", number + 1);
        ++number;
        // Each power-up loads the image into a new core, so no state carries over. The board is
        // that of the group's first sensor, so a group can't be empty.
        const int result = camera::demo::run_unbooted(
            argc, argv, [&](chip::CameraSystem& system) { return show(system, now); },
            now.front().board);
        // The first failure ends the program with its own code: 2 when the image didn't load, 1
        // when the demonstration failed.
        if (result != 0) return result;
    }
    return 0;
}
