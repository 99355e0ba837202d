/*
 * Turns the focus registers into lists of weighted taps once, then applies those lists to a small
 * patch of pixels around a given place. The constructor fills filters_ through describe, which
 * also widens reach_, and reads the clip levels and luma weights; at depends on all of them and
 * changes none. It samples three rows through the colour path, derives two lumas for each pixel,
 * and runs the filters over eight neighbours in the middle row. The result is the mean over these
 * eight, ready to be weighted by a number of quads.
 */
#include "chip/devices/statistics/focus_filters.h"

#include "camera/records/statistics/statistics.h"

namespace chip::statistics {

// A filter that is off, or whose weights are all 0, keeps an empty list. Its response is then 0,
// which can't exceed an unsigned threshold, so at adds nothing for it. Only taps that are kept
// widen reach_.
void FocusFilters::describe(Settings settings, std::size_t index, std::size_t plane, bool on,
                            bool squares, isp::Field<> threshold, const std::vector<Tap>& taps) {
    Filter& it = filters_[index] = {plane, {}, get(settings, threshold), squares};
    for (const Tap& tap : taps)
        if (on && tap.weight != 0) {
            it.taps.push_back(tap);
            reach_ = std::max(reach_, std::abs(tap.x));
        }
}

FocusFilters::FocusFilters(Settings settings, ColourPath& path) : path_(path) {
    using namespace focus;
    const auto bit = [&](isp::Field<> field, std::uint32_t n) {
        return (get(settings, field) >> n & 1) != 0;
    };
    const isp::Field<> camera_squares = {camera_output}, bayer_squares = {bayer_output};
    /// A row of taps that is symmetric about its last.
    const auto mirrored = [&](Coefficient first, std::int32_t count, std::int32_t apart,
                              std::int32_t y, std::int32_t factor, std::vector<Tap>& taps) {
        // The last coefficient is the centre. Four of them, two apart, give x = -6, -4, -2, 0, 2,
        // 4, 6 with coefficients 0, 1, 2, 3, 2, 1, 0.
        for (std::int32_t n = 1 - count; n < count; ++n)
            taps.push_back({n * apart, y, get(settings, first[count - 1 - std::abs(n)]) * factor});
    };

    for (std::uint32_t colour = 0; colour < 4; ++colour) {
        std::vector<Tap> taps;
        mirrored(horizontal_taps[4 * colour], 4, 2, 0, 1, taps);
        describe(settings, FocusSums::raw + colour, colour, bit(horizontal_on, colour), false,
                 horizontal_threshold[colour], taps);
        clip_[colour] = settings.whole(horizontal_clip[colour]);
    }
    for (std::uint32_t n = 0; n < 2; ++n) {
        std::vector<Tap> on_camera, on_bayer, band, recursive;
        for (std::int32_t i = 0; i < 9; ++i) {
            on_camera.push_back({i % 3 - 1, i / 3 - 1, get(settings, square_taps(0, n)[i])});
            on_bayer.push_back({i % 3 - 1, i / 3 - 1, get(settings, square_taps(1, n)[i])});
        }
        // Each down coefficient scales a whole row of across taps, which makes one flat list of up
        // to 3 x 15. Its outermost x is 7, just what furthest leaves room for.
        for (std::int32_t i = 0; i < 3; ++i) {
            mirrored(band_pass_across(n), 8, 1, i - 1, get(settings, band_pass_down(n)[i]), band);
            recursive.push_back(n == 0 ? Tap{1 - i, 0, get(settings, horizontal_iir[i])}
                                       : Tap{0, 1 - i, get(settings, vertical_iir[i])});
        }
        describe(settings, FocusSums::camera + n, AF_STAT_CAM_Y, bit(camera_on, n),
                 bit(camera_squares, n), camera_threshold[n], on_camera);
        describe(settings, FocusSums::bayer + n, AF_STAT_BAYER_Y, bit(bayer_on, n),
                 bit(bayer_squares, n), bayer_threshold[n], on_bayer);
        describe(settings, FocusSums::band_pass + n, AF_STAT_BAYER_Y, bit(band_pass_on, n),
                 bit(bayer_squares, 2 + n), band_pass_threshold[n], band);
        describe(settings, FocusSums::iir + n, AF_STAT_BAYER_Y,
                 get(settings, n == 0 ? horizontal_iir_on : vertical_iir_on),
                 bit(bayer_squares, 4 + n), iir_threshold[n], recursive);
    }
    clip_[AF_STAT_BAYER_Y] = settings.whole(bayer_clip);
    clip_[AF_STAT_CAM_Y] = settings.whole(camera_clip);
    get_row(settings, luma_weights, luma_weights_.data(), 3);
}

FocusSums FocusFilters::at(std::int32_t x, std::int32_t y) {
    std::int32_t strip[3][run + 2 * furthest][planes];
    // Columns beyond reach_ stay uninitialised. No tap gets there, because reach_ is the largest
    // |x| of all kept taps.
    for (std::int32_t row = 0; row < 3; ++row)
        for (std::int32_t column = -reach_; column < run + reach_; ++column) {
            const Box frame = path_.frame();
            // Places outside the frame repeat its edge pixel, so filters also work at the border.
            // The half aims at the middle of a pixel.
            const auto inside = [](std::int32_t place, std::int32_t end) {
                return static_cast<float>(std::clamp(place, 0, end - 1)) + 0.5f;
            };
            const Quad quad = path_.for_focus(inside(x + column - run / 2, frame.right),
                                              inside(y + row - 1, frame.bottom));
            const Pixel rgb = ColourPath::rgb_of(quad);
            std::int32_t* const pixel = strip[row][furthest + column];
            std::ranges::copy(quad, pixel);
            std::int64_t luma = 0;
            for (std::size_t i = 0; i < rgb.size(); ++i)
                luma += std::int64_t{rgb[i]} * luma_weights_[i];
            pixel[AF_STAT_BAYER_Y] =
                static_cast<std::int32_t>(std::clamp<std::int64_t>(luma >> 14, 0, 0xFFFF));
            pixel[AF_STAT_CAM_Y] = path_.camera_luma(rgb);
        }

    constexpr std::size_t counted[] = {AF_STAT_GR,    AF_STAT_R,       AF_STAT_B,      AF_STAT_GB,
                                       AF_STAT_CAM_Y, AF_STAT_BAYER_Y, AF_STAT_BAYER_Y};
    FocusSums sums;
    for (std::int32_t column = furthest; column < furthest + run; ++column) {
        const std::int32_t* const pixel = strip[1][column];
        for (std::size_t index = 0; const Filter& filter : filters_) {
            std::int64_t sum = 0;
            for (const Tap& tap : filter.taps)
                sum += std::int64_t{strip[1 + tap.y][column + tap.x][filter.plane]} * tap.weight;
            // Weights have 14 fraction bits: a sum of -32768 is a response of 2.
            const auto response = static_cast<double>(std::abs(sum) >> 14);
            if (response > filter.threshold && pixel[filter.plane] <= clip_[filter.plane]) {
                // A response of 512 adds 1024 when squared. The bayer and camera filters, 4 to 7,
                // also count the pixel as an edge.
                sums.values[index] += filter.squares ? response * response / 0x100 : response;
                if (index >= FocusSums::bayer && index < FocusSums::iir)
                    sums.values[FocusSums::edges + index - FocusSums::bayer] += 1;
            }
            ++index;
        }
        for (std::size_t i = 0; i < std::size(counted); ++i)
            sums.values[FocusSums::valid + i] += pixel[counted[i]] <= clip_[counted[i]];
        for (std::size_t plane = 0; plane < planes; ++plane) {
            // Levels include clipped pixels. Negative values count as 0, or their squares would
            // add brightness.
            const double level = std::max(pixel[plane], 0);
            sums.values[FocusSums::levels + plane] += level;
            sums.values[FocusSums::squares + plane] += level * level;
        }
    }
    FocusSums mean;
    mean.add(sums, 1.0 / run);
    return mean;
}

} // namespace chip::statistics
