// What the host learns of each camera's module and of its sensor's modes.

#include "camera/demo/subjects.h"
#include "chip/host/camera/camera_stream.h"
#include "chip/host/camera/camera_system.h"

#include <cstdio>

namespace camera::demo {

namespace {

// A ratio of 1 is stored as 16384, so 8192 prints as 0.500.
constexpr double ticks_a_second = 24e6, unit_ratio = 16384;

bool show_calibration(chip::CameraHost& camera, std::uint16_t channel,
                      const sCIspCmdChInfoGet& info) {
    const auto colours = camera.ask<CISP_CMD_CH_COLOR_CAL_ABS_GET>(channel);
    // An answer alone isn't enough: its record must also be marked valid, or the ratios aren't
    // printed.
    if (!colours || !colours->valid) return false;
    const sCIspColorCalRatios& grey = colours->ratios;
    std::printf("firmware: channel %u has sensor %#x in module %s\n", channel, info.sensorId,
                info.moduleSerialString);
    std::printf("          its grey has R/G %.3f and B/G %.3f under a bulb, %.3f and %.3f in "
                "daylight\n",
                grey.lowCCTrg / unit_ratio, grey.lowCCTbg / unit_ratio, grey.hiCCTrg / unit_ratio,
                grey.hiCCTbg / unit_ratio);
    std::printf("          its calibration has %u bytes, in the layout of revision %u\n",
                info.nvmSize, info.nvmRevision);
    // A module without focus is complete here and counts as a success, since it has no lens limits
    // to ask for.
    if (!info.focusPresent) return true;
    const auto limits = camera.ask<CISP_CMD_CH_FOCUS_NATIVE_LIMITS_GET>(channel);
    if (!limits) return false;
    std::printf("          its lens travels from code %u to %u\n", limits->value.lower,
                limits->value.upper);
    return true;
}

// Asks for one configuration at a time by its index, below the count that the channel's info gave.
// The first missing answer ends the list.
bool show_modes(chip::CameraHost& camera, std::uint16_t channel, std::uint32_t count) {
    std::printf("          its modes:");
    for (std::uint32_t index = 0; index < count; ++index) {
        const auto mode =
            camera.ask<CISP_CMD_CH_CAMERA_CONFIG_GET>(channel, {.configuration = index});
        if (!mode) return false;
        // A new line begins before every fifth mode except the first. The rate is in 1/256 frames
        // a second, and adding 128 rounds it: 7672, or 29.97, becomes 7800 >> 8 = 30.
        std::printf("%s %ux%u@%u", index % 5 == 0 && index != 0 ? "\n                    " : "",
                    mode->width, mode->height, (mode->maxFrameRate + 128) >> 8);
    }
    std::printf("\n");
    return true;
}

/// By the starts of two frames at the sensor.
bool show_rate(chip::CameraSystem& system, std::uint16_t channel) {
    chip::CameraStream stream(system.camera, channel);
    system.board.front_end().set_detail(chip::Detail::none); // nobody looks at these frames
    if (!stream.configure(0) || !stream.start() || !stream.wait_for_frames(2)) return false;
    // This has to be a copy, because the sensor goes on to later frames while the stream runs.
    const chip::SensorFrame before = system.cameras[channel].frame();
    if (!stream.wait_for_frames(2)) return false;
    const chip::SensorFrame& after = system.cameras[channel].frame();
    // Dividing by the difference of the frame numbers keeps the rate right even if more than two
    // frames have passed. Two frames in 1600000 ticks make 30 a second.
    std::printf("board:    in the first of them it sends %.2f frames a second\n",
                ticks_a_second * (after.number - before.number) /
                    static_cast<double>(after.start - before.start));
    const bool stopped = stream.stop();
    // Coarse detail comes back once the stream has stopped, whether or not the stop succeeded.
    system.board.front_end().set_detail(chip::Detail::coarse);
    return stopped;
}

} // namespace

// The channel's info comes first, because the other parts need it: the calibration prints its
// record, and the list of modes needs its count. The rate is measured last, with a stream of its
// own.
bool show_module(chip::CameraSystem& system, std::uint16_t channel) {
    const auto info = system.camera.ask<CISP_CMD_CH_INFO_GET>(channel);
    return info && show_calibration(system.camera, channel, info.record) &&
           show_modes(system.camera, channel, info->configCount) && show_rate(system, channel);
}

} // namespace camera::demo
