// camera-exposure IMAGE: the light on a grey card changes, and the picture finds its level again.

#include "camera/demo/ExposureWatch.h"
#include "camera/demo/run.h"
#include "chip/devices/scene/scene.h"

#include <cstdio>

namespace {

using camera::demo::ExposureWatch;
using Reading = ExposureWatch::Reading;

constexpr std::uint16_t wide = 0;
constexpr std::uint32_t binned = 8;

// The bar has one mark for every 8 steps of luma, so 128 gives 16 marks.
void print(const std::vector<Reading>& readings) {
    for (const Reading& it : readings)
        std::printf("host:     %5u us x %5.2f  %4u K, gains %.2f %.2f  brightness %4u %s%s\n",
                    it.microseconds, it.gain, it.kelvin, it.red, it.blue, it.brightness,
                    std::string(it.luma / 8, '#').c_str(), it.inBracket ? " bracket" : "");
}

// The first three readings are taken without a condition. Right after a change of light the
// picture may still seem level, and that would end the second watch at once. That one is limited
// to 20, so the last reading decides whether the level was really reached.
bool settle(ExposureWatch& watch) {
    print(watch.watch(3));
    print(watch.watch(20, ExposureWatch::is_level));
    return ExposureWatch::is_level(watch.last);
}

bool show(chip::CameraSystem& system) {
    ExposureWatch watch(system, wide);
    chip::Scene& scene = system.board.scene();
    scene.surfaces = chip::subjects::grey_card();
    std::printf("The wide camera looks at a grey card. Its aim is a brightness of 200.\n");
    if (!watch.configure(binned) || !watch.stream.start() || !settle(watch)) return false;

    // The name has to be set before the watch that delivers the picture to be saved.
    watch.save_next_as = "build/exposure-before.png";
    watch.watch(1);

    std::printf("\nFour times the light.\n");
    scene.light.lux *= 4;
    if (!settle(watch)) return false;

    std::printf("\nThe host locks the exposure, and the old light comes back.\n");
    // The lock comes before the light drops, or the exposure would start to follow. Held for four
    // times the light, a brightness of about 200 should fall to about 50, so more than 60 means
    // that the exposure has moved.
    if (!system.camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide)) return false;
    scene.light.lux /= 4;
    print(watch.watch(6));
    if (watch.last.brightness > 60) return false;

    std::printf("\nIt lets go.\n");
    if (!system.camera.ask<CISP_CMD_CH_AE_UPDATE_RESUME>(wide) || !settle(watch)) return false;

    std::printf("\nThe light turns warm.\n");
    scene.light.kelvin = 3192;
    print(watch.watch(8));
    // The estimate needn't match the light's 3192 K exactly, but has to come down to 3400 K or
    // less within eight readings.
    if (watch.last.kelvin > 3400) return false;
    watch.save_next_as = "build/exposure-after.png";
    watch.watch(1);
    std::printf("host:     saved build/exposure-before.png and build/exposure-after.png\n");

    std::printf("\nIt asks for a bracket of 1, 2 and 8 ms.\n");
    if (!system.camera.ask<CISP_CMD_CH_AE_BRACKETING_MANUAL_SET>(
            wide, {.count = 3, .times = {1000, 2000, 8000}, .gains = {256, 256, 256}}))
        return false;
    // Eight readings leave room for ordinary frames around the bracket. Exactly three must be
    // marked as part of it, one for each time asked for, and only then is the stream stopped.
    const std::vector<Reading> bracket = watch.watch(8);
    print(bracket);
    return std::ranges::count_if(bracket, &Reading::inBracket) == 3 && watch.stream.stop();
}

} // namespace

int main(int argc, char** argv) {
    // The channel has to be started before `show` can configure a stream on it.
    return camera::demo::run(argc, argv, [](chip::CameraSystem& system) {
        return system.camera.start(1 << wide) && show(system);
    });
}
