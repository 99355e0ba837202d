// What happens to the pictures before they are matched: scaling and filters.
#include "camera/drivers/PDE/RegsUpdate.h"

namespace {

constexpr std::uint32_t scalers[] = {TARSA_SCALER_0, TARSA_SCALER_1};
constexpr std::uint32_t filters[] = {TARSA_FILTER_0, TARSA_FILTER_1};

/// Cubic convolution.
double cubic(double x) {
    // Gives 1 at 0, and 0 at 1, 2 and beyond, so that a sample right on a pixel takes that pixel
    // alone. Halfway between pixels it gives 0.5625 for the near ones and -0.0625 for the far
    // ones.
    x = std::fabs(x);
    if (x <= 1) return (1.5 * x - 2.5) * x * x + 1;
    return x <= 2 ? ((-0.5 * x + 2.5) * x - 4) * x + 2 : 0;
}

struct Scaling {
    std::uint32_t inputWidth, inputHeight, outputWidth, outputHeight;
    // `step` is the distance between two output pixels, `phase` where the first one starts.
    double phase, step; ///< pixels of the input
};

void scale(tarsaRegs_t& regs, std::uint32_t scaler, const Scaling& how) {
    regs.put({{0x00C, {0, 11}, how.inputWidth - 1},
              {0x00C, {11, 11}, how.inputHeight - 1},
              {0x024, {0, 11}, 0},
              {0x024, {11, 11}, how.inputHeight - 1},
              {0x010, {0, 12}, how.outputWidth - 1},
              {0x010, {12, 12}, how.outputHeight - 1},
              {0x014, {0, 30}, fixed(how.phase, 17)},
              {0x018, {0, 30}, fixed(how.phase, 17)},
              {0x01C, {0, 18}, fixed(how.step, 17)},
              {0x020, {0, 18}, fixed(how.step, 17)}},
             scaler);
}

/// The same seven taps across and down.
void filter(tarsaRegs_t& regs, std::uint32_t scaler, const std::array<double, 7>& taps) {
    // Two taps share a word: tap 5 goes to the upper half of the third. Seven take four words, so
    // the second direction starts right behind the first.
    for (std::uint32_t i = 0; i < 7; ++i)
        for (const std::uint32_t direction : {0x034, 0x044})
            regs.put({direction + i / 2 * 4, {i % 2 * 16, 16}, fixed(taps[i], 14)}, scaler);
}

using Kernel = std::array<std::int16_t, 25>;

// clang-format off
constexpr Kernel dot_kernels[] = {
    {96, -8, -62, -8, 96,   96, -56, -132, -56, 96,   96, -72, -160, -72, 96,
     96, -56, -132, -56, 96,   96, -8, -62, -8, 96},
    {96, 68, 0, -68, -96,   68, 48, 0, -48, -68,   0, 0, 0, 0, 0,
     -68, -48, 0, 48, 68,   -96, -68, 0, 68, 96},
    {96, 96, 96, 96, 96,   -8, -56, -72, -56, -8,   -62, -132, -160, -132, -62,
     -8, -56, -72, -56, -8,   96, 96, 96, 96, 96},
    {192, 192, 160, 68, 0,   192, 192, 112, 0, -68,   160, 112, 0, -112, -160,
     68, 0, -112, -192, -192,   0, -68, -160, -192, -192},
    {0, 68, 160, 192, 192,   -68, 0, 112, 192, 192,   -160, -112, 0, 112, 160,
     -192, -192, -112, 0, 68,   -192, -192, -160, -68, 0},
};
// The taps of this kernel and the coarse one add up to 0, so an evenly bright area gives no
// response.
constexpr Kernel fine_kernel = {
    9, 4, 2, 4, 9,   4, -5, -10, -5, 4,   2, -10, -16, -10, 2,   4, -5, -10, -5, 4,   9, 4, 2, 4, 9};
constexpr Kernel coarse_kernel = {
    146, 67, 26, 67, 146,   67, -85, -159, -85, 67,   26, -159, -248, -159, 26,
    67, -85, -159, -85, 67,   146, 67, 26, 67, 146};
// These add up to 25 * 16 = 400, so unlike the two above it responds to brightness.
constexpr Kernel flat_kernel = {
    16, 16, 16, 16, 16,   16, 16, 16, 16, 16,   16, 16, 16, 16, 16,   16, 16, 16, 16, 16,
    16, 16, 16, 16, 16};
constexpr Kernel stereo_kernels[] = {
    fine_kernel, coarse_kernel, coarse_kernel, flat_kernel, flat_kernel};
// clang-format on

} // namespace

