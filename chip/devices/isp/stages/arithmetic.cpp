/*
 * Works out register settings once, when a stage is built, so that the operators in the header
 * have little left to do for each pixel. Gain and ColourMatrix rest on Clipping, whose constructor
 * must run first because theirs add to the summands it prepares. A bypassed stage is left with an
 * empty area, no segments or on_ unset, and its operator then hands pixels through. The
 * resampler's exact filter is the one part here that runs for each pixel.
 */
#include "chip/devices/isp/stages/arithmetic.h"

#include "chip/devices/core/refuse.h"

namespace chip::isp {

void check_size(std::uint32_t section, Point told, Point delivered) {
    if (told == delivered) return;
    char text[80];
    std::snprintf(text, sizeof(text), "it expects %d x %d pixels and gets %d x %d", told.x, told.y,
                  delivered.x, delivered.y);
    refuse("ISP section", section, text);
}

Area::Area(const Bank& bank, Flag bypass, Region region, std::uint32_t base) {
    // With the bypass set, width and height stay 0, so contains() is false for every pixel.
    if (get(bank, bypass.in(base))) return;
    start_ = get(bank, region.start, base);
    const Point end = get(bank, region.end, base);
    // An end before the start must give 0 here: stored as unsigned, a negative width would be a
    // huge one.
    width_ = std::max(end.x - start_.x, 0);
    height_ = std::max(end.y - start_.y, 0);
}

Clipping::Clipping(const Bank& bank, const ClippingStage& stage, std::uint32_t base)
    : area_(bank, stage.bypass, stage.region, base) {
    get_row(bank, stage.first_offset.in(base), first_, stage.colours);
    for (std::uint32_t colour = 0; colour < stage.colours; ++colour) {
        // The second offset is raised to the scale of the products. The half unit makes the shift
        // in finish() round to the nearest value instead of down.
        summands_[colour] =
            std::int64_t{get(bank, stage.second_offset[colour].in(base))} * unit_gain +
            unit_gain / 2;
        ranges_[colour] = {get(bank, stage.clip_min[colour].in(base)),
                           get(bank, stage.clip_max[colour].in(base))};
    }
}

Gain::Gain(const Bank& bank, const GainStage& stage, std::uint32_t base)
    : Clipping(bank, stage, base) {
    for (std::uint32_t colour = 0; colour < stage.colours; ++colour) {
        gain_[colour] = get(bank, stage.gain[colour].in(base))
                        << get(bank, stage.shift[colour].in(base));
        // (value + first) * gain equals value * gain + first * gain, and the second product is the
        // same for each pixel. A first offset of -64 with a gain of 8192 adds -524,288, which is
        // -128 after the shift by 12.
        summands_[colour] += first_[colour] * gain_[colour];
    }
}

ColourMatrix::ColourMatrix(const Bank& bank, const MatrixStage& stage) : Clipping(bank, stage, 0) {
    for (std::uint32_t row = 0; row < 3; ++row) {
        get_row(bank, stage.coefficients[3 * row], rows_[row], 3);
        for (std::uint32_t column = 0; column < 3; ++column)
            summands_[row] += std::int64_t{first_[column]} * rows_[row][column];
    }
}

Curves::Curves(Bank& bank, Flag bypass, int table, std::uint32_t base)
    : Curves(bank, !get(bank, bypass.in(base)), table) {}

Curves::Curves(Bank& bank, bool on, int table) {
    if (!on) return;
    const TableInfo& info = map.tables[table];
    // A segment lies between two points, hence one less. operator() steps by segments_ + 1 from
    // one component to the next, so the components must follow each other in points_ without gaps.
    segments_ = static_cast<std::int32_t>(info.compSize) - 1;
    points_.reserve(info.entries());
    for (std::uint32_t component = 0; component < info.compNbr; ++component)
        for (const std::uint32_t point : bank.table(table, component))
            points_.push_back(point & 0x1FFFF);
}

Resampler::Resampler(const Bank& bank, const Scaler& scaler, bool on, Point input_size,
                     Detail detail)
    : on_(on && !get(bank, scaler.bypass)), crop_x_(get(bank, scaler.crop_x)),
      crop_y_(get(bank, scaler.crop_y)), step_x_(get(bank, scaler.step_x)),
      step_y_(get(bank, scaler.step_y)), phases_(scaler.phases), input_size_(input_size) {
    if (!on_) return;
    const Signed banks[2][2] = {{scaler.luma_horizontal, scaler.luma_vertical},
                                {scaler.chroma_horizontal, scaler.chroma_vertical}};
    for (std::size_t n = 0; n < 4; ++n)
        for (std::uint32_t index = 0; index < scaler.taps * phases_; ++index) {
            // The registers hold all phases of one tap, then those of the next: with 16 phases,
            // index 35 is tap 2 of phase 3. banks_ has room for 16 phases.
            Phase& phase = banks_[n / 2][n % 2][index % phases_];
            phase.sum += phase.taps[index / phases_] = get(bank, banks[n / 2][n % 2][index]);
        }
    // Whether known_ is set is also what makes operator() choose filtered().
    if (detail == Detail::exact) known_.emplace(input_size);
}

// Beyond the input's edges lie copies of them.
Pixel Resampler::filtered(std::int64_t x, std::int64_t y,
                          const std::function<Pixel(Point)>& source) const {
    const auto under = [](std::uint32_t tap, std::int64_t place, std::int32_t size) {
        return static_cast<std::int32_t>(
            std::clamp<std::int64_t>((place >> 16) + tap - Scaler::centre_tap, 0, size - 1));
    };
    const Phase &luma_x = weights(0, 0, x), &chroma_x = weights(1, 0, x);
    const Phase &luma_y = weights(0, 1, y), &chroma_y = weights(1, 1, y);
    std::int64_t sums[3] = {};
    for (std::uint32_t down = 0; down < Scaler::taps; ++down) {
        if (luma_y.taps[down] == 0 && chroma_y.taps[down] == 0) continue;
        for (std::uint32_t across = 0; across < Scaler::taps; ++across) {
            if (luma_x.taps[across] == 0 && chroma_x.taps[across] == 0) continue;
            const Point at = {under(across, x, input_size_.x), under(down, y, input_size_.y)};
            // Neighbouring outputs share most of their inputs, so each is computed once and kept.
            // A later call gets the kept pixel whatever its source, so one resampler must stay
            // with one picture.
            const auto [luma, cb, cr] = (*known_)(at, source);
            const std::int64_t chroma = std::int64_t{chroma_x.taps[across]} * chroma_y.taps[down];
            sums[0] += std::int64_t{luma_x.taps[across]} * luma_y.taps[down] * luma;
            sums[1] += chroma * cb;
            sums[2] += chroma * cr;
        }
    }
    return {weighted(sums[0]), weighted(sums[1]), weighted(sums[2])};
}

} // namespace chip::isp
