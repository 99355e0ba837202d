/*
 * Works out single pixels on demand, from the raw input up to the scaled YCC picture. RawStages
 * joins the columns of one or two raw scalers, and for each place fetches the 3 x 3 raw pixels
 * around it, makes three colours of them and sends each through the corrections. FrontHalf puts
 * gamma, the conversion to YCC and the scaler on top. Its constructor and that of RawStages check
 * the sizes that the registers of neighbouring blocks give.
 */
#include "chip/devices/isp/stages/front_half.h"

#include "camera/IspEngine/registers/blocks/bayer.h"
#include "camera/IspEngine/registers/blocks/demosaic.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/records/pixel_formats.h"
#include "chip/devices/core/refuse.h"

namespace chip::isp {

namespace {

constexpr std::uint32_t first_raw_scaler = 15, second_raw_input = 22, shading_grid_channel = 74;

bool scales(const Bank& bank) {
    return get(bank, demosaic::scaling::mode) != 0 && !get(bank, demosaic::scaler.bypass);
}

/// What the Bayer block gets from one raw scaler, or from the columns that two contribute.
Point merged_size(const Bank& bank, bool merges) {
    // When merging, the width is the sum of two column ranges whose ends are excluded: 0 to 2000
    // and 16 to 2016 make 4000. The height is that of the first scaler.
    Point size = get(bank, raw_scaler::source_size, raw_scaler::bases[0]);
    if (!get(bank, raw_scaler::horizontal::bypass.in(raw_scaler::bases[0])))
        size.x = get(bank, raw_scaler::horizontal::output_width.in(raw_scaler::bases[0]));
    if (!merges) return size;
    const Point left = get(bank, raw_scaler::merge_columns[0]),
                right = get(bank, raw_scaler::merge_columns[1]);
    return {left.y - left.x + right.y - right.x, size.y};
}

} // namespace

RawStages::Scaler::Scaler(const Job& job, int unit, std::uint32_t channel, bool has_focus_pixels)
    : input(job, unit, channel, get(job.bank, demosaic::first_pixel), has_focus_pixels),
      linearisation(job.bank, raw_scaler::linearisation::bypass,
                    raw_scaler::linearisation::table(unit), raw_scaler::bases[unit]),
      black_level(job.bank, raw_scaler::black_level, raw_scaler::bases[unit]), step(unit_step),
      first(0) {
    const std::uint32_t base = raw_scaler::bases[unit];
    check_size(first_raw_scaler + unit, get(job.bank, raw_scaler::source_size, base),
               size_of(input.plane()));
    if (!get(job.bank, raw_scaler::linearisation::bypass.in(base)))
        get_row(job.bank, raw_scaler::linearisation::input_offset.in(base), offset, 4);
    // Only the horizontal scaler changes the step, which counts source columns in 1/65536; without
    // it a column stays where it is.
    if (!get(job.bank, raw_scaler::horizontal::bypass.in(base)))
        step = get(job.bank, raw_scaler::horizontal::step.in(base)) & 0xFFFFFF;
}

RawStages::RawStages(const Job& job, bool has_focus_pixels)
    : size_(get(job.bank, bayer::source_size)), first_pixel_(get(job.bank, demosaic::first_pixel)),
      shading_(job.coprocessor, job.bank, bayer::shading, shading_grid_channel),
      white_balance_(job.bank, bayer::white_balance), highlights_(job) {
    const Bank& bank = job.bank;
    // Keeps the second emplace_back from moving the first scaler.
    scalers_.reserve(2);
    scalers_.emplace_back(job, 0, job.input(), has_focus_pixels);
    if (get(bank, raw_scaler::merge_control) == raw_scaler::merge_on) {
        scalers_.emplace_back(job, 1, second_raw_input, has_focus_pixels);
        for (std::uint32_t unit = 0; unit < 2; ++unit)
            scalers_[unit].first = get(bank, raw_scaler::merge_columns[unit].x);
        // The first column of the merged picture that the second scaler provides. With a single
        // scaler the initial value of seam_ has to lie beyond the picture, because source_of()
        // picks the scaler by comparing with it.
        seam_ = get(bank, raw_scaler::merge_columns[0].y) - scalers_[0].first;
    }
    // Below two pixels a side, the mirroring in source_of() would have no whole pair of colours to
    // fall back on.
    if (size_.x < 2 || size_.y < 2)
        refuse("ISP section", bayer::section.id, "it hasn't been told its picture's size");
    check_size(bayer::section.id, size_, merged_size(bank, scalers_.size() == 2));
}

/// Beyond the edges and through the horizontal scaler, a pixel keeps its colour.
RawStages::Source RawStages::source_of(Point at) const {
    // Keeps the parity, and with it the colour: -1 becomes 1 and -2 becomes 0, while 100 and 101
    // in a width of 100 become 98 and 99.
    const auto inside = [](std::int32_t place, std::int32_t size) {
        return place < 0 ? place & 1 : place >= size ? (size & ~1) - 2 + (place & 1) : place;
    };
    const std::int32_t x = inside(at.x, size_.x);
    const Scaler& scaler = scalers_[x >= seam_];
    const std::int32_t column = (x >= seam_ ? x - seam_ : x) + scaler.first;
    // Columns are scaled in pairs, then get their parity back. With a step of 1.5, column 7 goes
    // from 6 to 9, down to the even 8, and ends at 9.
    const auto pair = static_cast<std::int32_t>((column & ~1) * scaler.step >> 16) & ~1;
    return {scaler, {pair | (column & 1), inside(at.y, size_.y)}};
}

[[gnu::noinline]] std::int32_t RawStages::sample(Point at) const {
    const Source source = source_of(at);
    return source.scaler.input.get(source.at.x, source.at.y);
}

// The order matters, and so do the two places: black levels go by the scaler's own picture,
// shading and white balance by the merged one.
std::int32_t RawStages::corrected(Point at, const Source& source, std::int32_t value,
                                  std::uint32_t colour) const {
    const auto& [scaler, there] = source;
    value = scaler.linearisation(value + scaler.offset[colour], colour);
    value = scaler.black_level(there, value, colour);
    return white_balance_(at, shading_(at, value, colour), colour);
}

RawStages::Neighbours RawStages::neighbours(Point at, const Source& source) const {
    // Three pixels can be read at once only if they also lie side by side in one scaler's input.
    // At an edge, on either side of the seam or with another step, each neighbour is mapped on its
    // own.
    const bool adjacent = source.scaler.step == unit_step && at.x > 0 && at.y > 0 &&
                          at.x + 1 < size_.x && at.y + 1 < size_.y && at.x != seam_ &&
                          at.x + 1 != seam_;
    Neighbours near;
    for (std::int32_t row = 0; row < 3; ++row)
        near[row] = adjacent
                        ? source.scaler.input.get_three(source.at.x - 1, source.at.y - 1 + row)
                        : Triple{sample({at.x - 1, at.y - 1 + row}), sample({at.x, at.y - 1 + row}),
                                 sample({at.x + 1, at.y - 1 + row})};
    return near;
}

// Neighbours of one colour are averaged before the stages, which are linear up to their clips.
Pixel RawStages::demosaiced(Point at) const {
    // A place beyond the right or lower edge gets the last pixel; one below zero is not caught
    // here.
    at = {std::min(at.x, size_.x - 1), std::min(at.y, size_.y - 1)};
    const Source source = source_of(at);
    const Neighbours near = neighbours(at, source);
    const auto pair = [&](std::int32_t dx, std::int32_t dy) {
        return near[1 + dy][1 + dx] + near[1 - dy][1 - dx];
    };
    // Flipping bit 0 of a colour gives that of the next column, flipping bit 1 that of the next
    // row, and both the diagonal one.
    const std::uint32_t own = colour_at(at);
    std::int32_t values[4];
    values[own] = near[1][1];
    values[own ^ 1] = pair(1, 0) / 2;
    values[own ^ 2] = pair(0, 1) / 2;
    std::uint32_t green = own;
    // On red or blue, both greens surround the pixel, so their means are averaged: 110 across and
    // 140 down give 125. On green, the fourth value stays unset and isn't used.
    if (own == COLOR_CHANNEL_R || own == COLOR_CHANNEL_B) {
        green = own ^ 1;
        values[green] = (values[own ^ 1] + values[own ^ 2]) / 2;
        values[own ^ 3] = (pair(1, 1) + pair(1, -1)) / 4;
    }
    const auto of = [&](std::uint32_t colour) {
        return corrected(at, source, values[colour], colour);
    };
    const Pixel pixel = {of(COLOR_CHANNEL_R), of(green), of(COLOR_CHANNEL_B)};
    return highlights_.is_on() ? highlights_(at, pixel, shading_) : pixel;
}

std::int32_t RawStages::operator()(Point at) const {
    const std::uint32_t colour = colour_at(at);
    // Highlights need all three colours, so the whole pixel is made and its own colour picked.
    // Otherwise one raw pixel is enough and no neighbour is read.
    if (highlights_.is_on())
        return demosaiced(at)[colour == COLOR_CHANNEL_R ? 0 : colour == COLOR_CHANNEL_B ? 2 : 1];
    return corrected(at, source_of(at), sample(at), colour);
}

FrontHalf::FrontHalf(const Job& job, std::shared_ptr<const RawStages> raw, Detail detail)
    : raw_(std::move(raw)), gamma_(job.bank, demosaic::gamma), to_ycc_(job.bank, demosaic::to_ycc),
      scaler_(job.bank, demosaic::scaler, scales(job.bank), get(job.bank, demosaic::source_size),
              detail),
      size_(get(job.bank, scales(job.bank) ? demosaic::scaler.output_size : demosaic::source_size)),
      split_(!get(job.bank, demosaic::split::bypass)) {
    check_size(demosaic::section.id, get(job.bank, demosaic::source_size),
               get(job.bank, bayer::source_size));
}

// The scaler calls back for the source pixels that it needs, so these are already YCC when it
// combines them.
[[gnu::flatten]] Pixel FrontHalf::operator()(Point at) const {
    return scaler_(at,
                   [this](Point there) { return to_ycc_(there, gamma_(raw_->demosaiced(there))); });
}

} // namespace chip::isp
