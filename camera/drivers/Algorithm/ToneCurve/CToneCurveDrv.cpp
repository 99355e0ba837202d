/*
 * Turns smoothed cumulative histograms into a tabulated curve. For a frame, BuildHistogram() comes
 * first; Process() then picks the parameters for the light, derives a target shape from the sums,
 * and rests, jumps to the target on a first run, or takes one limited step. BuildCurve() tabulates
 * state_, the shape in use, while reported_ is what the host is told; the two may differ at rest.
 * Load() sets firstRun_, which drops the history of both the histograms and the shape.
 */
#include "camera/drivers/Algorithm/ToneCurve/CToneCurveDrv.h"

#include "arch/saturate.h"
#include "camera/drivers/Algorithm/3A/common/arithmetic.h"
#include "camera/numerics/curves.h"

#include <bit>
#include <cmath>
#include <cstdlib>

struct CToneCurveDrv::Defaults {
    sToneCurveLuxAdapationTable tables[TONE_CURVE_PARAM_TOT];
    ToneCurveParams params;
};

namespace {

// The black and the white point are bins with 16 fraction bits.
constexpr std::int64_t highest_black = 0x170A4, lowest_white = 0xA14518, full_white = 1 << 24;
// All in 256ths. A black point or slope may be off by 6, and a scale by a factor of 262 / 256,
// before the curve moves; the steps are the most that one frame changes.
constexpr int dead_band = 6, scale_dead_band = 262, offset_step = 2, slope_step = 4;
constexpr int least_slope = 25, greatest_slope = 307;

/// Where a cumulative histogram reaches a count: a bin with 8 fraction bits.
std::int64_t reached_at(std::span<const std::uint64_t> sums, std::uint64_t count) {
    // The sums must not fall and the count must not exceed the last one, or the search runs off
    // the end. With sums of 10 and 30, a count of 15 lies a quarter into bin 1: 256 + 5 * 256 / 20
    // = 320. Only a count of 0 can meet an empty bin, hence the test before the division.
    const std::size_t bin = std::ranges::lower_bound(sums, count) - sums.begin();
    const std::uint64_t before = bin > 0 ? sums[bin - 1] : 0, inside = sums[bin] - before;
    return std::int64_t(bin * 256 + (inside != 0 ? (count - before) * 256 / inside : 0));
}

/// A point after a gamma of 2.2, of 4096.
std::int32_t encoded(std::int64_t point) {
    // The shift leaves 16 steps to a bin, so full white gives 4096 and a white point beyond it
    // gives more.
    constexpr float exponent = std::bit_cast<float>(0x3EE8BA2Eu);
    return arch::saturate<std::int32_t>(aaa::power(float(point >> 12) / 4096, exponent) * 4096 +
                                        0.5f);
}

/// The more pixels lie in the middle tones, the flatter the ends may be.
std::int16_t slope_for(int linearity, int crowding) {
    // A linearity of 256 gives a slope of 256, a straight end; 0 gives 307 less the crowding. At
    // 128 with a crowding of 107 it is (128 * 200 + 128 * 256) >> 8 = 228.
    const int slope = ((256 - linearity) * (greatest_slope - crowding) + linearity * 256) >> 8;
    return std::int16_t(std::clamp(slope, least_slope, greatest_slope));
}

std::int16_t moved(int from, int to, int step) {
    return std::int16_t(std::clamp(to, from - step, from + step));
}

} // namespace

// --- settings ------------------------------------------------------------------------------------

// The tables' lux are logarithms with 4 fraction bits: 160 is 1024 lux.
void CToneCurveDrv::Reset() {
    static constexpr Defaults defaults = {{{3, {0, 160, 256}, {0, 12, 16}},
                                           {3, {0, 160, 256}, {128, 80, 80}},
                                           {2, {0, 256}, {192, 192}},
                                           {2, {0, 256}, {260, 260}},
                                           {3, {0, 160, 256}, {128, 72, 72}}},
                                          {12, 160, 192, 260, 72}};
    Load(defaults);
    manualControl_ = false;
    luxScale_ = LUX_SCALE_LOG2;
    std::ranges::fill(biases_, sToneCurveLuxAdapationTableBias{});
    // Tabulates the present state_, so that a curve can be read before the first Process().
    BuildCurve();
}

