// The spatial filters of luma and chroma.

#include "camera/IspEngine/driver/Fiske/CISPNOIProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/noise.h"

namespace nf = isp::noise::spatial;

namespace {

using NoiseCurve = std::array<float, noise::level_count>; ///< at noise::standard_levels

/// Scaling averages the sensor's own noise away faster than that of the light.
NoiseCurve scaled_down(const noise::Result& deviations, std::uint32_t areaRatio) {
    // Holds standard deviations, not variances; the formula below squares them where it has to.
    NoiseCurve curve;
    std::ranges::transform(deviations, curve.begin(),
                           [](std::uint32_t it) { return static_cast<float>(it); });
    // A ratio of 1024 means an unscaled frame, so from there on the curve stays as modelled.
    if (areaRatio >= 1024) return curve;
    // The copy of curve[0] matters, since the loop overwrites that entry on its first pass while
    // later levels still need the old value.
    const float area = static_cast<float>(areaRatio) / 1024, dark = curve[0];
    // Splits a variance into the dark part and the rest, and multiplies the first by area squared
    // and the second by area. With area 0.25, dark 4 and a deviation of 5, the root is of 16 + 9 /
    // 0.25 = 52, and a quarter of it is 1.80. The lower limit of 0 catches levels quieter than the
    // dark one, and an area of 0 must not reach the division.
    for (float& it : curve)
        it = area != 0
                 ? area * std::sqrt(std::max(dark * dark + (it * it - dark * dark) / area, 0.0f))
                 : 0;
    // At the dark level there is no second part, so the deviation simply shrinks with the area.
    curve[0] = area * dark;
    return curve;
}

/// The noise of one row of the matrix behind the white balance: red's, green's and blue's add up.
NoiseCurve behind_matrix(const NoiseCurve& sensor, const std::array<float, 3>& gains,
                         const std::int16_t* row) {
    // Deviations are added here, not variances, so the three colours' noise is summed linearly.
    NoiseCurve sum = {};
    // The variance at the darkest level stands for the noise that is there without light.
    const float dark = sensor[0] * sensor[0];
    for (std::size_t colour = 0; colour < gains.size(); ++colour) {
        // The sign of a coefficient doesn't matter to noise; 4096 gives a weight of 1, and -2048
        // one of 0.5.
        const float gain = gains[colour], weight = static_cast<float>(std::abs(row[colour])) / 4096;
        // Such a colour adds nothing, and a zero would be a divisor further down.
        if (weight == 0 || gain == 0) continue;
        // Dark noise is amplified along with the signal, so its variance grows with the square of
        // the gain.
        const float base = gain * (gain * dark);
        for (std::size_t i = 0; i < sum.size(); ++i) {
            const float variance = sensor[i] * sensor[i];
            // The part due to light grows with the gain just once: a given level behind the gain
            // comes from a sensor level that is lower by the same factor. For gain 2, dark 4 and
            // variance 13 this gives 4 * (4 + 9 / 2) = 34, of which 16 is base.
            const float amplified =
                gain == 1 ? variance : gain * (gain * (dark + (variance - dark) / gain));
            // The weight is treated as the gain was: squared for the dark part, once for the rest.
            // With the 34 and 16 from above and a weight of 0.5, the root is of 16 + 18 / 0.5 =
            // 52, and half of it, 3.61, is added.
            sum[i] += weight * std::sqrt(std::max(base + (amplified - base) / weight, 0.0f));
        }
    }
    return sum;
}

/// At so many evenly spaced levels, rounded.
template <std::size_t count>
std::array<std::uint32_t, count> resampled(const NoiseCurve& curve) {
    // Both lists of levels must ascend, and the last standard level may not lie below the last
    // even one, or the search would run past the end.
    const auto& levels = noise::standard_levels;
    std::array<std::uint32_t, count> values;
    // Starting at 1 keeps right - 1 valid, also for a level equal to the first standard one.
    std::size_t right = 1;
    for (std::size_t i = 0; i < count; ++i) {
        const std::uint16_t level = blocks::even_levels<count>[i];
        // right isn't set back between levels, so one pass over the standard levels serves the
        // whole result.
        while (level > levels[right])
            ++right;
        const auto part = static_cast<float>(level - levels[right - 1]),
                   piece = static_cast<float>(levels[right] - levels[right - 1]);
        // Linear between the two neighbours: halfway between 10 and 20 lies 15. The half for
        // rounding is added in double, because a float above 8388608 can't hold it.
        values[i] = arch::saturate<std::uint32_t>(
            double{curve[right - 1] + (curve[right] - curve[right - 1]) * part / piece} + 0.5);
    }
    return values;
}

// Modes are cut to two bits, but size and count aren't: a size above 15 would run into the second
// mode at bit 8. Size 1 and count 1 with both modes 0 make 0x10010.
constexpr std::uint32_t window_word(std::uint32_t size, std::uint32_t count,
                                    std::uint32_t firstMode, std::uint32_t secondMode) {
    return (firstMode & 3) | size << 4 | (secondMode & 3) << 8 | count << 16;
}

} // namespace

