#include "chip/host/camera/colours.h"

#include <cmath>

namespace chip {

namespace {

/// The lamps' whites lie along this row of the chroma plane, from 2,500 K on the right to 6,500 K.
constexpr float row = 18.75f, left = 10.8f, right = 22.7f;
/// How far beside them a grey thing may be seen.
constexpr float reach = 1.5f;

constexpr std::uint16_t lux_nodes[MAX_WEIGHT_MASK_LUXNODES] = {1, 60, 400, 1500, 6400, 20000};

} // namespace

bool choose_whites(CameraHost& camera, std::uint16_t channel) {
    constexpr std::size_t side = 32;
    sCIspCmdVemraChAWBHistogramWeightSet table = {.count = std::size(lux_nodes)};
    for (std::size_t node = 0; node < std::size(lux_nodes); ++node) {
        table.entries[node].lux = lux_nodes[node];
        for (std::size_t bin = 0; bin < side * side; ++bin) {
            const auto x = static_cast<float>(bin % side), y = static_cast<float>(bin / side);
            table.entries[node].weight[bin] =
                std::abs(y - row) <= reach && x >= left - reach && x <= right + reach;
        }
    }
    return camera.ask<CISP_CMD_VEMRA_CH_AWB_HISTOGRAM_WEIGHT_SET>(channel, table) &&
           camera.ask<CISP_CMD_VEMRA_CH_AWB_SCHEME_SET>(channel,
                                                        {.value = AWB_SCHEME_2D_HISTOGRAM});
}

} // namespace chip
