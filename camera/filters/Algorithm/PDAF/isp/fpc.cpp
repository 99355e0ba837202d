// Replaces focus pixels by a mean of their neighbours.

#include "camera/filters/Algorithm/PDAF/isp/dma.h"
#include "camera/filters/Algorithm/PDAF/isp/rounding.h"
#include "camera/filters/Algorithm/PDAF/isp/words.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/records/focus_pixels/settings.h"
#include "pellum/check.h"

namespace PDAF::ISP {
namespace {

// A coefficient of 256 stands for 1, and the centre is row 2, column 2 in a kernel stored row by
// row.
constexpr int side = 5, unity = 256, centre = 12;
using Kernel = std::int16_t[side][side];

// Coefficients in 1/256.
constexpr Kernel plain = {{-64, 0, 128, 0, -64},
                          {0, 0, 0, 0, 0},
                          {128, 0, 0, 0, 128},
                          {0, 0, 0, 0, 0},
                          {-64, 0, 128, 0, -64}};
// The coefficients sum to 256. Those on even rows and odd columns sum to 0, as do those on odd
// rows and even columns, so the other colours add detail but no level.
constexpr Kernel smooth = {{11, -31, 11, -31, 11},
                           {-31, 42, 62, 42, -31},
                           {11, 62, 0, 62, 11},
                           {-31, 42, 62, 42, -31},
                           {11, -31, 11, -31, 11}};
// Also sums to 256, but leans to the left and downwards, with 92 there against 30 on the opposite
// sides.
constexpr Kernel smooth_binned = {{6, -46, 33, -15, 6},
                                  {-15, 19, 30, 6, -15},
                                  {33, 92, 0, 30, 33},
                                  {-46, 56, 92, 19, -46},
                                  {6, -46, 33, -15, 6}};
constexpr Kernel smooth_second = {{-64, 0, 128, 0, -64},
                                  {-15, 0, 30, 0, -15},
                                  {128, 0, 0, 0, 128},
                                  {-15, 0, 30, 0, -15},
                                  {-64, 0, 128, 0, -64}};

// Halves go away from zero on both sides: 6144 gives 2 and -6144 gives -2. A plain shift would
// round negatives differently and unbalance kernels with mirrored signs.
constexpr std::int64_t rounded_12(std::int64_t value) {
    return value >= 0 ? (value + 2048) >> 12 : -((2048 - value) >> 12);
}

/// A kernel as it is built: a mix of the smooth one, weighted by colour, and the plain one.
struct Mixture {
    int at[side][side];
    int sums[2][2] = {}; ///< over even and odd rows and columns

