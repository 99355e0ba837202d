/*
 * Reads the engine's calibration out of its registers and does its geometry in floating point.
 * Fixed-point fields become projections and radial lens tables, and three users are built on
 * these: one predicts the line on which a match may lie, one turns a pair of matching places into
 * a disparity, and one carries a place with its disparity into another picture. Each of them
 * decodes its registers once, when it is constructed, and its call operator then uses the decoded
 * numbers. In each, lens tables are applied around the projection, so the order of the steps
 * matters.
 */
#include "chip/devices/depth/settings.h"

#include "camera/drivers/PDE/engine_registers.h"
#include "camera/drivers/PDE/tarsa_registers.h"

#include <algorithm>
#include <cmath>

namespace chip::depth {

namespace {

/// How a number stands in the low bits of a register.
struct Format {
    // The width counts all bits, with the sign and the fraction: {26, 24} reaches from -2 to just
    // below 2, and the same without a sign from 0 to just below 4.
    unsigned bits;
    int fraction;
    bool is_signed = true;
};

// Coefficients lie in consecutive words, in the order of the formats. With fewer than nine formats
// the remaining ones are not read.
template <std::size_t count>
Projection projection(const RegisterWords& registers, std::uint32_t offset,
                      const Format (&formats)[count]) {
    Projection result;
    for (std::size_t i = 0; i < count; ++i, offset += 4)
        result.rows[i] =
            formats[i].is_signed
                ? registers.number(offset, formats[i].bits, formats[i].fraction)
                : std::ldexp(registers.bits(offset, 0, formats[i].bits), -formats[i].fraction);
    return result;
}

constexpr RadialTable::Form match_lens = {316, 12, 4, 2, 20, 19, 20, 10};
constexpr RadialTable::Form bank_lens = {76, 14, 2, 2, 20, 19, 20, 10};
constexpr RadialTable::Form prediction_lens = {64, 14, 1, 1, 16, 15, 15, 11};

/// Two numbers, in the low and the high half of a word.
Place pair(const RegisterWords& registers, std::uint32_t offset, unsigned x_bits, unsigned y_bits) {
    // Both are whole numbers with a sign. With 12 bits for x, 0x0003FFFE gives x = -2 and y = 3.
    return {registers.number(offset, x_bits), registers.number(offset, y_bits, 0, 16)};
}
/// Two numbers, one behind the other.
Place two(const RegisterWords& registers, std::uint32_t offset, Format format) {
    return {registers.number(offset, format.bits, format.fraction),
            registers.number(offset + 4, format.bits, format.fraction)};
}

/// Whose centre is in one word, or in two.
RadialTable packed_lens(const RegisterWords& registers, const RadialTable::Form& form,
                        unsigned bits, const tarsa::Lens& at) {
    return {registers, form, pair(registers, at.centre, bits, bits), at.scale, at.table};
}
RadialTable lens(const RegisterWords& registers, const RadialTable::Form& form, Format centre,
                 const tarsa::Lens& at) {
    return {registers, form, two(registers, at.centre, centre), at.scale, at.table};
}

constexpr Place operator+(Place a, Place b) { return {a.x + b.x, a.y + b.y}; }
constexpr Place operator-(Place a, Place b) { return {a.x - b.x, a.y - b.y}; }

constexpr std::uint32_t shift = TARSA_SHIFT, window_x = TARSA_RG + tarsa::match::window_x,
                        window_y = TARSA_RG + tarsa::match::window_y,
                        prediction_use = TARSA_RG + tarsa::match::prediction_use;

/// The engine compares windows of so many pixels; a match belongs to their middle.
constexpr Place window_middle = {8, 8};
/// The secondary picture's places are so much off.
constexpr Place half_pixel = {0.5, 0.5};

} // namespace

// Half a pixel less than the same register gives the prediction, which uses the whole number.
Place first_match(const RegisterWords& registers) {
    return pair(registers, shift, 12, 11) - half_pixel;
}

double RegisterWords::number(std::uint32_t offset, unsigned count, int fraction,
                             unsigned first) const {
    // Moves the field's top bit to bit 31, so that the arithmetic shift back fills in the sign.
    // For 8 bits from bit 16, 0x00FF0000 becomes 0xFF000000 and then -1; with a fraction of 2 bits
    // that is -0.25. The field must have at least one bit and end within the word.
    const auto value = static_cast<std::int32_t>(word(offset) << (32 - first - count));
    return std::ldexp(value >> (32 - count), -fraction);
}

RadialTable::RadialTable(const RegisterWords& registers, const Form& form, Place centre,
                         std::uint32_t scale, std::uint32_t table)
    : form_(form), centre_(centre),
      scale_(std::ldexp(registers.bits(scale, 0, form.scale_bits), -int(form.scale_fraction))) {
    for (unsigned i = 0; i < form.entries; ++i)
        shares_.push_back(static_cast<float>(
            registers.number(table + 4 * i, form.entry_bits, int(form.entry_fraction))));
    // A table of nothing but zeros would move no place. Emptying it lets the call return early.
    if (std::ranges::all_of(shares_, [](float it) { return it == 0; })) shares_.clear();
}

Place RadialTable::operator()(Place at) const {
    if (shares_.empty()) return at;
    const Place away = at - centre_;
    // The table is indexed by the squared distance from the centre, which needs no root.
    const double index = (away.x * away.x + away.y * away.y) * scale_;
    // The first entries lie closer together.
    const double coarse = std::ldexp(index, -int(form_.coarse_bits));
    const unsigned segment = 1u << form_.segment_bits, fine = segment << form_.fine_bits;
    // With 4 segment bits and 2 fine bits, the first 16 coarse steps have 4 entries each: 10.5
    // lies at entry 42, while 20 lies at 20 - 16 + 64 = 68. Both branches meet at entry 64, so
    // there is no jump. Places further out than the table reaches get its last entry.
    const double entry = std::min(coarse < segment ? std::ldexp(coarse, int(form_.fine_bits))
                                                   : coarse - segment + fine,
                                  static_cast<double>(form_.entries - 1));
    const auto low = static_cast<unsigned>(entry);
    // At the last entry there is no next one, so it is blended with itself.
    const double share = std::lerp(shares_[low], shares_[std::min(low + 1, form_.entries - 1)],
                                   static_cast<float>(entry - low));
    // The share is relative to the distance: 0.01 moves a place 100 pixels from the centre
    // outwards by one pixel, and a negative share moves it inwards.
    return {at.x + away.x * share, at.y + away.y * share};
}

// --- where a match may lie ----------------------------------------------------------------------

Prediction::Prediction(const RegisterWords& registers)
    : rows(static_cast<int>(
          registers.bits(TARSA_PREDICTION + tarsa::prediction::neighbours + 16, 8, 8))),
      shift_(pair(registers, shift, 12, 11)),
      straight_(packed_lens(registers, prediction_lens, 12,
                            tarsa::prediction::primary.in(TARSA_PREDICTION))),
      bent_(packed_lens(registers, prediction_lens, 12,
                        tarsa::prediction::bent.in(TARSA_PREDICTION))) {
    constexpr Format formats[] = {{31, 19}, {31, 19}, {22, 8},  {31, 19}, {31, 19},
                                  {22, 8},  {32, 35}, {32, 35}, {24, 22}};
    for (unsigned i = 0; i < ends_.size(); ++i)
        ends_[i] = projection(registers, TARSA_PREDICTION + tarsa::prediction::planes[i], formats);
    // With any of these two bits set, the projected line and the rows read above are used.
    // Otherwise a fixed window replaces both.
    if (registers.bits(prediction_use, 27, 2) != 0) return;
    const double top = registers.number(window_y, 8), bottom = registers.number(window_y, 8, 0, 16);
    const Place middle = shift_ + Place{0, (top + bottom) / 2};
    window_ = {middle + Place{1.0 * registers.bits(window_x, 0, 9), 0},
               middle + Place{1.0 * registers.bits(window_x, 16, 9), 0}};
    // A window from -3 to 4 has its middle at 0.5 and needs 3.5 rows to each side, rounded up to 4
    // so that none is lost.
    rows = static_cast<int>(std::ceil((bottom - top) / 2));
}

Prediction::Line Prediction::operator()(Place primary) const {
    // The window is an offset, the same for every place in the primary picture.
    if (window_) return {primary + window_->from, primary + window_->to};
    // The lens is taken out before the projections and the other one put in after them. The shift
    // comes last, since the result is a place in the secondary picture as it is stored.
    const Place ideal = straight_(primary);
    return {bent_(ends_[0](ideal)) + shift_, bent_(ends_[1](ideal)) + shift_};
}

// --- from matches to distances ------------------------------------------------------------------

Disparities::Disparities(const RegisterWords& registers)
    : primary_lens_(lens(registers, match_lens, {20, 9}, tarsa::straighten::primary.in(TARSA_DSC))),
      secondary_lens_(
          lens(registers, match_lens, {20, 9}, tarsa::straighten::secondary.in(TARSA_DSC))),
      primary_corner_(window_middle +
                      two(registers, TARSA_DXC + tarsa::disparity::primary_corner, {20, 8})),
      secondary_corner_(window_middle +
                        two(registers, TARSA_DXC + tarsa::disparity::secondary_corner, {20, 8})),
      shift_(first_match(registers)),
      most_(registers.number(TARSA_DXC + tarsa::disparity::most, 21, 10)),
      factor_(registers.number(TARSA_DXC + tarsa::disparity::factor, 24, 20)),
      gain_{registers.number(TARSA_DXC + tarsa::disparity::depth_x, 19, 28),
            registers.number(TARSA_DXC + tarsa::disparity::depth_y, 19, 28),
            std::ldexp(registers.bits(TARSA_DXC + tarsa::disparity::depth_one, 0, 24), -23)},
      offset_(registers.number(TARSA_S2D + tarsa::distance::offset, 32, 29)),
      slope_(registers.number(TARSA_S2D + tarsa::distance::slope, 32, 38)) {
    constexpr Format first[] = {{26, 24}, {26, 24}, {27, 14}, {26, 24},       {26, 24},
                                {27, 14}, {31, 34}, {31, 34}, {23, 22, false}};
    // Two rows are enough here, because only one coordinate of the secondary picture is used.
    constexpr Format second[] = {{26, 24}, {26, 24}, {27, 14}, {31, 34}, {31, 34}, {23, 22, false}};
    primary_ = projection(registers, TARSA_DXC + tarsa::disparity::primary_map, first);
    secondary_ = projection(registers, TARSA_DXC + tarsa::disparity::secondary_map, second);
}

// Both places are straightened and projected, and what remains between their horizontal places,
// divided by a depth term that is linear in the primary one, is scaled and taken from the largest
// value. A greater difference therefore gives a smaller result if factor and depth are both
// positive.
double Disparities::operator()(Place primary, Place secondary) const {
    // The lenses' centres count from the first window's middle.
    const Place a = primary_lens_(primary - window_middle);
    const Place b = secondary_lens_(secondary - shift_ - window_middle);
    // The corner brings back the 8 pixels taken off for the lens and adds the picture's own
    // offset.
    const Place x = primary_(a + primary_corner_);
    const Projection::Point other = secondary_.homogeneous(b + secondary_corner_);
    const double depth = gain_[0] * x.x + gain_[1] * x.y + gain_[2];
    // Only the horizontal place of the secondary picture counts: its second row is the divisor.
    return most_ - factor_ * (x.x - other.x / other.y) / depth;
}

// --- to other pictures --------------------------------------------------------------------------

Carrier::Carrier(const RegisterWords& registers, std::uint32_t bank)
    : is_on(registers.bits(bank + tarsa::carrier::options, 0, 1) != 0),
      straight_(packed_lens(registers, bank_lens, 10, tarsa::carrier::source.in(bank))),
      bent_(lens(registers, bank_lens, {18, 7}, tarsa::carrier::target.in(bank))),
      by_disparity_{registers.number(bank + tarsa::carrier::square, 25, 30),
                    registers.number(bank + tarsa::carrier::linear, 28, 25),
                    registers.number(bank + tarsa::carrier::constant, 23, 12)},
      parallax_{registers.number(bank + tarsa::carrier::parallax, 26, 23),
                registers.number(bank + tarsa::carrier::parallax + 4, 26, 23)} {
    // Scales go up to 4, and have no sign.
    constexpr Format formats[] = {{26, 24, false}, {26, 24}, {25, 12}, {26, 24}, {26, 24, false},
                                  {25, 12},        {31, 34}, {31, 34}, {24, 22}};
    map_ = projection(registers, bank + tarsa::carrier::map, formats);
    // The two factors of an axis lie side by side, 8 bytes from those of the next axis; its
    // constant is in a separate row of words, 4 bytes apart.
    for (unsigned i = 0; i < forward_.size(); ++i)
        forward_[i] = {registers.number(bank + tarsa::carrier::step + 8 * i, 30, 34),
                       registers.number(bank + tarsa::carrier::step + 8 * i + 4, 30, 34),
                       registers.number(bank + tarsa::carrier::step_one + 4 * i, 26, 23)};
}

// Does not look at `is_on`; that is for the caller to ask. The straightened place replaces the
// given one, because both the projection and the terms that depend on nearness are meant for it.
Place Carrier::operator()(Place at, double disparity) const {
    at = straight_(at);
    const Projection::Point it = map_.homogeneous(at);
    const auto& [square, linear, constant] = by_disparity_;
    const double nearness = (square * disparity + linear) * disparity + constant;
    // Nearness shifts the place before the division and adds parallax after it, while the divisor
    // stays that of the plain projection. With a place of 600, a nearness of 0.5, a sum of 20, a
    // divisor of 2 and a parallax of 8, the result is 610 / 2 + 4 = 309. At a nearness of 0 only
    // the projection is left.
    const auto moved = [&](int i, double place) {
        const auto& [x, y, one] = forward_[i];
        return (place + nearness * (x * at.x + y * at.y + one)) / it.w + nearness * parallax_[i];
    };
    return bent_({moved(0, it.x), moved(1, it.y)});
}

} // namespace chip::depth
