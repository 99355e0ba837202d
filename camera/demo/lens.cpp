// The host moves the wide camera's lens and lights its torch; the board tells what happens.

#include "camera/demo/subjects.h"
#include "chip/host/camera/camera_stream.h"
#include "chip/host/camera/camera_system.h"

#include <cstdio>

namespace camera::demo {

namespace {

constexpr std::uint16_t lens_channel = 0;
constexpr std::uint32_t direct_focus = 0x710; // positions go past the focus filter

void tell_of_lens(chip::CameraSystem& system, const char* when) {
    const chip::Actuator& lens = system.cameras.actuator(lens_channel);
    const std::uint64_t now = system.board.clock().now();
    // The code and the distance come from the board's own actuator, not from what the firmware
    // says, so they show whether a command has reached the lens.
    std::printf("board:    %s the coil has code %u", when, lens.code());
    // Dioptres are the inverse of metres, so 4 of them mean 25 cm. Below 0.05 the distance would
    // pass 20 m and grow without bound towards 0, so it is left out.
    if (const double dioptres = lens.dioptres(now, now); dioptres > 0.05)
        std::printf(", and %.0f cm are sharp", 100 / dioptres);
    std::printf("\n");
}

} // namespace

bool show_lens_and_torch(chip::CameraSystem& system) {
    std::printf("\nThe host focuses by hand, and lights the torch.\n");
    chip::CameraHost& camera = system.camera;
    chip::CameraStream stream(camera, lens_channel);
    system.board.front_end().set_detail(chip::Detail::none); // nobody looks at these frames
    if (!stream.configure(6) || !stream.start() || !stream.wait_for_frames(2)) return false;
    tell_of_lens(system, "awake,");
    // The positions are meant to reach the lens unfiltered, so this is switched on before the
    // first and off again after the last.
    camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(lens_channel, {.property = direct_focus, .value = 1});
    for (const std::uint8_t position : {128, 255}) {
        // The four frames after each command give the lens time to move before the board is asked.
        if (!camera.ask<CISP_CMD_CH_FOCUS_POSITION_SET>(lens_channel, {.position = position}) ||
            !stream.wait_for_frames(4))
            return false;
        std::printf("host:     to position %u\n", position);
        tell_of_lens(system, "now");
    }

    camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(lens_channel, {.property = direct_focus, .value = 0});

    if (!camera.ask<CISP_CMD_CH_LED_TORCH_ON>(lens_channel, {.value = 255})) return false;
    // The firmware's figures come from a command, while the board's are read from the flash chip
    // after one more frame.
    const auto told = camera.ask<CISP_CMD_CH_LED_TORCH_CURRENTS_GET>(lens_channel);
    if (!told || !stream.wait_for_frames(1)) return false;
    const chip::FlashChip::Currents flowing = system.cameras.flash(0).torch();
    std::printf("firmware: the torch takes %u mA cool and %u mA warm\n"
                "board:    each of its two chips gives %.0f and %.0f\n",
                told->value.cool, told->value.warm, flowing.cool, flowing.warm);
    if (!camera.ask<CISP_CMD_CH_LED_TORCH_OFF>(lens_channel) || !stream.stop()) return false;
    tell_of_lens(system, "after the stop");
    system.board.front_end().set_detail(chip::Detail::coarse);
    // Only the cool current decides; the warm one is just printed.
    return flowing.cool > 0;
}

} // namespace camera::demo
