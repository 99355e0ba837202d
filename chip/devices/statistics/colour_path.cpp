/*
 * Computes what the colour stages make of a raw image at a given position. The constructor reads
 * the settings once into curves, matrices and the decimated frame, and the other methods work from
 * those. Positions are in decimated pixels: without_black() maps them to the input, corrected()
 * adds shading and the inverse black level, and for_focus() branches off one of the two. colours()
 * and local() take a pixel that the caller supplies and derive the later stages from it.
 */
#include "chip/devices/statistics/colour_path.h"

namespace chip::statistics {

namespace {

// The cast cuts the fraction off, so the stages that depend on position see the whole pixel.
Point pixel_at(float x, float y) {
    return {static_cast<std::int32_t>(x), static_cast<std::int32_t>(y)};
}

} // namespace

ColourPath::Matrix ColourPath::matrix_of(Settings settings, const Converter& converter) {
    // A scale of 0x2000 stands for one: a coefficient of 4096 with a chroma scale of 0x1000
    // becomes 2048. The first row is not scaled.
    constexpr std::int32_t unit_scale = 0x2000;
    const bool scales = get(settings, converter.option);
    const Pixel scale = {unit_scale, scales ? settings.whole(converter.chroma_scale.x) : unit_scale,
                         scales ? settings.whole(converter.chroma_scale.y) : unit_scale};
    Matrix it;
    for (std::uint32_t row = 0; row < 3; ++row) {
        // A bypassed converter gets only a diagonal of 4096; its offsets and limits stay as a new
        // Matrix has them.
        if (get(settings, converter.bypass)) {
            it.rows[row][row] = 4096;
            continue;
        }
        for (std::uint32_t i = 0; i < 3; ++i)
            it.rows[row][i] =
                get(settings, converter.matrix[3 * row + i]) * scale[row] / unit_scale;
        it.first[row] = settings.with_sign(converter.offset_in[row]);
        it.second[row] = settings.whole(converter.offset_out[row]);
        it.lowest[row] = settings.whole(converter.minimum[row]);
        it.highest[row] = settings.whole(converter.maximum[row]);
    }
    return it;
}

ColourPath::ColourPath(Coprocessor& coprocessor, Settings settings, RawInput& input)
    : input_(input), first_pixel_(get(settings, first_pixel)),
      linearisation_(settings.bank, linearisation_bypass, settings.table(linearisation_table),
                     settings.base()),
      focus_curve_(settings.bank, focus::table_bypass, settings.table(focus_table),
                   settings.base()),
      black_level_(settings.bank, black_level, settings.base()),
      inverse_black_level_(settings.bank, inverse_black_level, settings.base()),
      focus_black_level_(settings.bank, focus_black_level, settings.base()),
      shading_(coprocessor, settings.bank, shading,
               Settings::channel_at(inputs(settings.unit) + shading_input), settings.base()),
      focus_before_shading_(get(settings, focus::input)), chroma_(matrix_of(settings, csc)),
      camera_(matrix_of(settings, csc2)) {
    // The window is cut to the input before the frame is measured, so a window that reaches past
    // the edge adds no pixels.
    Box taken = {0, 0, input.width, input.height};
    if (!get(settings, decimation::bypass)) {
        taken =
            taken & Box{settings.whole(decimation::start.x), settings.whole(decimation::start.y),
                        settings.whole(decimation::end.x), settings.whole(decimation::end.y)};
        origin_ = {taken.left, taken.top};
        // The fields hold the step less one, so 1 takes every second pixel.
        step_ = {1 + get(settings, decimation::across), 1 + get(settings, decimation::down)};
    }
    // Both sides are rounded down to even numbers: 1923 pixels at a step of 2 give 961, and so
    // 960.
    frame_ = {0, 0, std::min(taken.width() / step_.x, settings.whole(measured_size.x)) & ~1,
              std::min(taken.height() / step_.y, settings.whole(measured_size.y)) & ~1};

    // Points of 8 bits are raised to the 16-bit scale of the pixels. With the bypass set gamma_
    // stays empty, which colours() takes as no curve.
    if (!get(settings, gamma_bypass))
        for (const std::uint32_t point : settings.bank.table(settings.table(gamma_table)))
            gamma_.push_back(static_cast<std::int32_t>(point & 0xFF) << 8);
    for (std::uint32_t row = 0; row < 3; ++row) {
        get_row(settings, ccm[3 * row], linear_.rows[row], 3);
        linear_.first[row] = settings.with_sign(ccm_offset_in[row]);
        linear_.second[row] = settings.with_sign(ccm_offset_out[row]);
        get_row(settings, local::matrix[3 * row], local_.rows[row], 3);
    }
    get_row(settings, local::offset_in, local_.first.data(), 3);
    get_row(settings, local::offset_out, local_.second.data(), 3);
    get_row(settings, local::luma_weights, luma_weights_.data(), 3);
}

// One decimated pixel spans several input pixels, so the footprint grows by the larger step.
void ColourPath::set_footprint(float pixels) {
    input_.set_footprint(pixels * static_cast<float>(std::max(step_.x, step_.y)));
}

// With an origin of 8 and a step of 2, x = 10 reads the input at 28. The stages after that use the
// decimated position.
Quad ColourPath::without_black(float x, float y, Point at) {
    const Quad raw = input_.at(static_cast<float>(origin_.x) + x * static_cast<float>(step_.x),
                               static_cast<float>(origin_.y) + y * static_cast<float>(step_.y));
    Quad quad;
    // The exclusive or puts the colours in a fixed order whatever the first pixel is: 1 swaps
    // neighbours, 2 swaps the pairs and 3 reverses all four. The per-colour settings rely on that
    // order.
    for (std::uint32_t colour = 0; colour < quad.size(); ++colour)
        quad[colour] = black_level_(at, linearisation_(raw[colour ^ first_pixel_], colour), colour);
    return quad;
}

Quad ColourPath::corrected(float x, float y) {
    const Point at = pixel_at(x, y);
    Quad quad = without_black(x, y, at);
    for (std::uint32_t colour = 0; colour < quad.size(); ++colour)
        quad[colour] = inverse_black_level_(at, shading_(at, quad[colour], colour), colour);
    return quad;
}

// The focus black level applies only to the path taken before shading; the other path has already
// been through the inverse black level. All colours share curve 0.
Quad ColourPath::for_focus(float x, float y) {
    const Point at = pixel_at(x, y);
    Quad quad = focus_before_shading_ ? without_black(x, y, at) : corrected(x, y);
    for (std::uint32_t colour = 0; colour < quad.size(); ++colour)
        quad[colour] = focus_curve_(
            focus_before_shading_ ? focus_black_level_(at, quad[colour], colour) : quad[colour], 0);
    return quad;
}

// The camera matrix starts from the raw pixel, while chroma follows the linear matrix and gamma.
Colours ColourPath::colours(Pixel raw) const {
    const Pixel linear = linear_(raw);
    Pixel bent = linear;
    // The high byte picks a point and the low byte the weight of the next: 0x1280 blends points
    // 0x12 and 0x13 with 0x8000. A value of 0xFF00 or more needs a point 256.
    if (!gamma_.empty())
        for (std::int32_t& it : bent)
            it = isp::blend(gamma_[it >> 8], gamma_[(it >> 8) + 1], (it & 0xFF) << 8);
    return {raw, linear, bent, chroma_(bent), camera_(raw)};
}

// The weights count 2048 as one: 1024, 512 and 512 on 4000, 2000 and 1000 give 2750. The sum is
// kept in 64 bits and clamped to 16 only after the shift.
std::int32_t ColourPath::local(Pixel raw, std::uint32_t input) const {
    const Pixel it = local_(raw);
    const std::int32_t average = static_cast<std::int32_t>(std::clamp<std::int64_t>(
        (std::int64_t{it[0]} * luma_weights_[0] + std::int64_t{it[1]} * luma_weights_[1] +
         std::int64_t{it[2]} * luma_weights_[2]) >>
            11,
        0, 0xFFFF));
    const auto [least, most] = std::ranges::minmax(it);
    // The input must be from 0 to 7, as it indexes this table unchecked. With the numbers above,
    // input 2 gives (2750 + 4000) / 2 = 3375.
    const std::int32_t choices[8] = {average, most, (average + most) / 2, least, it[0], it[1],
                                     it[2],   0};
    return choices[input];
}

} // namespace chip::statistics
