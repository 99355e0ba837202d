/*
 * Converts between pairs of codes, with the cool LED's in the high byte and the warm one's in the
 * low, and currents, colours and luminances. Colours go by one table, whose usable rows are found
 * for both modes when it is set. Brightness goes by a second table, which is read in both
 * directions. A new table is copied and checked aside before it replaces the old one. Computed
 * codes pass through the chip's Scale, which keeps them within its mask.
 */
#include "camera/drivers/STROBE/led/Mixer.h"

#include <cstdlib>
#include <cstring>

namespace led {

namespace {

constexpr unsigned whole = 1000;
constexpr int low_light_colour = 19'000;
constexpr double warmest_in_low_light = 0.1;

/// How much of the low light's colour goes into the mix.
double darkness(unsigned lux) {
    // 2 lux gives 0.25, 3 about 0.17, 4 about 0.08, and 5 or more nothing.
    return lux == 0 ? 1 : lux == 1 ? 0.5 : lux < 5 ? 0.25 * (5 - lux) / 3 : 0;
}

} // namespace

// Only a reference is kept, so the chip must outlive the mixer. It is bound before the tables are
// set, since findRange() needs its scales.
Mixer::Mixer(const Chip& chip) : chip_(chip) {
    setColours(3500, 5000, chip.colours.size(), chip.colours.data());
    setLuminances(chip.luminanceRatio, chip.luminances.size(), chip.luminances.data());
}

bool Mixer::setColours(unsigned cctMin, unsigned cctMax, std::size_t rows, const void* table) {
    if (table == nullptr || rows < 2 || rows > MAX_LED_COLOR_POINTS) return false;
    Colours colours = {.rows = {}, .count = static_cast<int>(rows), .ranges = {}};
    std::memcpy(colours.rows.data(), table, rows * sizeof(ColourRow));
    // rowOf() divides by the step between these two rows, so it must be above 0.
    if (colours.rows[1].cct <= colours.rows[0].cct || !findRange(colours, flash, cctMin, cctMax) ||
        !findRange(colours, torch, cctMin, cctMax))
        return false;
    colours_ = colours;
    return true;
}

bool Mixer::findRange(Colours& colours, Mode mode, unsigned cctMin, unsigned cctMax) const {
    Colours::Range& range = colours.ranges[mode];
    range.first = colours.count - 1;
    for (int i = 0; i < colours.count; ++i) {
        const ColourRow& row = colours.rows[i];
        if (row.mix[mode].pair == 0) continue;
        // The last usable row wins, even one above cctMax. The factor 0x101 puts the mask into
        // both bytes: 0x7F becomes 0x7F7F.
        range.nominal = row.mix[mode].pair & (scale(mode).mask * 0x101);
        if (row.cct >= cctMin) range.first = std::min(range.first, i);
        if (row.cct <= cctMax) range.last = i;
    }
    if (range.first >= range.last) return false;
    // The range's last row isn't among the candidates. As first is below last, there is at least
    // one.
    const ColourRow* const best = std::ranges::min_element(
        &colours.rows[range.first], &colours.rows[range.last], {},
        [&](const ColourRow& row) { return std::abs(row.mix[mode].colour[1] - low_light_colour); });
    range.lowLightWarmFraction =
        std::min(warmest_in_low_light, warmFraction(mode, best->mix[mode].pair));
    return true;
}

int Mixer::rowOf(unsigned cct) const {
    const int first = colours_.rows[0].cct, step = colours_.rows[1].cct - first;
    // Half a step is added to round: with rows from 2500 K by 50, 3524 K gives row 20 and 3525 K
    // row 21.
    return std::clamp((static_cast<int>(cct) - first + step / 2) / step, 0, colours_.count - 1);
}

std::uint16_t Mixer::pairAt(Mode mode, unsigned cct) const {
    return scale(mode).codes(colours_.rows[rowOf(cct)].mix[mode].pair).pair();
}

double Mixer::warmFraction(Mode mode, unsigned pair) const {
    const Both currents = scale(mode).currents(pair); // even code 0 has a current
    return static_cast<double>(currents.warm) / currents.sum();
}

// Keeps the row's total current and shifts only the warm share, which never falls below that of
// the range's last row. For the LM3566's flash at 3500 K and 0 lux, the row's 0x3818 gives 668 +
// 292 = 960 mA. A warm share of 0.1 makes that 864 and 96, thus 0x4907.
std::uint16_t Mixer::MapCCT(Mode mode, unsigned cct, unsigned lux) const {
    const Colours::Range& range = colours_.ranges[mode];
    const unsigned pair =
        colours_.rows[std::clamp(rowOf(cct), range.first, range.last)].mix[mode].pair;
    const double weight = darkness(lux);
    const double fraction =
        std::max(range.lowLightWarmFraction * weight + warmFraction(mode, pair) * (1 - weight),
                 warmFraction(mode, colours_.rows[range.last].mix[mode].pair));
    const unsigned total = scale(mode).currents(pair).sum();
    const auto warm = static_cast<unsigned>(fraction * total + 0.5);
    return scale(mode).nearest({total - warm, warm}).pair();
}

std::uint16_t Mixer::flashLike(unsigned torchPair, unsigned milliamperes) const {
    const Both currents = scale(torch).currents(torchPair);
    const auto share = [&](unsigned current) {
        // Rounds to the nearest mA. On the LM3566 the torch pair 0x0C16 gives 18 and 32 mA, so a
        // flash of 500 mA gets 180 and 320, thus 0x0E1A.
        return (2 * milliamperes * current + currents.sum()) / (2 * currents.sum());
    };
    return scale(flash).nearest(currents.each(share)).pair();
}

float Mixer::intensity(unsigned flashPair) const {
    const auto total = [&](unsigned pair) { return scale(flash).currents(pair).sum(); };
    return std::min(2.0f * total(flashPair) / total(nominal(flash)), 1.0f);
}

bool Mixer::setLuminances(unsigned ratio, std::size_t rows, const void* table) {
    if (table == nullptr || rows < 2 || rows > MAX_LED_LUMA_POINTS) return false;
    std::array<LumaRow, MAX_LED_LUMA_POINTS> luminances = {};
    std::memcpy(luminances.data(), table, rows * sizeof(LumaRow));
    // lookUp() returns values from 1000 on unchanged, so the currents must end there.
    if (luminances[rows - 1].current != whole) return false;
    luminances_ = luminances;
    luminanceCount_ = rows;
    luminanceRatio_ = ratio;
    return true;
}

unsigned Mixer::lookUp(unsigned value, Column from, Column to) const {
    if (value >= whole) return value;
    // Below its first row a table runs straight from 0.
    std::size_t k = value < luminances_[0].*from ? 0 : 1;
    while (k + 1 < luminanceCount_ && luminances_[k].*from < value)
        ++k;
    const LumaRow lower = k == 0 ? LumaRow{} : luminances_[k - 1], upper = luminances_[k];
    // In 1/256 of the way between the rows. The divisor of at least 1 allows for two equal rows,
    // and the limit of 256 holds the last row's value beyond it. On the LM3567 a current of 10
    // lies below the first row's 25: 102/256 of 35 gives 14.
    const int part =
        std::min<int>(((value - lower.*from) << 8) / std::max(upper.*from - lower.*from, 1), 256);
    return (part * upper.*to + (256 - part) * lower.*to + 128) >> 8;
}

// Torch currents, too, are measured against the nominal flash, so that luminances of both modes
// compare. The LM3566's flash 0x5000 has 949 and 11 mA, or 1000 and 12 thousandths. The table
// turns the warm 12 into 26, and the ratio of 0.523 makes it 14.
Both Mixer::RegisterToNormalizedLuminance(Mode mode, unsigned pair) const {
    const unsigned nominal = nominalCurrent();
    const Both share = scale(mode).currents(pair).each([&](unsigned current) {
        return std::min((current * whole + nominal / 2) / nominal, 0xFFFFu);
    });
    const unsigned warm = lookUp(share.warm, &LumaRow::current, &LumaRow::warm);
    return {lookUp(share.cool, &LumaRow::current, &LumaRow::cool),
            std::min((warm * luminanceRatio_ + whole / 2) / whole, 0xFFFFu)};
}

// Takes the steps of RegisterToNormalizedLuminance() backwards: on the LM3566, 1000 and 14 lead
// back to 0x5000.
std::uint16_t Mixer::NormalizedLuminanceToRegister(Mode mode, Both luminance) const {
    const unsigned warm =
        luminanceRatio_ == 0 ? 0 : (luminance.warm * whole + luminanceRatio_ / 2) / luminanceRatio_;
    const Both share = {lookUp(luminance.cool, &LumaRow::cool, &LumaRow::current),
                        lookUp(std::min(warm, 0xFFFFu), &LumaRow::warm, &LumaRow::current)};
    const auto current = [&](unsigned part) {
        return (part * nominalCurrent() + whole / 2) / whole;
    };
    return scale(mode).nearest(share.each(current)).pair();
}

std::uint16_t Mixer::gain(unsigned torchPair, unsigned flashPair) const {
    const unsigned dim = RegisterToNormalizedLuminance(torch, torchPair).sum();
    const unsigned bright = RegisterToNormalizedLuminance(flash, flashPair).sum();
    // A torch without luminance gives 0 instead of a division by 0. The most is 0xFFFF, just under
    // 256 times.
    return static_cast<std::uint16_t>(dim == 0 ? 0 : std::min((bright << 8) / dim, 0xFFFFu));
}

std::uint16_t Mixer::adjusted(unsigned flashPair, std::uint16_t factor) const {
    const auto times = [&](unsigned value) {
        // Both factors are at most 0xFFFF, so that the product and its rounding still fit 32 bits.
        return std::min((value * factor + 128) >> 8, 0xFFFFu);
    };
    return NormalizedLuminanceToRegister(
        flash, RegisterToNormalizedLuminance(flash, flashPair).each(times));
}

} // namespace led