void CToneCurveDrv::Initialize(Light light) {
    static constexpr Defaults ambient = {{{3, {0, 160, 256}, {6, 12, 12}},
                                          {3, {0, 160, 256}, {80, 112, 128}},
                                          {2, {0, 256}, {256, 256}},
                                          {2, {0, 256}, {260, 260}},
                                          {3, {0, 160, 256}, {128, 112, 96}}},
                                         {12, 160, 256, 260, 96}};
    static constexpr Defaults flash = {{{4, {0, 64, 160, 256}, {0, 6, 12, 12}},
                                        {4, {0, 64, 160, 256}, {255, 224, 128, 128}},
                                        {2, {0, 256}, {192, 192}},
                                        {2, {0, 256}, {260, 260}},
                                        {3, {0, 160, 256}, {112, 88, 72}}},
                                       {12, 160, 192, 260, 72}};
    Load(light == Light::flash ? flash : ambient);
}

void CToneCurveDrv::Load(const Defaults& defaults) {
    std::ranges::copy(defaults.tables, tables_);
    // This replaces the manual values too, so a caller in manual control has to set its own again
    // afterwards.
    SetCurveParam(defaults.params);
    firstRun_ = true;
    converging_ = false;
}

bool CToneCurveDrv::SetLuxAdaptationTable(eToneCurveParam param,
                                          const sToneCurveLuxAdapationTable& table,
                                          const sToneCurveLuxAdapationTableBias& bias) {
    if (param >= TONE_CURVE_PARAM_TOT || table.count == 0 || table.count > std::size(table.lux))
        return false;
    tables_[param] = table;
    biases_[param] = bias;
    return true;
}

bool CToneCurveDrv::GetLuxAdaptationTable(eToneCurveParam param, sToneCurveLuxAdapationTable& table,
                                          sToneCurveLuxAdapationTableBias& bias) const {
    if (param >= TONE_CURVE_PARAM_TOT) return false;
    table = tables_[param];
    bias = biases_[param];
    return true;
}

std::int16_t CToneCurveDrv::LuxAdaptation(const sToneCurveLuxAdapationTable& table,
                                          const sToneCurveLuxAdapationTableBias& bias,
                                          std::uint16_t lux) {
    enum : std::uint32_t { add_to_lux = 1, scale_lux, add_to_value, scale_value };
    // Sums read the bias as signed, factors as unsigned with 8 fraction bits: 0xFF9C adds -100,
    // and 128 halves.
    const int summand = std::int16_t(bias.value);
    if (bias.type == add_to_lux) lux = std::uint16_t(std::clamp(lux + summand, 0, 65535));
    if (bias.type == scale_lux) lux = std::uint16_t(std::uint32_t{bias.value} * lux >> 8);
    const std::int16_t value = camera::look_up(table.lux, table.value, table.count, lux);
    if (bias.type == add_to_value) return std::int16_t(std::clamp(value + summand, -32768, 32767));
    return bias.type == scale_value ? std::int16_t(bias.value * value >> 8) : value;
}

ToneCurveParams CToneCurveDrv::ParamsFor(std::uint16_t lux, std::uint16_t gain) const {
    // Manual values go out as they are, without the correction for gain below.
    if (manualControl_) return manual_;
    const std::uint16_t level = luxScale_ == LUX_SCALE_LOG2 ? camera::EstimateLog2(lux) : lux;
    ToneCurveParams params;
    for (std::size_t i = 0; i < params.size(); ++i)
        params[i] = LuxAdaptation(tables_[i], biases_[i], level);
    // With more gain the blacks are noise, which a higher black point would show.
    const float stops = gain != 0 ? aaa::logarithm(gain / 256.0f) / aaa::logarithm(2.0f) : 0;
    std::int16_t& black = params[TONE_CURVE_PARAM_BLACKLEVEL];
    black = std::int16_t(std::clamp(black - arch::saturate<int>(4 * stops + 0.5f), 0, 32767));
    return params;
}

// --- from histograms to a curve ------------------------------------------------------------------

