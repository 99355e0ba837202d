/*
 * Streams a few pictures in a camera's configurations, one after another, and counts the
 * successes. The camera is started once; each round then reads a configuration's size and flags,
 * configures a stream of its own, sends the usual commands between configuring and starting, and
 * waits for the pictures. A step that answers false ends the whole run at once, so the count is
 * only returned when no round has failed.
 */
#include "camera/test/configurations.h"

#include "arch/round_up.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/camera/shading.h"

#include <cstdio>

namespace camera::test {

namespace {

bool send_the_usual(chip::CameraHost& camera, std::uint16_t channel, std::size_t faces) {
    return chip::start_shading_and_tones(camera, channel) &&
           camera.ask<CISP_CMD_CH_LTM_RGB_TONE_CURVE_ENABLE>(channel, {.value = 1}) &&
           camera.ask<CISP_CMD_VEMRA_CH_TILE_REGION_SET>(channel,
                                                         {.value = {16, 16, {0, 0, 1000, 1000}}}) &&
           camera.ask<CISP_CMD_CH_FACE_DETECTION_ENABLE>(channel, {.value = 1}) &&
           camera.ask<CISP_CMD_CH_FACE_DETECTION_START>(channel) &&
           camera.lend(channel, CISP_POOL_FD, 4, {faces});
}

} // namespace

int stream_each_configuration(chip::CameraSystem& system, std::uint16_t channel,
                              bool only_two_exposures) {
    constexpr unsigned frames = 3, two_exposures = 1;
    chip::CameraHost& camera = system.camera;
    if (!camera.start(1u << channel)) return -1;
    const auto info = camera.ask<CISP_CMD_CH_INFO_GET>(channel);
    int streamed = 0;
    for (std::uint32_t number = 0; number < info->configCount; ++number) {
        const auto it =
            camera.ask<CISP_CMD_CH_CAMERA_CONFIG_GET>(channel, {.configuration = number});
        // Skipped configurations are not counted, so 0 is a good answer for a camera without two
        // exposures.
        if (only_two_exposures && (it->flags & two_exposures) == 0) continue;
        std::printf("camera %u, configuration %u: %ux%u\n", channel, number, it->width, it->height);
        // The scalers reach down to a quarter.
        const std::uint32_t width = arch::round_up(it->width / 4, 16u),
                            height = arch::round_up(it->height / 4, 2u);
        // The size has been rounded up to multiples of 16 and 2: a width of 1936 gives 484 and
        // then 496.
        chip::PreviewStream stream(camera, channel);
        if (!stream.configure(number, width, height) ||
            !send_the_usual(camera, channel, info->faces.size) || !stream.start() ||
            !stream.wait_for_pictures(frames) || !stream.stop())
            return -1;
        ++streamed;
    }
    return camera.stop() ? streamed : -1;
}

} // namespace camera::test