    /// `weight` has 12 fraction bits, and so have the colours' multipliers.
    Mixture(const Kernel& table, int weight, const std::int64_t (&multipliers)[2][2]) {
        // A weight of 4096 takes only the coloured table and 0 only the plain one. The sums are
        // made from the rounded and clamped values, so that later corrections also remove the
        // rounding errors.
        for (int r = 0; r < side; ++r)
            for (int j = 0; j < side; ++j) {
                const std::int64_t coloured = rounded_12(multipliers[r % 2][j % 2] * table[r][j]);
                const std::int64_t mixed =
                    rounded_12(coloured * weight + plain[r][j] * (4096 - weight));
                at[r][j] = static_cast<int>(std::clamp<std::int64_t>(mixed, -2048, 2047));
                sums[r % 2][j % 2] += at[r][j];
            }
    }
    /// Takes `sum` from two coefficients, and what can't be halved from the first.
    static void take(int sum, int& first, int& second) {
        // A sum of 5 takes 3 from the first and 2 from the second; -5 adds 3 and 2. The kernel's
        // `sums` aren't updated.
        const int odd = sum % 2 == 0 ? 0 : sum > 0 ? 1 : -1;
        first -= odd + (sum - odd) / 2;
        second -= (sum - odd) / 2;
    }
    void store(std::uint32_t* to, bool transposed = false) const {
        for (int r = 0; r < side; ++r)
            for (int j = 0; j < side; ++j)
                set_bits(to[side * r + j], 0, 12,
                         static_cast<std::uint32_t>(transposed ? at[j][r] : at[r][j]));
    }
};

// Passes the pixel through unchanged.
void store_identity(std::uint32_t* to) {
    for (int i = 0; i < side * side; ++i)
        set_bits(to[i], 0, 12, i == centre ? unity : 0);
}

/// 0 where nothing can be divided by.
std::int64_t ratio(std::uint16_t gain, std::uint16_t to) { return to == 0 ? 0 : gain * 4096 / to; }

// Unbinned input gets an empty mask and 2x2 binning one chosen by phase, which must be below 4.
// Other binnings get all eight bits.
std::uint32_t neighbour_mask(const FPC::Input& input) {
    constexpr std::uint32_t masks[] = {0x7B, 0xDE, 0xED, 0xB7};
    if (input.binningX == 1 && input.binningY == 1) return 0;
    if (input.binningX != 2 || input.binningY != 2) return 0xFF;
    PELLUM_CHECK_TEXT(ASSERT, "false", input.binPhase < std::size(masks));
    return masks[input.binPhase];
}

} // namespace

// Writes control, thresholds, four kernels, the mix and limit, then the output's size and
// description. Strength and gain steer most of it: the kernels' weight and the mix both fade out
// as the total gain goes from 8 to 16. The noise table needs at least 65 entries.
void FPC::Gen(const Sensor& sensor, const Input& input, const std::uint32_t* noiseTable) {
    PELLUM_CHECK(PRE, (input.startX % 2) == 0);
    PELLUM_CHECK(PRE, (input.startY % 2) == 0);
    PELLUM_CHECK(PRE, (input.sizeX % 2) == 0);
    PELLUM_CHECK(PRE, (input.sizeY % 2) == 0);
    const SensorDescr& descr = *sensor.pDescr;
    PELLUM_CHECK_TEXT(ASSERT, "false", descr.arrangement <= 3);
    const bool binned = input.binningX > 1 || input.binningY > 1, touching = descr.arrangement == 2;
    set_bits(control, 0, 5, 8u | (input.enable ? 6u : 0u) | (binned ? 16u : 0u));
    set_bits(control, 5, 2, !binned && !touching ? 3 : 0);
    set_bits(control, 9, 4, 10u | input.enable);
    set_bits(control, 13, 8, neighbour_mask(input));
    set_bits(control, 21, 2, 1u | (binned ? 2u : 0u));

    const auto level = static_cast<float>(input.strengthLevel);
    const auto share = [](float value) { return std::clamp(value, 0.0f, 1.0f); };
    // The floor falls from 65535 at strength 1 or less, through 32768 at 3, to 1 at 5 and above,
    // where the noise decides.
    const float f = share((level - 1) * 0.25f), floor = f + (1 - f) * 65535;
    // Takes every second noise entry, up to number 64. A noise of 11 gives 28, unless the floor is
    // higher.
    for (int i = 0; i < 33; ++i) {
        const float noise = static_cast<float>(noiseTable[2 * i]) * 2.5f + 0.5f;
        set_bits(thresholds[i], 0, 16,
                 static_cast<std::uint32_t>(std::clamp(std::max(noise, floor), 0.0f, 65535.0f)));
    }

    // The smooth kernels need light and little gain.
    const float gains = static_cast<float>(input.gainC) / 256 *
                        (static_cast<float>(input.gainB) / 256) *
                        (static_cast<float>(input.gainA) / 256);
    // Total gains up to 8 give 1, 12 gives 0.5, and 16 or more give 0.
    const float low_gain = share((16 - gains) * 0.125f);
    // Grows between strengths 10 and 20. Strength 15 at a total gain of 12 gives 0.25, stored as
    // 1024.
    const int weight = static_cast<int>(share((level - 10) / 10) * low_gain * 4096 + 0.5f);
    std::uint32_t* const k[] = {kernels, kernels + 25, kernels + 50, kernels + 75};

    // Each colour's neighbours sum to nothing, and the centre's own to 1.
    const std::int64_t m0 = ratio(input.colorGain0, input.colorGain1),
                       m1 = ratio(input.colorGain2, input.colorGain1);
    // Even rows with even columns and odd rows with odd columns share the centre's colour and keep
    // a multiplier of 1; the others are scaled by their gain relative to it.
    Mixture first(binned ? touching ? plain : smooth_binned : smooth, weight,
                  {{4096, m0}, {m1, 4096}});
    auto& a = first.at;
    // Each correction changes coefficients of the same colour as its sum, next to the centre. All
    // of them must be done before storing, since the transposed copy is made from the same values.
    Mixture::take(first.sums[0][1], a[2][1], a[2][3]);
    Mixture::take(first.sums[1][0], a[3][2], a[1][2]);
    a[2][2] -= first.sums[0][0] + first.sums[1][1] - unity; // the diagonals are green, too
    first.store(k[0]);
    first.store(k[3], true);
    store_identity(k[1]);
    if (touching) {
        const std::int64_t m2 = ratio(input.colorGain0, input.colorGain2),
                           m3 = ratio(input.colorGain1, input.colorGain2);
        // Here the centre's colour is the one of colorGain2. Even rows with odd columns and odd
        // rows with even ones share a multiplier, so they are balanced together below.
        Mixture second(binned ? plain : smooth_second, weight, {{4096, m3}, {m3, m2}});
        auto& b = second.at;
        Mixture::take(second.sums[1][1], b[1][1], b[3][3]);
        Mixture::take(second.sums[0][0] - unity, b[0][2], b[4][2]);
        const int mixed = second.sums[0][1] + second.sums[1][0];
        // The halves must add up to the whole: 5 splits into 3 and 2, and -5 into -2 and -3. If
        // rounding turned 30 and -15 into 31 and -15, the two rows leave 2 and each middle loses
        // 1.
        b[1][2] -= mixed % 2 == 0 ? mixed / 2 : (mixed + 1) / 2;
        b[3][2] -= mixed % 2 == 0 ? mixed / 2 : (mixed - 1) / 2;
        second.store(k[2]);
    } else {
        store_identity(k[2]);
    }

    const float q = share((level - 5) / 5) * low_gain;
    // The mix runs from -8191 at q = 0, through 0 at q = 0.8, to 2048 at q = 1, within a signed
    // 14-bit field.
    set_pair(mixLevel, 14, rounded_within((q * 0.25f - (1 - q)) * 8191, -8192, 8191), 0);
    set_bits(mixOffset, 0, 11, 0);
    const float u = std::min(level / 100, 1.0f);
    // Ids are compared by their order, so where a new one is placed decides whether its sensor is
    // limited. The limit itself grows from 5 to 25, with 15 at strength 50.
    const bool unlimited = !input.forceLimit && descr.id > ModA_IMX353_2x1HHC_Esko;
    set_bits(limit, 0, 6, unlimited ? 0 : static_cast<std::uint32_t>(u * 25 + (1 - u) * 5 + 0.5f));
    for (std::uint32_t& bias : biases)
        set_bits(bias, 0, 8, 0);

    FocusLayout collected = {};
    std::uint32_t count = 0;
    if (input.dmaEnable)
        for (const auto& [type, grid] : descr.focusLayout) {
            // Cropping uses unbinned places, so it comes before binning. Patterns left without
            // pixels are skipped, and the rest are sorted before they are described.
            const Grid part =
                Grid::Bin(Grid::Crop(grid, input.startX, input.startY, input.startX + input.sizeX,
                                     input.startY + input.sizeY),
                          input.binningX, input.binningY);
            if (part.countX == 0 || part.countY == 0) continue;
            collected.patterns[collected.count++] = {type, part};
            count += static_cast<std::uint32_t>(part.countX * part.countY);
        }
    FocusLayout::Sort(collected);
    // Each collected pixel takes four bytes; without output the count stays 0.
    dmaByteSize = 4 * count;

    // A binning of 0 gives a size of 0 instead of a division by zero.
    const int width = input.binningX == 0 ? 0 : input.sizeX / input.binningX;
    const int height = input.binningY == 0 ? 0 : input.sizeY / input.binningY;
    HalfWords to(dmaDescription);
    if (dmaByteSize != 0) to.at(6).put({width, height});
    to.at(12).put({width, height});
    // Patterns start at place 14 with seven values each, so sixteen of them end just before the
    // window's values at 126.
    to.put(collected);
    to.at(126).put(
        {input.startX, input.startY, input.sizeX, input.sizeY, input.binningX, input.binningY});
}

} // namespace PDAF::ISP