void CToneCurveDrv::BuildHistogram(const sRGBHistStats& stats, eHistSelSrc source) {
    const auto& [red, green, blue, luma] = stats.bins;
    const auto take = [this](std::uint64_t& smoothed, std::uint64_t sum) {
        // The new sum weighs 5/16 and the old 11/16: 160 followed by 320 gives 210. Equal weights
        // in every bin keep the smoothed sums from falling, which reached_at() needs.
        smoothed = firstRun_ ? sum : (5 * sum + 11 * smoothed + 4) >> 4;
    };
    std::uint64_t colours = 0, second = 0;
    for (std::size_t k = 0; k < colours_.size(); ++k) {
        const std::uint64_t all = std::uint64_t{red[k]} + green[k] + blue[k];
        take(colours_[k], colours += all);
        // Made from the colours, luma is red + 2 green + blue, four counts to a pixel. Only shares
        // of luma_ are used later, so this factor doesn't matter.
        take(luma_[k], second += source == HIST_SEL_SRC_COLOURS ? all + green[k] : luma[k]);
    }
}

bool CToneCurveDrv::Process(std::uint16_t lux, std::uint16_t gain) {
    current_ = ParamsFor(lux, gain);
    const Shape target = Target();
    // Leaving the dead band starts a move, and converging_ carries it on to the very target.
    // Without converging_ the curve would stop at the edge of the band.
    changed_ = firstRun_ || IsFarFrom(target);
    if (!changed_ && !converging_) {
        // At rest the host is told the target, though the curve is still the one made from state_.
        reported_ = target;
        return false;
    }
    reported_ = state_ = firstRun_ ? target : StepTowards(target);
    converging_ = state_ != target;
    changed_ = changed_ || converging_;
    firstRun_ = false;
    BuildCurve();
    return true;
}

CToneCurveDrv::Shape CToneCurveDrv::Target() const {
    // A thousandth of the pixels lie below the black point, and fifteen above the white point.
    const std::uint64_t pixels = colours_.back();
    const std::int64_t darkest = reached_at(colours_, (pixels + 511) >> 10);
    const std::int64_t brightest = reached_at(colours_, pixels - (15 * pixels >> 10));
    const std::int64_t weight = current_[TONE_CURVE_PARAM_WHITEWEIGHT];
    // The black level is a factor: at 12, a darkest bin of 20 puts the black point at 20 * 12 /
    // 256 = 0.94 bins. The upper limit is about 1.44 bins.
    const std::int64_t black =
        std::clamp<std::int64_t>(darkest * current_[TONE_CURVE_PARAM_BLACKLEVEL], 0, highest_black);
    // The weight blends the brightest bin with full white: at 128, bin 200 gives 228. The lower
    // limit, about 161 bins, lies far above highest_black, which keeps the divisor to - from
    // positive.
    const std::int64_t white =
        std::clamp((256 - weight) * brightest + weight * 65536, lowest_white, 2 * full_white);

    // The shares of pixels around middle grey, and in three stops below and above those.
    const std::int64_t grey = black + ((white - black) * 23 >> 7);
    const auto below = [&](std::int64_t factor, int shift) {
        // The factors come to 0.043, 0.35, 2.8 and 22.5 times the grey. With black at 0 and white
        // at 256 the grey is bin 46, and the bounds are bins 2, 16, 129 and, after the limit, 255.
        const std::int64_t bin = (grey * factor + (1 << (shift - 1)) - 1) >> shift;
        return luma_[std::min<std::int64_t>(bin, 255)];
    };
    const std::uint64_t dark = below(11, 24), low = below(90, 24);
    const std::uint64_t high = below(45, 20), bright = below(45, 17);
    const auto share = [&](std::uint64_t count) {
        return luma_.back() != 0 ? int(count * 256 / luma_.back()) : 0;
    };
    const int middle = share(high - low);

    const std::int32_t from = encoded(black), to = encoded(white);
    // A span of 4096 between the points gives a scale of 256, which is 1; a narrower span gives
    // more.
    return {std::int16_t((from + 7) >> 4), std::int16_t(0x100000 / (to - from)),
            slope_for(current_[TONE_CURVE_PARAM_LINEARITYBLACK], middle + share(low - dark)),
            slope_for(current_[TONE_CURVE_PARAM_LINEARITYWHITE], middle + share(bright - high))};
}

bool CToneCurveDrv::IsFarFrom(const Shape& target) const {
    // The ratios are multiplied out instead of divided. From a scale of 256, targets of 251 to 262
    // count as near.
    return std::abs(target.black - state_.black) > dead_band ||
           target.scale * scale_dead_band < state_.scale * 256 ||
           state_.scale * scale_dead_band < target.scale * 256 ||
           std::abs(target.slope0 - state_.slope0) > dead_band ||
           std::abs(target.slope1 - state_.slope1) > dead_band;
}