// Brings the spatial filter into a known state that doesn't depend on a sensor. The luma, Cb and
// Cr noise tables aren't written here; they come with NFApply().
void CISPNOIProcDrvFiske::NFBlockInit() {
    // The values are matched by position, so reordering the fields of sNFConfiguration would
    // silently change this setup.
    static constexpr sNFConfiguration luma = {
        0, 1, {0, 1}, 1, 1, 0, 0, {0x1DF00, 0, 0}, {0xDEFF, 0xFFFF, 0xFFFF}, 0};
    static constexpr sCNFConfiguration chroma = {.enable = {1, 1, 1},
                                                 .mode = {1, 1},
                                                 .option4 = 0,
                                                 .option3 = 0,
                                                 .option1 = 0,
                                                 .option0 = 0,
                                                 .window = {1, 1, 0, 0},
                                                 .minCount = 1,
                                                 .minCount2 = 1,
                                                 .clipMin = {},
                                                 .clipMax = {0xFFFF, 0xFFFF},
                                                 .horizontalOptions = {},
                                                 .horizontalMode = 0,
                                                 .windowSizes = {{1, 1}, {1, 1}},
                                                 .windowModes = {},
                                                 .horizontalCounts = {1, 1},
                                                 .horizontalLimit = 1,
                                                 .verticalWeights = {16, 12, 12}};
    static constexpr std::uint16_t flat[] = {2047, 2047, 2047, 2047, 2047};
    // Weights fall off evenly from the middle, whose own entry is 0. Neither this array nor the
    // taps can be const, since NFYCoeffAccess() takes the same pointers for reading back.
    std::uint8_t kernel[] = {1, 2, 2, 2, 1, 2, 3, 4, 3, 2, 2, 4, 0,
                             4, 2, 2, 3, 4, 3, 2, 1, 2, 2, 2, 1};
    bool taps[std::size(kernel)];
    std::ranges::fill(taps, true);
    // Falls in a straight line from 4096 at entry 0 through 2048 at entry 24 to 85 at entry 47;
    // the rest stay 0. The 24 is half the divisor and rounds.
    std::uint16_t ramp[65] = {};
    for (int i = 0; i < 48; ++i)
        ramp[i] = static_cast<std::uint16_t>((4096 * (48 - i) + 24) / 48);

    NFBypass(false);
    ConfigNF(&luma);
    ConfigCNF(&chroma);
    NFYCoeffAccess(kernel, taps, true);
    CNFFiltCoeffSet(flat);
    CNFHorzFiltCoeffSet(0x7FFF);
    NFVertFiltLUTAccess(ramp, 4, true);
}

