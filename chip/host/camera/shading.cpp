/*
 * Turns a camera module's measured light falloff into grids of correction gains and sends them to
 * the firmware. read_shading() asks for the sensor's size and the measured grid, then resamples
 * each colour plane to a fixed number of nodes by bilinear interpolation. send_shading() adds the
 * command header and sends only as much of the structure as the gains fill.
 * start_shading_and_tones() runs both along with the choice of whites and the tone curve.
 */
#include "chip/host/camera/shading.h"

#include "chip/host/camera/colours.h"

#include <cmath>

namespace chip {

namespace {

/// The two measured places around one, or the nearest two, and how far it lies from the first.
std::pair<std::size_t, float> between(std::span<const float> places, float at) {
    // The search leaves out the first and last place, so upper is between 1 and the last index and
    // both neighbours exist; this needs two places or more, in rising order. For places -1, 0, 1,
    // a position of 0.5 gives {1, 0.5}. A position outside gives a fraction below 0 or above 1,
    // which makes the interpolation extrapolate.
    const std::size_t upper =
        std::upper_bound(places.begin() + 1, places.end() - 1, at) - places.begin();
    return {upper - 1, (at - places[upper - 1]) / (places[upper] - places[upper - 1])};
}

} // namespace

std::unique_ptr<sCIspCmdVemraChLSCConfigure> read_shading(CameraHost& camera,
                                                          std::uint16_t channel) {
    const auto whole = camera.ask<CISP_CMD_CH_CAMERA_CONFIG_GET>(channel);
    const auto size = camera.ask<CISP_CMD_CH_SENSOR_PERMODULE_LSC_INFO_GET>(channel);
    const auto measured = camera.ask<CISP_CMD_CH_SENSOR_PERMODULE_LSC_GRID_GET>(channel);
    if (!whole || !size || !measured || !measured->valid) return nullptr;
    // Two lines each way are the least that between() can work with, and the upper limits keep the
    // spans below inside xs and ys.
    const std::size_t across = size->value.columns, down = size->value.rows;
    if (across < 2 || across > std::size(measured->xs) || down < 2 ||
        down > std::size(measured->ys))
        return nullptr;

    const auto width = std::uint16_t(whole->width), height = std::uint16_t(whole->height);
    // An interval that binning by four divides.
    constexpr std::uint16_t columns = 33, rows = 25;
    const auto interval = [](std::uint32_t length, std::uint32_t nodes) {
        // Works on half the length and rounds up to a multiple of 4, so that the last node lies at
        // or past the edge. Length 1920 with 33 nodes: 959 / 32 = 29, 29 / 4 = 7, (7 + 1) * 4 =
        // 32, and 32 * 32 = 1024 covers 960.
        return std::uint16_t(((length / 2 - 1) / (nodes - 1) / 4 + 1) * 4);
    };
    auto it = std::make_unique<sCIspCmdVemraChLSCConfigure>();
    it->lsCalibWidth = width;
    it->lsCalibHeight = height;
    // Runs through all four planes without a reset, so each dataOffset counts 16-bit gains from
    // the start: 0, 825, 1650, 2475.
    std::uint16_t* gain = it->gains;
    // Each colour has a plane of bytes; 255 is the light in the centre.
    const std::uint8_t* light = measured->grid;
    for (sLSCChannel* const grid : {&it->channelR, &it->channelGR, &it->channelGB, &it->channelB}) {
        *grid = {0,
                 interval(width, columns),
                 interval(height, rows),
                 std::uint16_t(gain - it->gains),
                 2 * columns,
                 0,
                 0,
                 columns,
                 rows};
        for (std::uint32_t row = 0; row < rows; ++row)
            for (std::uint32_t column = 0; column < columns; ++column) {
                // The interval is in half lengths, hence the factor 2; the result is 0 at one edge
                // and 1 at the other, or a little more for the last nodes.
                const auto [x, right] = between({measured->xs, across},
                                                2.0f * float(column * grid->gridIntervalX) / width);
                const auto [y, lower] =
                    between({measured->ys, down}, 2.0f * float(row * grid->gridIntervalY) / height);
                // Light 255 needs gain 1, light 51 needs gain 5. The floor of 1 prevents a
                // division by zero.
                const auto needed = [&](std::size_t i) {
                    return 255.0f / std::max<float>(light[i], 1);
                };
                const auto along = [&, x = x, right = right](std::size_t line) {
                    return std::lerp(needed(line * across + x), needed(line * across + x + 1),
                                     right);
                };
                *gain = std::uint16_t(
                    std::clamp(LSC_UNIT_GAIN * std::lerp(along(y), along(y + 1), lower) + 0.5f,
                               0.0f, 65535.0f));
                // The pointer moves on only here, after the gain has been stored and compared.
                grid->maxGain = std::max(grid->maxGain, *gain++);
            }
        light += across * down;
    }
    return it;
}

CameraHost::Status send_shading(CameraHost& camera, std::uint16_t channel,
                                sCIspCmdVemraChLSCConfigure& grids) {
    // Finds where the last plane ends, in gains; rowPitch is in bytes, hence the half. The grids
    // of read_shading() give 2475 + 25 * 66 / 2 = 3300.
    std::size_t gains = 0;
    for (const sLSCChannel& it : {grids.channelR, grids.channelGR, grids.channelGB, grids.channelB})
        gains = std::max<std::size_t>(gains, it.dataOffset + it.gridCountY * it.rowPitch / 2);
    grids.header = {.id = CISP_CMD_VEMRA_CH_COLOR_LSC_TABLE_SET};
    grids.header.dest.channel = channel;
    return camera.ask(std::as_writable_bytes(std::span(&grids, 1))
                          .first(std::min(grids.least + 2 * gains, sizeof(grids))));
}

bool start_shading_and_tones(CameraHost& camera, std::uint16_t channel) {
    const auto grids = read_shading(camera, channel);
    // The steps stop at the first failure. Whites are chosen even when no grids could be read, but
    // then nothing is sent, the tone curve isn't started and the result is false.
    return choose_whites(camera, channel) && grids &&
           send_shading(camera, channel, *grids) == CISP_STATUS_DONE &&
           camera.ask<CISP_CMD_VEMRA_CH_TONE_CURVE_ADAPTATION_START>(channel);
}

} // namespace chip
