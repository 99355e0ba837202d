#include "chip/host/camera/colours.h"

#include "chip/devices/scene/colour.h"

#include <algorithm>
#include <cmath>

namespace chip {

namespace {

/// The lamps' whites lie near this row of the chroma plane, from 2,500 K on the right to 6,500 K.
constexpr float row = 18.75f, left = 10.8f, right = 22.7f;
/// How far beside them a grey thing may be seen.
constexpr float reach = 1.5f;

constexpr std::uint16_t lux_nodes[MAX_WEIGHT_MASK_LUXNODES] = {1, 60, 400, 1500, 6400, 20000};

/// How surely a colour is white; 0: never. Wood and skin lie between the lamps' whites, too, but a
/// little beside their line. And since most things are warmer than white, the cooler of two colours
/// is the likelier one. The numbers are tuned with photographs under three lamps.
std::uint8_t weight_of(float x, float y, std::uint16_t lux) {
    constexpr std::uint16_t dim = 60;
    constexpr float slope = -0.1f, width = 0.5f, warmth = 0.15f;
    const float from_left = x - left + reach;
    if (from_left < 0 || x > right + reach) return 0;
    // In dim light noise spreads the colours, and all within reach count alike.
    if (lux <= dim) return std::abs(y - row) <= reach ? 60 : 0;

    const float beside = y - row - slope * (x - left);
    if (std::abs(beside) > reach) return 0;
    const float likely = std::exp(-warmth * from_left - beside * beside / (width * width));
    return static_cast<std::uint8_t>(std::max(255 * likely, 1.0f));
}

/// What this kind of module makes of white. Each one's own ratios are in its memory.
bool tell_ideal_ratios(CameraHost& camera, std::uint16_t channel) {
    constexpr double illuminant_a = 2856, daylight = 5000;
    const auto ratio = [](double kelvin, float Rgb::*colour) {
        constexpr float unit = 16384;
        const Rgb white = sensor_white(kelvin);
        return static_cast<std::uint16_t>(std::lround(unit * white.*colour / white.g));
    };
    return bool{camera.ask<CISP_CMD_CH_COLOR_CAL_IDEAL_SET>(
        channel, {.ratios = {ratio(illuminant_a, &Rgb::r), ratio(illuminant_a, &Rgb::b),
                             ratio(daylight, &Rgb::r), ratio(daylight, &Rgb::b)}})};
}

} // namespace

bool choose_whites(CameraHost& camera, std::uint16_t channel) {
    constexpr std::size_t side = 32;
    sCIspCmdVemraChAWBHistogramWeightSet table = {.count = std::size(lux_nodes)};
    for (std::size_t node = 0; node < std::size(lux_nodes); ++node) {
        table.entries[node].lux = lux_nodes[node];
        for (std::size_t bin = 0; bin < side * side; ++bin) {
            const auto x = static_cast<float>(bin % side), y = static_cast<float>(bin / side);
            table.entries[node].weight[bin] = weight_of(x, y, lux_nodes[node]);
        }
    }
    return tell_ideal_ratios(camera, channel) &&
           camera.ask<CISP_CMD_VEMRA_CH_AWB_HISTOGRAM_WEIGHT_SET>(channel, table) &&
           camera.ask<CISP_CMD_VEMRA_CH_AWB_SCHEME_SET>(channel,
                                                        {.value = AWB_SCHEME_2D_HISTOGRAM});
}

} // namespace chip