// Computes only; no register changes until NFApply(). The sensor's noise is modelled, reduced for
// scaling, carried through white balance and colour matrix, and then weighted with the tuning and
// the caller's strengths.
void CISPNOIProcDrvFiske::NFProcess(std::uint32_t sensorId, bool secondModel,
                                    std::uint8_t lumaStrength, std::uint8_t chromaStrength,
                                    std::uint16_t analogGain, std::uint16_t,
                                    std::uint16_t digitalGain, std::uint16_t modeAux, bool binned,
                                    bool useGainTables, std::uint16_t sensorMode,
                                    std::uint16_t levelScale, std::uint32_t areaRatio,
                                    bool nfVariant, const sBTRGGB16* wbGains,
                                    const std::int16_t* colourMatrix) {
    noise::Result deviations;
    blocks::noise_model().GetStdTableByID(sensorId,
                                          {false, secondModel, binned, useGainTables, false,
                                           sensorMode, analogGain, digitalGain, modeAux,
                                           levelScale},
                                          noise::standard_levels, deviations.data(), true);
    // Scaling comes before the colours are mixed, as it needs the dark part of the sensor's own
    // curve.
    const NoiseCurve sensor = scaled_down(deviations, areaRatio);
    // Green is the reference with a gain of 1. If gr is 0, red and blue get 0 and behind_matrix()
    // leaves them out instead of dividing by it.
    const auto over_green = [&](std::uint16_t gain) {
        return wbGains->gr != 0 ? static_cast<float>(gain) / static_cast<float>(wbGains->gr) : 0;
    };
    const std::array gains = {over_green(wbGains->r), 1.0f, over_green(wbGains->b)};
    NoiseCurve luma = behind_matrix(sensor, gains, colourMatrix);
    // Raises the darkest level alone, but as resampled() interpolates, table entries between the
    // first two standard levels rise with it.
    luma[0] *= 4;

    sCLRProcNFConfigEsko tuning = {};
    blocks::needed(CTuningParamService::OfSensor(sensorId)).NFSettingEsko(nfVariant, &tuning);
    // A strength of 128 leaves the tuned gain as it is; 64 halves it.
    const std::uint32_t lumaFactor = std::uint32_t{tuning.gain} * lumaStrength >> 7;
    // The product needs the 64 bits of the parameter. With a factor of 1024, a value of 655360
    // becomes 10: the shift by 26 takes off 10 bits for the factor and 16 more, and 1 << 25
    // rounds. Larger results stop at 65535.
    std::ranges::transform(resampled<33>(luma), nfLuma_, [&](std::uint64_t it) {
        return static_cast<std::uint16_t>(
            std::min<std::uint64_t>((it * lumaFactor + (1 << 25)) >> 26, 65535));
    });

    // Grey lies in the middle of the chroma tables.
    const std::uint32_t chromaFactor = tuning.factor[1] * chromaStrength;
    // Nine levels serve 17 entries, mirrored around entry 8: entries 0 and 16 both take half[8],
    // and entry 8 takes half[0]. The shift by 17 here and by 16 below make 33, which matches
    // luma's 26 and the 7 already taken from its factor.
    const auto chroma = [&](const std::int16_t* row) {
        const std::array half = resampled<9>(behind_matrix(sensor, gains, row));
        std::array<std::uint32_t, 17> all;
        for (int i = 0; i < 17; ++i)
            all[i] = static_cast<std::uint32_t>(
                std::uint64_t{half[std::abs(8 - i)]} * chromaFactor >> 17);
        return all;
    };
    // Rows two and three of the matrix; the pointer moves on by three coefficients for each.
    const std::array cb = chroma(colourMatrix + 3), cr = chroma(colourMatrix + 6);
    // An entry's noise is the sum of its Cb and Cr shares. They keep 16 more bits until here so
    // that the sum is rounded once, by 0x8000, and not each share on its own.
    for (std::size_t row = 0; row < cb.size(); ++row)
        for (std::size_t column = 0; column < cr.size(); ++column)
            nfCb_[row][column] = nfCr_[column][row] =
                static_cast<std::uint16_t>((cb[row] + cr[column] + 0x8000) >> 16);

    // The factor of 16 gives the results below four more bits before they are shifted down.
    const auto strength = [&](int i) { return chromaStrength * 16u * tuning.factor[i]; };
    // Chroma's strength relative to luma's, in sixteenths. With chromaStrength 128, a tuning
    // factor of 100 and a lumaFactor of 50, it is 204800 / 50 = 4096, and shifted 32, meaning
    // twice.
    const auto over_luma = [&](int i) { return isp::quotient(strength(i), lumaFactor) >> 7; };
    nfStrengths_[0] = static_cast<std::uint8_t>(over_luma(0)); // the only one that isn't limited
    // Fills entries 1 to 4 from tuning factors 2 to 5: the first of a pair is relative to luma,
    // the second stands alone.
    for (const int i : {1, 3}) {
        nfStrengths_[i] = static_cast<std::uint8_t>(std::min(over_luma(i + 1), 255u));
        // Rounds to the nearest, as 0x10000 is half of what the shift drops. With chromaStrength
        // 128 and a factor of 640, 1310720 becomes 10.
        nfStrengths_[i + 1] =
            static_cast<std::uint8_t>(std::min((strength(i + 2) + 0x10000) >> 17, 255u));
    }
}