// Sets up both scalers alike, then corrects the first one. Stereo mode finally overwrites the
// first scaler with the infrared picture's values, so its part has to come last.
void RegsUpdate::ProduceBaseConfig() {
    const PCEDepthConfig& config = *config_;
    const CamParams& view = camsA_[config.swapCameras ? 1 : 0];
    // The middle of the first output pixel lies at 0.5 * step - 0.5 in the input, and the phase is
    // one pixel less: -1 at scale 1, -0.5 at scale 0.5.
    const double step = 1 / config.processingScale, phase = 0.5 * step - 1.5;
    const Scaling scaling = {
        view.sensorWidth, view.sensorHeight, view.width, view.height, phase, step};
    // Also selects the first scaler's mode below, so the base input size and that mode have to
    // agree.
    const bool unscaled = config.processingScale == 1 && config.scalerPhaseShift == 0;
    baseInputWidth_ = unscaled ? view.sensorWidth : view.width;
    baseInputHeight_ = unscaled ? view.sensorHeight : view.height;

    // Where the picture shrinks, the kernel widens.
    std::array<double, 7> taps;
    // A scale above 1 doesn't narrow the kernel. At 1 the taps are 0, 0, 0, 1, 0, 0, 0 and change
    // nothing. At 0.5 they are 0.5 in the middle, then 0.28125, 0 and -0.03125 to each side, which
    // still add up to 1 because of the factor in front.
    const double narrow = shift_.irScale >= 1 ? 1 : shift_.irScale;
    for (int i = 0; i < 7; ++i)
        taps[i] = narrow * cubic(narrow * (i - 3));
    for (const std::uint32_t scaler : scalers) {
        scale(regs_, scaler, scaling);
        filter(regs_, scaler, taps);
        regs_.put({{0x02C, whole_word, 0x01010000},
                   {0x030, whole_word, 0x01010000},
                   {0x054, whole_word, 0x01010004},
                   {0x824, {16, 16}, 0x0101}},
                  scaler);
    }
    // Must follow the loop, which has given both scalers the same phase. The shift counts output
    // pixels, hence the step.
    regs_.put({{TARSA_SCALER_0 + 0x014, {0, 30}, fixed(phase + step * config.scalerPhaseShift, 17)},
               {TARSA_SCALER_0 + 0x018, {0, 30}, fixed(phase + step * config.scalerPhaseShift, 17)},
               {TARSA_SCALER_0, {29, 3}, unscaled ? 2u : 1u},
               {TARSA_SCALER_0, {0}, 1},
               {TARSA_SCALER_1, {29, 3}, 2},
               {TARSA_SCALER_1, {0}, 1},
               {0x1B02C, {1}, 0},
               {0x1B02C, {3}, 0},
               {0x1B02C, {5}, 0}});
    // Ten units, 0x800 apart, with four widths and then four heights each. Only the upper halves
    // of the words change.
    for (std::uint32_t unit = 0; unit < 10; ++unit)
        for (std::uint32_t word = 0; word < 4; ++word)
            regs_.put({{0x10 + 4 * word, {16, 16}, view.width - 1},
                       {0x20 + 4 * word, {16, 16}, view.height - 1}},
                      TARSA_UNITS + 0x800 * unit);
    if (config.psbEnable) regs_.put({0x1B00C, {0, 2}, 0});
    if (!config.stereoMode) return;

    // The infrared picture comes through the first scaler, the colour one is scaled already.
    const CamParams& infrared = camsA_[1];
    // The output size below is rounded up to a multiple of 8: 0.51 * 640 = 326.4 becomes 328. The
    // step still follows from the exact scale.
    const double irStep = 1 / shift_.irScale;
    scale(regs_, TARSA_SCALER_0,
          {infrared.sensorWidth, infrared.sensorHeight,
           arch::saturate<std::uint32_t>(std::ceil(shift_.irScale * infrared.sensorWidth / 8) * 8),
           arch::saturate<std::uint32_t>(std::ceil(shift_.irScale * infrared.sensorHeight / 8) * 8),
           0.5 * irStep - 1.5, irStep});
    // Replaces the taps that the loop gave this scaler; the other one keeps its own.
    ProduceSoftTaps(TARSA_SCALER_0);
    regs_.put({{TARSA_SCALER_0, {29, 3}, 1},
               {TARSA_SCALER_0, {0}, 0},
               {TARSA_SCALER_1, {29, 3}, 5},
               {TARSA_SCALER_1, {0}, 1}});
    // Four taps for each of 32 places between two pixels. At i = 0 they are 0, 1, 0, 0, and at i =
    // 16 they are -0.0625, 0.5625, 0.5625, -0.0625. They add up to 1 before rounding. The outer
    // ones stay small, so their fields can be narrower.
    for (std::uint32_t i = 0; i < 32; ++i) {
        const double x = i / 32.0;
        regs_.put({{0x060 + 4 * i, {0, 11}, fixed(cubic(-1 - x), 12)},
                   {0x0E0 + 4 * i, {0, 14}, fixed(cubic(x), 12)},
                   {0x160 + 4 * i, {0, 14}, fixed(cubic(1 - x), 12)},
                   {0x1E0 + 4 * i, {0, 11}, fixed(cubic(2 - x), 12)}},
                  TARSA_SCALER_0);
    }
}

