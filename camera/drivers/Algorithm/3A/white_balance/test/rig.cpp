/*
 * Builds a synthetic camera front end, so that white balance can be tested under known light. The
 * scene renders its tiles, puts luma in place of green in two pixel filters, and fills the colour
 * histogram through its own floating-point model of the hardware's plane. That model and the
 * configuration given to the core share one set of coefficients, so both start on the same plane.
 * Painting or a change of light shows in the statistics after the next Shoot.
 */
#include "camera/drivers/Algorithm/3A/white_balance/test/rig.h"

#include "chip/devices/scene/scene.h"

namespace awb::test {

namespace {

// The weights 989 + 2994 + 113 make 4096, so a grey keeps its level in luma. In the second matrix
// the last two rows add up to 0 and -1, so a change of brightness, which shifts all three
// logarithms alike, hardly moves a colour on the plane.
constexpr sFEStatCSCConfig startingCSC = {{4096, 0, 0, 989, 2994, 113, 0, 0, 4096},
                                          {0, 4096, 0, 2213, 1233, -3446, 3446, -5660, 2213},
                                          {0, 28592, 16989},
                                          {0, 0, 0},
                                          {0xffff, 0xffff, 0xffff},
                                          {8192, 8192},
                                          0};
constexpr std::array<u16, 30> startingHistogram = {
    221, 223, 226, 228, 230, 232, 234, 237, 239, 242,   244, 246, 248, 251, 253,
    512, 514, 514, 770, 771, 771, 771, 3,   0,   16384, 0,   0,   0,   0,   1};

constexpr u32 samplesOfPatch = 4;
constexpr float pixelNoise = 0.03f;

double weighted_luma(double red, double green, double blue) {
    return (989 * red + 2994 * green + 113 * blue) / 4096;
}

// Luma is linear, so it can be worked out from the sums without the counts. Filter 0 keeps its
// green. The sums are overwritten, so a second pass over the same tiles would take luma for green.
void put_luma_for_green(_TILE_Stat_Elem& sums) {
    for (const std::size_t filter : {1, 2})
        sums.green[filter] =
            u32(weighted_luma(sums.red[filter], sums.green[filter], sums.blue[filter]) + 0.5);
}

/// As the hardware does it: all rows of its matrix, on the three logarithms.
std::size_t hardware_bin(chip::Rgb level) {
    const float logarithms[] = {level.r, float(weighted_luma(level.r, level.g, level.b)), level.b};
    float x = startingCSC.offset[1] / 256.f, y = startingCSC.offset[2] / 256.f;
    for (std::size_t i = 0; i < 3; ++i) {
        // An octave is 32 units, so levels from 1 to 256 span 0 to 256. The floor of 1 keeps black
        // from giving the logarithm of zero.
        const float units = 32 * aaa::logarithm2(std::max(logarithms[i], 1.f));
        x += units * startingCSC.csc[3 + i] / 4096;
        y += units * startingCSC.csc[6 + i] / 4096;
    }
    const auto bin = [](float value) { return std::size_t(std::clamp(value, 0.f, 63.f)); };
    // A column is four units wide, a row only one. Clamping comes before the conversion, as a
    // negative float has no defined value as size_t.
    return bin(y) * FE_COLOR_HISTOGRAM_SIDE + bin(x / 4);
}

} // namespace

ColourScene::ColourScene() {
    kelvin = 6500;
    SetLux(1000);
}

chip::Rgb ColourScene::ChartColour(unsigned patch) { return chip::subjects::chart_colour(patch); }

void ColourScene::Paint(int left, int top, int columns, int rows, chip::Rgb colour) {
    SmallScene::Paint(left, top, columns, rows, chip::sensor_colour(colour) * (1 / greyCard.g));
}

void ColourScene::HangChart() {
    Paint(0, 0, aaa::grid_side, aaa::grid_side, greyCard);
    for (int patch = 0; patch < 24; ++patch)
        Paint(2 + patch % 6 * 2, 4 + patch / 6 * 2, 2, 2, ChartColour(unsigned(patch)));
}

void ColourScene::SetLux(float level) {
    constexpr float luxSeconds = 25; // white stays just below clipping
    lux = level;
    // Exposure shrinks as the light grows, 25 ms at 1,000 lux and 50 ms at 500, so the picture
    // keeps its level.
    meta.ae.exposure = saturate<u32>(luxSeconds / level * pixel_clock);
    meta.ae.luxLevel = meta.ae.luxLevelLow = meta.ae.luxLevelHigh = u16(level);
}

void ColourScene::Shoot() {
    SmallScene::Shoot();
    const aaa::StatsView::Header& head = Header();
    std::for_each_n(At<_TILE_Stat_Elem>(head.tiles.offset), aaa::grid_side * aaa::grid_side,
                    put_luma_for_green);
    std::for_each_n(At<_AEAWB_Stat_Elem>(head.AEAWBWindowOffset()), FE_NUM_AWBAE_WINDOWS,
                    put_luma_for_green);
    if (!head.colorHistEnable) return;

    u32* const counts = At<u32>(head.ColorHistOffset());
    std::fill_n(counts, FE_COLOR_HISTOGRAM_SIDE * FE_COLOR_HISTOGRAM_SIDE, 0);
    const auto noise = [this] { return noise_.between(1 - pixelNoise, 1 + pixelNoise); };
    for (int patch = 0; patch < aaa::grid_side * aaa::grid_side; ++patch) {
        const chip::Rgb level = Level(patch / aaa::grid_side, patch % aaa::grid_side);
        if (level.g < 1) continue;
        // Inside braces the three noise calls run from left to right, so the same seed gives each
        // channel the same noise with any compiler.
        for (u32 sample = 0; sample < samplesOfPatch; ++sample)
            counts[hardware_bin(level * chip::Rgb{noise(), noise(), noise()})] +=
                tile_quads / samplesOfPatch;
    }
}

void configure_front_end(CAWBAFE& core) {
    core.UpdateCSCConfig(startingCSC);
    core.UpdateColorHistConfig(std::bit_cast<sFEStatColorHistConfig>(startingHistogram));
}

void load_grey_band(CAWBAFE& core) {
    static std::array<sCIspCmdVemraChAWBHistogramWeightEntry, MAX_WEIGHT_MASK_LUXNODES> masks;
    std::array<sCIspCmdVemraChAWBPostTintParamEntry, MAX_WEIGHT_MASK_LUXNODES> tints;
    for (std::size_t node = 0; node < masks.size(); ++node) {
        masks[node].lux = luxNodesDefault[node];
        for (u32 bin = 0; bin < bins; ++bin) {
            const u32 row = bin / side, column = bin % side;
            masks[node].weight[bin] =
                row >= 15 && row <= 22 && column >= 8 && column <= 23 ? 16 : 0;
        }
        tints[node] = {.a = 32, .b = 0, .reserved = {}};
    }
    core.SetHistogramWeight(masks);
    core.SetPostTintParam(tints);
}

} // namespace awb::test