int CISPNOIProcDrvFiske::NFApply() {
    // Names the five stored strengths without copying them; their order is the one NFProcess()
    // filled in.
    const auto& [b0, b1, b2, b3, b4] = nfStrengths_;
    set(regs_, nf::chroma_strength(b0), whole(nf::strengths[0](b1, b2)),
        whole(nf::strengths[1](b3, b4)));
    NFstdYLUTAccess(nfLuma_, 0, true);
    NFCbLUTAccess(nfCb_, true);
    return NFCrLUTAccess(nfCr_, true);
}

void CISPNOIProcDrvFiske::NFBypass(bool bypass) { set(regs_, nf::bypass(bypass)); }

// Switches the chroma path, its three filters (7 sets a bit for each) and the mix together.
// ConfigNF() and ConfigCNF() write the same fields, so whichever is called last decides.
void CISPNOIProcDrvFiske::EnableCNF(bool on) {
    set(regs_, nf::chroma_on(on), nf::chroma_filters_on(on ? 7 : 0), nf::chroma_mix_on(on));
}

void CISPNOIProcDrvFiske::ConfigNF(const sNFConfiguration* config) {
    set(regs_, nf::chroma_on(config->chromaEnable), nf::chroma_mix_on(config->chromaMixEnable),
        nf::modes((config->mode0 & 1) | config->mode1 << 1 | config->mode2 << 2));
    set_row(regs_, nf::clip_min, config->clipMin, 3);
    set_row(regs_, nf::clip_max, config->clipMax, 3);
    set(regs_, whole(nf::centre_weight(config->centreWeight)));
}

