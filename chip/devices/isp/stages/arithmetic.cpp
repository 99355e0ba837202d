#include "chip/devices/isp/stages/arithmetic.h"

namespace chip::isp {

Area::Area(const Bank& bank, Flag bypass, Region region, std::uint32_t base) {
    const auto point = [&](Pair it) {
        return Point{static_cast<std::int32_t>(get(bank, it.x.in(base))),
                     static_cast<std::int32_t>(get(bank, it.y.in(base)))};
    };
    if (get(bank, bypass.in(base))) return;
    start_ = point(region.start);
    end_ = point(region.end);
}

Clipping::Clipping(const Bank& bank, const ClippingStage& stage, std::uint32_t base)
    : area_(bank, stage.bypass, stage.region, base) {
    get_row(bank, stage.first_offset.in(base), first_, stage.colours);
    get_row(bank, stage.second_offset.in(base), second_, stage.colours);
    get_row(bank, stage.clip_min.in(base), min_, stage.colours);
    get_row(bank, stage.clip_max.in(base), max_, stage.colours);
}

Gain::Gain(const Bank& bank, const GainStage& stage, std::uint32_t base)
    : Clipping(bank, stage, base) {
    for (std::uint32_t colour = 0; colour < stage.colours; ++colour)
        gain_[colour] = get(bank, stage.gain[colour].in(base))
                        << get(bank, stage.shift[colour].in(base));
}

ColourMatrix::ColourMatrix(const Bank& bank, const MatrixStage& stage) : Clipping(bank, stage, 0) {
    for (std::uint32_t row = 0; row < 3; ++row)
        get_row(bank, stage.coefficients[3 * row], rows_[row], 3);
}

Curves::Curves(Bank& bank, Flag bypass, int table, std::uint32_t base)
    : Curves(bank, !get(bank, bypass.in(base)), table) {}

Curves::Curves(Bank& bank, bool on, int table) {
    if (!on) return;
    const TableInfo& info = map.tables[table];
    segments_ = static_cast<std::int32_t>(info.compSize) - 1;
    points_.reserve(info.entries());
    for (std::uint32_t component = 0; component < info.compNbr; ++component)
        for (const std::uint32_t point : bank.table(table, component))
            points_.push_back(point & 0x1FFFF);
}

Resampler::Resampler(const Bank& bank, const Scaler& scaler, bool on)
    : on_(on && !get(bank, scaler.bypass)), crop_x_(get(bank, scaler.crop_x)),
      crop_y_(get(bank, scaler.crop_y)), step_x_(get(bank, scaler.step_x)),
      step_y_(get(bank, scaler.step_y)), phases_(scaler.phases) {
    const Signed banks[2][2] = {{scaler.luma_horizontal, scaler.luma_vertical},
                                {scaler.chroma_horizontal, scaler.chroma_vertical}};
    for (std::size_t n = 0; on_ && n < 4; ++n)
        for (std::uint32_t index = 0; index < scaler.taps * phases_; ++index)
            sums_[n / 2][n % 2][index % phases_] += get(bank, banks[n / 2][n % 2][index]);
}

} // namespace chip::isp
