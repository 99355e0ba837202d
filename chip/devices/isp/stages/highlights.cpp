/*
 * Two stages that meet in memory: one condenses the thumbnails of a long and a short exposure into
 * cells of six samples, the other reads such cells back to rebuild colours that clipped. The
 * second loads registers and tables into fixed-point members when it is constructed, then works
 * pixel by pixel: a level is drawn towards the short exposure, raised by the shading gain and bent
 * into range. With the block off the gains stay zero and pixels would come out black, so is_on()
 * has to be asked first.
 */
#include "chip/devices/isp/stages/highlights.h"

#include "camera/IspEngine/registers/blocks/bayer.h"
#include "camera/IspEngine/registers/blocks/hue_map.h"
#include "camera/records/pixel_formats.h"

#include <bit>

namespace chip::isp {

namespace {

constexpr std::int32_t samples_per_cell = 6, full_scale = 0xFFFF;
constexpr std::int64_t one = 1 << 12;

// A divisor of zero gives zero, so that a register left at zero can't stop the model.
constexpr std::int64_t quotient(std::int64_t a, std::int64_t b) { return b != 0 ? a / b : 0; }

constexpr std::uint32_t component_of(std::uint32_t colour) {
    return colour == COLOR_CHANNEL_R ? 0 : colour == COLOR_CHANNEL_B ? 2 : 1;
}

/// Between the points of a curve; the place has 16 fraction bits.
template <typename Curve>
std::int64_t on_curve(const Curve& curve, std::int64_t place) {
    const auto last = static_cast<std::int64_t>(curve.size() - 1);
    place = std::clamp<std::int64_t>(place, 0, last << 16);
    // The index stops one short of the last point, since the next one is read too. With 17 points
    // a place of 16 << 16 gives index 15 and a full fraction, which is exactly the last point.
    const std::int64_t index = std::min(place >> 16, last - 1);
    return curve[index] + ((curve[index + 1] - curve[index]) * (place - (index << 16)) >> 16);
}

} // namespace

// --- the map -------------------------------------------------------------------------------------

void HueMap::finish(const Job& job, std::uint32_t) {
    constexpr std::uint32_t short_input = 203, long_input = 204, output = 207;
    if (!get(job.bank, hue_map::on.in(hue_map::base)) || !job.moves(output)) return;
    const auto field = [&](auto it) {
        return static_cast<std::int64_t>(get(job.bank, it.in(hue_map::base)));
    };
    const std::int64_t offset = field(hue_map::offset), gain = field(hue_map::gain);
    const std::int64_t colours[] = {field(hue_map::clips[0]), field(hue_map::clips[1]),
                                    field(hue_map::clips[2])};
    const auto first = static_cast<std::uint32_t>(field(hue_map::first_pixel));
    // The long exposure comes first and takes samples 0 to 2 of a cell. The short one's land in 3
    // to 5, where short_exposure() looks for them.
    const PixelReader exposures[] = {job.reader(long_input), job.reader(short_input)};
    PixelWriter map = job.writer(output);

    std::vector<std::uint16_t> row(map.plane().width);
    for (std::uint32_t y = 0; y < map.plane().height; ++y) {
        for (std::uint32_t x = 0; x + samples_per_cell <= row.size(); x += samples_per_cell)
            for (std::uint32_t exposure = 0; exposure < 2; ++exposure) {
                std::int64_t sums[3] = {};
                // Bit 0 is the column in the quad, bit 1 the row. The cell at x = 12, y = 3 reads
                // columns 4 and 5 of rows 6 and 7.
                for (std::uint32_t pixel = 0; pixel < 4; ++pixel)
                    sums[component_of(first ^ pixel)] += exposures[exposure].get(
                        x / samples_per_cell * 2 + (pixel & 1), 2 * y + (pixel >> 1));
                sums[1] /= 2;
                for (std::uint32_t n = 0; n < 3; ++n) {
                    const std::int64_t level = (sums[n] + offset) * gain >> 14;
                    row[x + 3 * exposure + n] = static_cast<std::uint16_t>(
                        std::clamp<std::int64_t>(level * colours[n] >> 14, 0, full_scale));
                }
            }
        map.put_row(y, row);
    }
}

// --- its use -------------------------------------------------------------------------------------

Highlights::Highlights(const Job& job) {
    namespace hr = bayer::highlights;
    constexpr std::uint32_t map_channel = 75;
    Bank& bank = job.bank;
    if (get(bank, hr::bypass) || !get(bank, hr::grid_on)) return;
    map_.emplace(job.reader(map_channel));
    step_x_ = get(bank, hr::step_x);
    step_y_ = get(bank, hr::step_y);

    shading_gain_ = get(bank, hr::gain);
    white_ = get(bank, hr::white_level) * shading_gain_ / one;
    // Scales the map's samples so that full scale lands on white times gain over ratio; a ratio of
    // zero makes it zero.
    short_gain_ = quotient(shading_gain_ * one, get(bank, hr::gain_ratio)) * white_ / full_scale;
    constexpr std::uint32_t colours[] = {COLOR_CHANNEL_R, COLOR_CHANNEL_GR, COLOR_CHANNEL_B};
    for (std::uint32_t n = 0; n < 3; ++n) {
        clips_[n] = get(bank, hr::clip_levels[colours[n]]);
        // The table's rows are equal.
        std::ranges::copy(bank.table(hr::recovery_tables + n).first(weights_[n].size()),
                          weights_[n].begin());
    }

    // The picture stays as dark as white balance has made it, which leaves room for highlights.
    // What the gain for shading lifts above white is bent below it. There are curves for 2, 4, 8
    // and 16 times the range. The straight line is that for 1.
    room_ = std::clamp<std::int64_t>(shading_gain_, one, 16 * one);
    soft_from_ = white_ * get(bank, hr::blend_ratio) / one;
    const std::span<const std::uint32_t> curves = bank.table(hr::soft_clip_table);
    // A room of 3.0, 12288, gives octave 1 with 4096 above it. That is half of the 8192 to the
    // next octave, so the points lie midway between the curves for 2 and 4. At 16.0 the cap of 4
    // keeps the read of the next curve in the table.
    const auto octave = static_cast<std::size_t>(std::bit_width(std::uint64_t(room_ / one)) - 1);
    for (std::size_t i = 0; i < soft_clip_.size(); ++i) {
        const auto point = [&](std::size_t n) {
            return std::int64_t{n == 0
                                    ? std::uint32_t(i << 9)
                                    : curves[soft_clip_.size() * std::min<std::size_t>(n, 4) + i]};
        };
        const std::int64_t above = room_ - (one << octave);
        soft_clip_[i] =
            point(octave) + (point(octave + 1) - point(octave)) * above / (one << octave);
    }
}

std::int32_t Highlights::short_exposure(Point at, std::int32_t component) const {
    const std::uint64_t x = at.x * step_x_, y = at.y * step_y_;
    const auto column = static_cast<std::int32_t>(x >> 32),
               row = static_cast<std::int32_t>(y >> 32);
    const auto across = [&](std::int32_t line) {
        const auto cell = [&](std::int32_t n) {
            // The width counts samples, not cells. Past the last column its cell is repeated.
            const std::int32_t last = map_->plane().width / samples_per_cell - 1;
            return map_->get(std::clamp(n, 0, last) * samples_per_cell + 3 + component, line);
        };
        return blend(cell(column), cell(column + 1), std::int32_t(x >> 16 & 0xFFFF));
    };
    return static_cast<std::int32_t>(
        blend(across(row), across(row + 1), std::int32_t(y >> 16 & 0xFFFF)) * short_gain_ / one);
}

std::int32_t Highlights::in_range(std::int64_t level) const {
    if (level <= soft_from_) return static_cast<std::int32_t>(level);
    const std::int64_t brightest = white_ * room_ / one;
    // 64 stretches span the way from the bend to the brightest level, and a curve value of 1 << 15
    // is white. With white at 60000, the bend at 30000 and a room of 2.0, a level of 75000 falls
    // on point 32; if that holds 24576, the result is 52500.
    const std::int64_t place = quotient((level - soft_from_) * 64 << 16,
                                        std::max<std::int64_t>(brightest - soft_from_, 1));
    return static_cast<std::int32_t>(soft_from_ +
                                     ((white_ - soft_from_) * on_curve(soft_clip_, place) >> 15));
}

Pixel Highlights::operator()(Point at, Pixel in, const Shading& shading) const {
    constexpr std::uint32_t colours[] = {COLOR_CHANNEL_R, COLOR_CHANNEL_GR, COLOR_CHANNEL_B};
    Pixel out;
    for (std::uint32_t n = 0; n < 3; ++n) {
        std::int64_t level = in[n];
        const std::int64_t place = quotient((level * shading_gain_ / one) * 16 << 16,
                                            std::max<std::int64_t>(clips_[n], 1));
        // A weight of zero spares the reads of the map. Otherwise a weight of 2048 moves a level
        // of 50000 halfway to a short sample that is 58000 after shading, to 54000.
        if (const std::int64_t weight = on_curve(weights_[n], place))
            level += (shading(at, short_exposure(at, n), colours[n]) - level) * weight / one;
        out[n] = in_range(level * shading_gain_ / one);
    }
    return out;
}

} // namespace chip::isp