void CISPNOIProcDrvFiske::ConfigCNF(const sCNFConfiguration* config) {
    // Both counts are checked before the first register is written.
    PELLUM_CHECK(ASSERT, config->minCount <= 77);
    PELLUM_CHECK(ASSERT, config->minCount2 <= 77);
    const sCNFConfiguration& it = *config;
    set(regs_, nf::chroma_filters_on(it.enable[0] | it.enable[1] << 1 | it.enable[2] << 2),
        nf::chroma_modes((it.mode[0] & 1) | it.mode[1] << 1));
    // From bit 0 up: option0, two bits of option1, option3 and option4.
    regs_.WriteReg(nf::chroma_options, (it.option0 & 1) | (it.option1 & 3) << 1 |
                                           (it.option3 & 1) << 3 | (it.option4 & 1) << 4);
    regs_.WriteReg(nf::chroma_window,
                   window_word(it.window[0], it.window[1], it.window[2], it.window[3]));
    set(regs_, nf::minimum_counts[0](it.minCount), nf::minimum_counts[1](it.minCount2));
    set_row(regs_, nf::chroma_clip_min, it.clipMin, 2);
    set_row(regs_, nf::chroma_clip_max, it.clipMax, 2);

    // The mode takes the two lowest bits, and the switches count down from bit 7, so the first is
    // the highest.
    std::uint32_t options = it.horizontalMode & 3;
    for (std::uint32_t i = 0; i < std::size(it.horizontalOptions); ++i)
        options |= (it.horizontalOptions[i] & 1) << (7 - i);
    regs_.WriteReg(nf::horizontal_options, options);
    // The two windows lie in reverse order: the first goes to the higher address.
    for (std::uint32_t i = 0; i < 2; ++i)
        regs_.WriteReg(nf::horizontal_windows + 4 * (1 - i),
                       window_word(it.windowSizes[i][0], it.windowSizes[i][1], it.windowModes[i][0],
                                   it.windowModes[i][1]));
    set_row(regs_, nf::horizontal_counts, it.horizontalCounts, 2);
    set(regs_, nf::horizontal_limit(it.horizontalLimit));
    set_row(regs_, nf::vertical_weights, it.verticalWeights, 3);
}

// The mode is set for reading as well as writing, and before the table is touched. data holds 33
// entries.
int CISPNOIProcDrvFiske::NFstdYLUTAccess(std::uint16_t* data, std::uint16_t mode, bool write) {
    set(regs_, nf::luma_table_mode(mode));
    return regs_.Image().AccessTable(nf::luma_table, data, std::size(nfLuma_), 0, 0, write);
}

int CISPNOIProcDrvFiske::NFVertFiltLUTAccess(std::uint16_t* data, std::uint8_t mode, bool write) {
    set(regs_, nf::vertical_table_mode(mode));
    return regs_.Image().AccessTable(nf::vertical_table, data, 65, 0, 0, write);
}

int CISPNOIProcDrvFiske::NFCbLUTAccess(std::uint16_t (*data)[17], bool write) {
    // The rows of a two-dimensional array lie back to back, so the table can be passed as 289
    // entries in one go.
    return regs_.Image().AccessTable(nf::cb_table, reinterpret_cast<std::uint16_t*>(data), 17 * 17,
                                     0, 0, write);
}

int CISPNOIProcDrvFiske::NFCrLUTAccess(std::uint16_t (*data)[17], bool write) {
    return regs_.Image().AccessTable(nf::cr_table, reinterpret_cast<std::uint16_t*>(data), 17 * 17,
                                     0, 0, write);
}

void CISPNOIProcDrvFiske::NFYCoeffAccess(std::uint8_t* coeffs, bool* taps, bool write) {
    // The direction is part of the condition, so reading skips the loop. A weight and its switch
    // share a register, hence they are written together.
    for (std::uint32_t i = 0; write && i < 25; ++i)
        set(regs_, whole(nf::luma_kernel[i](coeffs[i]) | nf::luma_tap_on[i](taps[i])));
    if (write) return;
    get_row(regs_, nf::luma_kernel, coeffs, 25);
    get_row(regs_, nf::luma_tap_on, taps, 25);
}

void CISPNOIProcDrvFiske::NFYCoeffAccess(std::uint8_t*, std::uint8_t*, bool*, bool) {
    PELLUM_CHECK(ASSERT, 0);
}

void CISPNOIProcDrvFiske::CNFFiltCoeffSet(const std::uint16_t* coeffs) {
    set_row(regs_, nf::chroma_coefficients, coeffs, 5);
}

void CISPNOIProcDrvFiske::CNFHorzFiltCoeffSet(std::uint16_t coeff) {
    set(regs_, whole(nf::horizontal_coefficient(coeff)));
}