CToneCurveDrv::Shape CToneCurveDrv::StepTowards(const Shape& target) const {
    // A limit below 1 would drive the scale away from its target.
    const int limit = std::max<int>(current_[TONE_CURVE_PARAM_MAXADJUSTMENT], 256);
    // With a limit of 260, a scale of 256 bound for 300 goes to 260, and one of 300 bound for 256
    // goes to 295. Within the limit it lands on the target exactly, so that converging_ can end.
    const int ratio = target.scale * 256 / state_.scale;
    const int scale = ratio > limit           ? limit * state_.scale >> 8
                      : ratio * limit < 65536 ? state_.scale * 256 / limit
                                              : target.scale;
    return {moved(state_.black, target.black, offset_step), std::int16_t(scale),
            moved(state_.slope0, target.slope0, slope_step),
            moved(state_.slope1, target.slope1, slope_step)};
}

void CToneCurveDrv::BuildCurve() {
    const auto cubic = [&shape = state_](int i) {
        const int t = std::clamp((i * shape.scale + 128) / 255 - shape.black, 0, 256);
        // The coefficients slope0, second and third add up to 256, so the cubic reaches full at t
        // = 256 whatever the slopes. Two slopes of 256 make the other two 0 and leave a straight
        // line, on which 128 gives 32768.
        const int third = shape.slope0 + shape.slope1 - 512, second = 256 - shape.slope0 - third;
        const int slope = ((shape.slope0 << 16) + 127 + (t * third + second * 256) * t) >> 8;
        return std::clamp((slope * t + 127) >> 8, 0, 65535);
    };
    for (std::size_t j = 0; j + 1 < curve_.size(); ++j) {
        // The high byte picks a point of the cubic and the low byte blends it with the next:
        // 0x4080 is midway between cubic(64) and cubic(65).
        const int k = camera::baseGammaTable1[j] >> 8, f = camera::baseGammaTable1[j] & 0xFF;
        curve_[j] = std::uint16_t(((256 - f) * cubic(k) + f * cubic(k + 1) + 128) >> 8);
    }
    // Set by hand, because a white point beyond full would leave the end of the cubic short of it.
    curve_.back() = 0xFFFF;
}

// --- reports -------------------------------------------------------------------------------------

void CToneCurveDrv::GetHostMetaData(sCIspMetaDataSharedToneCurve& out) const {
    out.changed = changed_;
    out.blackLevel = current_[TONE_CURVE_PARAM_BLACKLEVEL];
    out.offset = reported_.black;
    out.scale = reported_.scale;
    out.slope0 = reported_.slope0;
    out.slope1 = reported_.slope1;
    out.whiteWeight = current_[TONE_CURVE_PARAM_WHITEWEIGHT];
    out.linearityWhite = current_[TONE_CURVE_PARAM_LINEARITYWHITE];
    out.maxAdjustment = current_[TONE_CURVE_PARAM_MAXADJUSTMENT];
    out.linearityBlack = current_[TONE_CURVE_PARAM_LINEARITYBLACK];
}

void CToneCurveDrv::MakeRGBYHistogram(const sRGBHistStats& stats, sCIspHistMetaData& out) {
    std::ranges::copy(std::array<std::uint8_t, 4>{1, 1, 0, 1}, out.flags);
    // The loop below then replaces the fourth histogram by the sum of the colours, three counts to
    // a pixel.
    out.histograms = stats;
    for (std::size_t k = 0; k < std::size(stats.bins[0]); ++k)
        out.histograms.bins[3][k] = stats.bins[0][k] + stats.bins[1][k] + stats.bins[2][k];
}

void CToneCurveDrv::Info(int (*print)(const char*, ...)) const {
    // Indexed by parameter number, so the order must match the TONE_CURVE_PARAM constants.
    static constexpr const char* names[] = {"BLACKLEVEL", "WHITEWEIGHT", "LINEARITYWHITE",
                                            "MAXADJUSTMENT", "LINEARITYBLACK"};
    print("  state.black=%d, state.scale=%d, state.slope0=%d state.slope1=%d\n", state_.black,
          state_.scale, state_.slope0, state_.slope1);
    for (std::size_t i = 0; i < TONE_CURVE_PARAM_TOT; ++i) {
        print("\n");
        for (int k = 0; k < tables_[i].count; ++k)
            print("  TONE_CURVE_PARAM_%s %4d  %8d  %8d\n", names[i], k, tables_[i].lux[k],
                  tables_[i].value[k]);
    }
}
