// How the pictures are matched (RG), and what becomes of the result (S2D, PSB).
#include "camera/drivers/PDE/RegsUpdate.h"
#include "camera/drivers/PDE/engine_registers.h"

#include <algorithm>

namespace {

// The middles of sixteen equal parts of 0 to 1, rounded: (0 + 0.5) / 16 = 0.0312 up to (15 + 0.5)
// / 16 = 0.9688.
constexpr double uniform_bins[] = {0.0312, 0.0938, 0.1562, 0.2188, 0.2812, 0.3438, 0.4062, 0.4688,
                                   0.5312, 0.5938, 0.6562, 0.7188, 0.7812, 0.8438, 0.9062, 0.9688};
// The steps grow from 0.0333 at the start to 0.1108 at the end, so the bins lie closest together
// near 0.
constexpr double narrowing_bins[] = {0.0159, 0.0492, 0.0847, 0.1228, 0.1636, 0.2075,
                                     0.2549, 0.3061, 0.3617, 0.4222, 0.4884, 0.561,
                                     0.641,  0.7297, 0.8286, 0.9394};

/// 0x9058 to 0x9068: for two cameras, for exchanged pictures, for the presets that shrink them,
/// and for all others.
constexpr std::uint32_t matching_modes[][5] = {
    {0x002E000B, 0x01500068, 0x29000540, 0xE000B800, 0x45},
    {0x015802AB, 0x01940164, 0x00000254, 0x00000000, 0x59},
    {0x01580003, 0x01940164, 0x00000254, 0x00000000, 0x59},
    {0x015A0003, 0x01960166, 0x00000256, 0x00000000, 0x59},
};

} // namespace

void RegsUpdate::ProduceRgConfig() {
    const PCEDepthConfig& config = *config_;
    const CamParams& secondary = camsA_[1];
    const std::uint32_t width = camsA_[0].width, height = camsA_[0].height;

    // The part of the secondary picture that the camera has seen itself.
    std::uint32_t first = 0, last = secondary.width - 1;
    // The borders are given in the sensor's pixels and have to be scaled. Rounding down on the
    // left and up on the right keeps columns that are partly covered: at a scale of 0.5, with 1280
    // columns and 5 padded on both sides, the range is 2 to 637.
    if (!config.rgFullWidth) {
        first = fixed(std::floor(config.processingScale * projectorPadLeft_));
        last = fixed(
            std::ceil(config.processingScale * (secondary.sensorWidth - projectorPadRight_ - 1.0)));
    }
    // Blocks of 16 pixels are counted from 0, and one is left out at each edge: a width of 640 has
    // 40 blocks, of which 1 to 38 are used. The subtractions are unsigned, so both sizes have to
    // be at least 32.
    regs_.put({{0x040, {0, 7}, 1},
               {0x040, {8, 7}, height / 16 - 2},
               {0x040, {16, 7}, 1},
               {0x040, {24, 7}, width / 16 - 2},
               {0x044, {7}, 1},
               {0x0B0, {0, 10}, 0},
               {0x0B0, {16, 10}, width / 2 - 8},
               {0x0B4, {0, 10}, 0},
               {0x0B4, {16, 10}, height / 2 - 8},
               {0x0B8, {0, 10}, width / 2 - 1},
               {0x0B8, {16, 10}, height / 2 - 1},
               {0x0C0, {0, 11}, first},
               {0x0C0, {16, 11}, last},
               {0x0C4, {0, 11}, 0},
               {0x0C4, {16, 11}, secondary.height - 1},
               {0x264, {0, 11}, 0},
               {0x264, {16, 11}, width / 2 - 1},
               {0x268, {0, 11}, 0},
               {0x268, {16, 11}, height / 2 - 1},
               {tarsa::match::options, {8, 8}, rgThreshold0_},
               {tarsa::match::options,
                {tarsa::match::is_exchanged},
                config.swapCameras || config.stereoMode},
               {0x0A4, {0, 8}, config.rgByte0},
               {0x0A8, {0, 8}, rgThreshold1_},
               {0x0A8, {16, 8}, config.rgByte1},
               {0x0A8, {24, 8}, config.rgByte2},
               {0x0EC, {16, 16}, 1},
               {0x0F8, {0, 3}, config.rgCtrlA},
               {0x0F8, {4, 2}, config.rgCtrlB},
               {0x0F8, {8}, config.rgCtrlC},
               {0x0FC, {0, 9}, config.rgLimitA},
               {0x0FC, {9}, config.rgFlagB},
               {0x0FC, {16, 5}, config.rgLimitC},
               {0x0FC, {24, 5}, config.rgLimitD}},
              TARSA_RG);

    const std::uint8_t preset = config.depthPreset;
    const bool shrinks = preset == 1 || preset == 4 || preset == 6 || preset == 8;
    // The first condition that holds wins: stereoMode goes before swapCameras, and a shrinking
    // preset counts only if neither is set.
    const auto& mode = matching_modes[config.stereoMode    ? 0
                                      : config.swapCameras ? 1
                                      : shrinks            ? 2
                                                           : 3];
    for (std::uint32_t i = 0; i < 5; ++i)
        regs_.put({0x058 + 4 * i, {0, i < 4 ? 32u : 8u}, mode[i]}, TARSA_RG);
    regs_.put({{0x194, {0, 16}, 0xFFFF}, {0x198, {0, 9}, shrinks ? 160u : 200u}}, TARSA_RG);

    // A square in the middle of 16 x 16 pixels is compared.
    const unsigned size = std::min<unsigned>(config.windowSize, 16), margin = (16 - size) / 2;
    for (std::uint32_t row = 0; row < 16; ++row) {
        // For a window of 12 the margin is 2: rows 2 to 13 get the mask 0x3FFC, and the others 0.
        // Two rows share a word, the even one in the low half.
        const bool inside = row >= margin && row < 16 - margin;
        regs_.put(
            {0x280 + row / 2 * 4, {row % 2 * 16, 16}, inside ? ((1u << size) - 1) << margin : 0},
            TARSA_RG);
        regs_.at(TARSA_RG + 0x1C0 + 4 * row) = config.rgFillValue;
        const double bin = (config.rgNonUniformBins ? narrowing_bins : uniform_bins)[row];
        // The same curve goes into four tables of 16 words. With 13 fraction bits, 1 would be
        // 8192, so the largest bin, 0.9688, is about 7936 and fits in 14 bits.
        for (std::uint32_t table = 0x300; table < 0x400; table += 0x40)
            regs_.put({table + 4 * row, {0, 14}, fixed(bin, 13)}, TARSA_RG);
    }
    for (unsigned i = 0; i < 8; ++i)
        regs_.put({0x0E4, {4 * i, 4}, config.rgNibble[i]}, TARSA_RG);

    // What follows is for two cameras only. ProduceDmaConfig clears bit 2 of 0x1B024 and 0x1B028,
    // so it has to run before this for the bits to stay set.
    if (!config.stereoMode) return;
    regs_.put({{0x09008, {0, 16}, 0x0D6B},
               {0x090A0, {16}, 1},
               {0x090A4, {28}, 1},
               {0x090AC, {0}, 1},
               {0x090AC, {8, 24}, 0x0A0F78},
               {0x09130, {8}, 0},
               {0x1B024, {2}, 1},
               {0x1B028, {2}, 1},
               {0x1B02C, {4, 2}, 1}});
}