void RegsUpdate::ProduceSoftTaps(std::uint32_t scaler) {
    // Symmetric, and together 0.9999, so the brightness stays practically the same.
    filter(regs_, scaler, {0.0044, 0.054, 0.242, 0.3991, 0.242, 0.054, 0.0044});
}

void RegsUpdate::ProduceExtractedPreset() {
    const bool stereo = config_->stereoMode;
    // Both filters get the same five kernels. Three taps share a word, ten bits apart, so 25 taps
    // take nine words, the 0x24 bytes between kernels.
    for (const std::uint32_t filter : filters)
        for (std::uint32_t kernel = 0; kernel < 5; ++kernel)
            for (std::uint32_t i = 0; i < 25; ++i) {
                // A negative tap is widened with its sign: -248 becomes 0xFFFFFF08, whose low nine
                // bits, 0x108, are -248 again. Taps have to stay within -256 to 255.
                const std::int16_t tap = (stereo ? stereo_kernels : dot_kernels)[kernel][i];
                regs_.put({0x198 + 0x24 * kernel + i / 3 * 4,
                           {i % 3 * 10, 9},
                           static_cast<std::uint32_t>(tap)},
                          filter);
            }
    if (!stereo) {
        regs_.put({{0x090FC, {9}, 1}, {0x090F8, {8}, 1}});
        return;
    }
    for (const std::uint32_t filter : filters) {
        const bool second = filter == TARSA_FILTER_1;
        std::uint32_t& control = regs_.at(filter);
        // Keeps only the bits of the mask and sets all others anew. Bit 17 isn't in the mask, so
        // it is cleared for the first filter.
        control = (control & 0x000C40F8) | 0xFFF00004 | (second ? 1u << 17 : 0);
        std::uint32_t& levels = regs_.at(filter + 0x034);
        // Only bits 8 to 15 survive; both values leave them at zero.
        levels = (levels & 0x0000FF00) | (second ? 0x029A000E : 0x03B70013);
        regs_.put({{0x024, {16, 16}, 0x0101},
                   {0x030, {0}, 0},
                   {0x030, {4, 3}, 0},
                   {0x038, {0, 15}, 0x042E},
                   {0x038, {16, 15}, 0x085C},
                   {0x03C, {0, 15}, 0x0C8A},
                   {0x040, whole_word, 0x32E41B00},
                   {0x044, {0, 2}, 0}},
                  filter);
    }
}

void RegsUpdate::ProduceDrConfig() {
    // In stereo mode ProduceExtractedPreset has written these fields with values of its own, 4 in
    // the lowest three bits instead of 3, which must not be overwritten.
    if (config_->stereoMode) return;
    regs_.put({{TARSA_FILTER_0, {0, 3}, 3},
               {TARSA_FILTER_0, {20, 12}, 0xFFF},
               {TARSA_FILTER_1, {0, 3}, 3}});
}