/// As those of the sparse dots do, on whichever side the projector stands: both maps can be fused.
RegsUpdate::PairScale RegsUpdate::PairDisparities() const {
    const PCEDepthConfig& dots = depthPresets[1];
    const double pixels = calibration_.ir.efl * camsA_[2].t.data[0] /
                          (calibration_.ir.pixelSize / dots.processingScale);
    // `pixels` is the disparity at distance 1, and its sign tells the side. With 40000, a nearest
    // distance of 450 and a reference of 1000, the wall is 40000 * (1/450 - 1/1000) = 48.9,
    // rounded up to 49. With -40000 the far end is the limit, at almost infinite distance: 39.6
    // gives 40, plus 10 to spare.
    const double wall = pixels > 0
                            ? std::ceil(pixels * (1 / dots.minDistance - 1 / referenceDistance_))
                            : std::ceil(pixels * (1e-5 - 1 / referenceDistance_)) + 10;
    return {wall, 1 / pixels};
}

void RegsUpdate::ProduceS2dConfig() {
    double slope = -dxToDisparityScale_, shift = disparityOffset_;
    if (config_->stereoMode) {
        const PairScale pair = PairDisparities();
        slope = pair.step;
        shift = pair.wall;
    }
    shift_.s2dScale = slope;
    // The inverse distance at which the engine's line starts. With the step 1/40000 and the wall
    // 49 it is 0.001225 + 0.001 = 0.002225, just nearer than 450. Both values are kept in shift_
    // as well as in the registers.
    shift_.s2dOffset = slope * shift + 1 / referenceDistance_;
    // The slope is tiny and gets 38 fraction bits: 1/40000 becomes 6871948. A negative one goes
    // through a signed 64-bit number, as converting it straight to unsigned isn't defined, and bit
    // 1 of the options tells its sign.
    regs_.put({{tarsa::distance::options, {0}, 1},
               {tarsa::distance::options, {1}, slope < 0},
               {tarsa::distance::slope, whole_word,
                static_cast<std::uint32_t>(
                    arch::saturate<std::int64_t>(std::round(std::ldexp(slope, 38))))},
               {tarsa::distance::offset, whole_word, fixed(shift_.s2dOffset, 29)}},
              TARSA_S2D);
}

void RegsUpdate::ProducePsbConfig() {
    // Without it the block's words stay as the image has them; its enable bit isn't cleared here.
    if (!config_->psbEnable) return;
    regs_.put({{0x00, {0}, 1},
               {0x00, {8, 3}, 4},
               {0x10, {0, 16}, 0},
               {0x20, {0, 16}, 0},
               {0x30, whole_word, 0x3FC00000}},
              TARSA_PSB);
}
