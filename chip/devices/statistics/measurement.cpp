// The statistics of brightness and colour.

#include "chip/devices/statistics/scan.h"

#include <bit>

namespace chip::statistics {

namespace {

// Shared by the colour histogram and both plain histograms: 1200 cells for the whole region at the
// coarse detail.
constexpr Point cells_of_a_histogram = {40, 30};

// Rounds halves up, so 2.5 gives 3. The limit makes large sums saturate at the highest 32-bit
// value, as converting a larger double would be undefined.
std::uint32_t rounded(double value) {
    return static_cast<std::uint32_t>(std::min(value + 0.5, 4294967295.0));
}

/// Decides which quads count in a sum, and what they add to it.
class PixelFilter {
  public:
    // Reads everything once, so that the call for each cell needs no registers. Both the filter
    // number and the colour space are forced into range, since they come from registers and index
    // tables here and in Colours.
    PixelFilter(Settings settings, std::uint32_t id) {
        namespace it = pixel_filter;
        id %= it::count;
        on_ = get(settings, it::on[id]);
        tests_chroma_ = get(settings, it::condition[id]);
        space_ = std::min<std::uint32_t>(get(settings, it::colour[id]), FESTATS_COLOR_camYC1C2);
        // Index 0 is the bound on luma, 1 and 2 those on chroma. The same index picks the
        // component of the chosen space for offset and gain, which belong to the space and not to
        // the filter.
        for (std::uint32_t i = 0;
             const isp::Pair bounds : {it::luma, it::first_chroma, it::second_chroma}) {
            least_[i] = settings.whole(bounds[id].x);
            most_[i] = settings.whole(bounds[id].y);
            offset_[i] = settings.with_sign(sum_offset[3 * space_ + i]);
            gain_[i] = settings.whole(sum_gain[3 * space_ + i]);
            ++i;
        }
        const auto slope = [&](isp::Field<> field) {
            return get(settings, isp::Signed{field[id].offset, 0, 17});
        };
        // The two slopes are in 4096ths. The offset is added after that division, so it has the
        // scale of the chroma values themselves.
        line_ = {slope(it::line_x), slope(it::line_y), settings.whole(it::line_offset[id])};
        distance_ = get(settings, it::line_distance[id]);
    }

    /// Three 8-bit values with their fractions; nothing if the quad doesn't pass.
    std::optional<std::array<double, 3>> operator()(const Colours& colours) const {
        Pixel values;
        // The gain has 14 fraction bits, so 16384 leaves a value as it is. The upper limit 0xFF00
        // is 255.0 once the result is divided by 256; a value of 0x8000 becomes 128.0.
        for (std::size_t i = 0; i < values.size(); ++i)
            values[i] = static_cast<std::int32_t>(std::clamp<std::int64_t>(
                std::int64_t{colours[space_][i] + offset_[i]} * gain_[i] >> 14, 0, 0xFF00));
        // RGB has no chroma, so its chroma tests use YC1C2 while the sums still take RGB. The luma
        // test then looks at green. It sees values after offset and gain, but the chroma tests see
        // them before.
        const bool is_rgb = space_ < FESTATS_COLOR_YC1C2;
        const Pixel& chroma = colours[is_rgb ? FESTATS_COLOR_YC1C2 : space_];
        const auto within = [this](std::int32_t value, std::size_t i) {
            return value >= least_[i] && value <= most_[i];
        };
        // Passing colours lie in a band around a line. With slopes 4096 and -4096 and offset 0
        // this is the first chroma minus the second, and a quad passes if the two differ by no
        // more than distance_.
        const std::int64_t off_line =
            (std::int64_t{chroma[1]} * line_[0] + std::int64_t{chroma[2]} * line_[1]) / 4096 +
            line_[2];
        // A filter that is off lets nothing through, so a sum that selects it ends with a count of
        // 0.
        if (!on_ || !within(values[is_rgb ? 1 : 0], 0) ||
            (tests_chroma_ &&
             !(within(chroma[1], 1) && within(chroma[2], 2) && std::abs(off_line) <= distance_)))
            return std::nullopt;
        return {{values[0] / 256.0, values[1] / 256.0, values[2] / 256.0}};
    }

  private:
    bool on_, tests_chroma_;
    std::uint32_t space_, distance_;
    Pixel least_, most_, offset_, gain_, line_;
};

} // namespace

// focus_ keeps a reference to path_, so path_ has to be declared before it. Both share one
// footprint, which must suit whichever of them samples next.
Measurement::Measurement(Coprocessor& coprocessor, Settings settings, RawInput& input,
                         Detail detail)
    : coprocessor_(coprocessor), settings_(settings), detail_(detail),
      path_(coprocessor, settings, input), focus_(settings, path_) {}

// A step of 0 gives no blocks instead of a division by zero. A width of 100 in steps of 32 gives 4
// blocks with partial ones and 3 without.
Measurement::Grid Measurement::Grid::over(Box box, Point block, bool with_partial_blocks) {
    const auto count = [&](std::int32_t size, std::int32_t step) {
        return step <= 0 ? 0 : (size + (with_partial_blocks ? step - 1 : 0)) / step;
    };
    return {box, block, {count(box.width(), block.x), count(box.height(), block.y)}};
}

bool Measurement::is_on(std::uint32_t output) const {
    return isp::is_enabled(settings_.bank, settings_.output(output));
}

// Callers also use this as a check alone, ahead of a scan, so that results that don't fit are
// refused before any work is done.
std::span<std::byte> Measurement::room(std::uint32_t output, std::size_t bytes) const {
    const std::span all = isp::buffer_of(coprocessor_, settings_.bank, settings_.output(output));
    if (all.size() < bytes)
        refuse("statistics DMA", outputs(settings_.unit) + output,
               "the results exceed the channel's size");
    return all.first(bytes);
}

// The first four steps append to misc_, and their order is the layout of that output. A part that
// is off appends nothing, so later parts move up. Neither misc_ nor done_ is reset here, so a
// Measurement serves one run.
Measurement::Done Measurement::run() {
    measure_luma_sums();
    measure_colour_histogram();
    measure_histogram(histogram, histogram_table);
    measure_histogram(second_histogram, second_histogram_table);
    measure_windows();
    measure_focus_windows();
    // Delivered only after all parts are in misc_. With this channel off the histograms still
    // reach their tables, but none of these bits is set.
    if (is_on(output::misc)) {
        const auto with = [this](isp::Flag on, std::uint32_t bit) {
            return get(settings_, on) ? bit : 0;
        };
        deliver(output::misc, misc_,
                done::misc | with(luma_sums::rows, done::row_sums) |
                    with(histogram.on, done::histogram) |
                    with(colour_histogram::on, done::colour_histogram));
    }
    if (is_on(output::tiles)) measure_tiles();
    if (is_on(output::focus_tiles)) measure_focus_tiles();
    if (is_on(output::thumbnails)) measure_thumbnails();
    // Needs both the channel and the histogram's own flag. Thumbnails have flags of their own too,
    // which measure_thumbnails checks itself.
    if (is_on(output::local_histograms) && get(settings_, local::histogram_on))
        measure_local_histograms();
    if (is_on(output::pixels)) write_pixels();
    return done_;
}

// --- tiles and windows ---------------------------------------------------------------------------

std::vector<_TILE_Stat_Elem> Measurement::filtered_sums(const Grid& grid, Point cells,
                                                        isp::Field<> selection) {
    // Each sum names its filter by number, so several sums may share one filter. The offset of
    // `selection` tells where the numbers for these tiles or this window are.
    std::vector<PixelFilter> filters;
    for (std::uint32_t sum = 0; sum < FE_NUM_PIXEL_FILTERS; ++sum)
        filters.emplace_back(settings_,
                             get(settings_, pixel_filter::selected(selection.offset, sum)));
    using Sums = std::array<std::array<double, 4>, FE_NUM_PIXEL_FILTERS>;
    // Red, green and blue for each sum, then the quads that passed. They stay fractional until the
    // end, because a cell can stand for a fraction of a quad.
    std::vector<Sums> sums(grid.size());
    scan_colours(grid, cells, [&](std::size_t block, Pixel raw, double quads) {
        const Colours colours = path_.colours(raw);
        for (std::size_t n = 0; n < filters.size(); ++n)
            if (const auto values = filters[n](colours)) {
                for (std::size_t i = 0; i < values->size(); ++i)
                    sums[block][n][i] += (*values)[i] * quads;
                sums[block][n][3] += quads;
            }
    });

    std::vector<_TILE_Stat_Elem> elements(grid.size());
    for (std::size_t block = 0; block < elements.size(); ++block)
        for (std::size_t n = 0; n < filters.size(); ++n) {
            _TILE_Stat_Elem& it = elements[block];
            const auto& [red, green, blue, quads] = sums[block][n];
            it.count[n] = rounded(quads);
            // Keeps the average right after the count is rounded. For 2.5 quads of red 100 the sum
            // is 250 and the count 3; the factor 1.2 makes the sum 300, and 300 / 3 is 100 again.
            // A count that rounds to 0 clears the sums as well.
            const double to_whole_quads = quads > 0 ? it.count[n] / quads : 0;
            it.red[n] = rounded(red * to_whole_quads);
            it.green[n] = rounded(green * to_whole_quads);
            it.blue[n] = rounded(blue * to_whole_quads);
        }
    return elements;
}

void Measurement::measure_tiles() {
    // Partial tiles at the right and bottom edges count too, unlike the blocks of thumbnails and
    // local histograms.
    const Grid grid =
        Grid::over(settings_.box(tiles::region),
                   {settings_.whole(tiles::interval.x), settings_.whole(tiles::interval.y)}, true);
    room(output::tiles, grid.size() * sizeof(_TILE_Stat_Elem));
    deliver(output::tiles, filtered_sums(grid, {3, 3}, tiles::filters), done::tiles);
}

/// The extension of a wide window stays 0: nothing reads it.
void Measurement::measure_windows() {
    for (std::uint32_t id = 0; id < FE_NUM_AWBAE_WINDOWS; ++id) {
        // A window that is off keeps its old result registers and gets no done bit.
        if (!get(settings_, window::on[id])) continue;
        // A single grid has exactly one block, which is why taking element 0 below is valid even
        // for an empty window.
        const Grid grid = Grid::single(settings_.box(window::region(id)));
        const _AEAWB_Stat_Elem element = {filtered_sums(grid, {24, 18}, window::filters[id])[0],
                                          {}};
        const auto words = std::bit_cast<std::array<std::uint32_t, sizeof(element) / 4>>(element);
        for (std::uint32_t word = 0; word < words.size(); ++word)
            settings_.write(window::result(id, word), words[word]);
        // The registers get the full element either way; only the packed copy is cut down to the
        // tile part for a window that isn't wide.
        pack(element, get(settings_, window::wide[id]) ? sizeof(element) : sizeof(_TILE_Stat_Elem));
        done_.windows |= done::window(id);
    }
}

// --- sums and histograms -------------------------------------------------------------------------

/// The unit is a placeholder. It shows the bands of another mains frequency, also where they hardly
/// move from frame to frame, but not what is left of them by an exposure that is some lines off:
/// there is no noise here to hide that.
void Measurement::measure_luma_sums() {
    // One word covers four lines or four columns. Each strip is sampled at 8 cells along its
    // length and 1 across it.
    constexpr std::int32_t lines = 4, cells_of_a_line = 8;
    constexpr double unit = 16384;
    const Box region = settings_.box(luma_sums::region);
    const auto sum = [&](Point block, Point cells) {
        const Grid grid = Grid::over(region, block, false);
        std::vector<double> sums(grid.size());
        scan_colours(grid, cells, [&](std::size_t n, Pixel raw, double quads) {
            sums[n] += path_.camera_luma(raw) / unit * quads;
        });
        std::ranges::transform(sums, std::back_inserter(misc_), rounded);
    };
    // An empty region still has a word for each of its lines.
    if (get(settings_, luma_sums::rows)) {
        // Grid::over finds no blocks if the width is 0, as that is also the step. With a height of
        // 16, resize then adds four zeros, so whatever follows in misc_ keeps its place. For a
        // region with pixels it changes nothing.
        const std::size_t end = misc_.size() + region.height() / lines;
        sum({region.width(), lines}, {cells_of_a_line, 1});
        misc_.resize(end);
    }
    if (get(settings_, luma_sums::columns)) {
        const std::size_t end = misc_.size() + region.width() / lines;
        sum({lines, region.height()}, {1, cells_of_a_line});
        misc_.resize(end);
    }
}

void Measurement::measure_colour_histogram() {
    using namespace colour_histogram;
    if (!get(settings_, on)) return;
    constexpr std::int64_t side = FE_COLOR_HISTOGRAM_SIDE;
    std::int32_t thresholds[zones - 1], weights[zones];
    get_row(settings_, luma_threshold, thresholds, zones - 1);
    get_row(settings_, zone_weight, weights, zones);
    const auto space =
        get(settings_, of_camera_space) ? FESTATS_COLOR_camYC1C2 : FESTATS_COLOR_YC1C2;
    const std::int64_t offsets[] = {settings_.with_sign(offset_x), settings_.with_sign(offset_y)};
    const std::int64_t scales[] = {get(settings_, scale_x), get(settings_, scale_y)};

    const std::span bins = settings_.bank.table(settings_.table(colour_histogram_table));
    // The scan adds straight into the table, so counts of the previous frame must go first.
    std::ranges::fill(bins, 0);
    scan_colours(Grid::single(settings_.box(region)), cells_of_a_histogram,
                 [&](std::size_t, Pixel raw, double quads) {
                     // Luma and chroma count with 8 bits here.
                     const Pixel it = path_.colours(raw)[space];
                     // Offsets are in 8-bit steps, hence the 256. The shift drops 8 fraction bits
                     // of the colour and 16 of the scale: chroma 0x8000 with offset 0 and scale
                     // 16384 gives 32. Negative results round down, so they stay below 0 and are
                     // dropped instead of landing in bin 0.
                     const std::int64_t x = (it[1] + 256 * offsets[0]) * scales[0] >> 24,
                                        y = (it[2] + 256 * offsets[1]) * scales[1] >> 24;
                     // The zone is the number of thresholds that luma has reached, so a value
                     // equal to a threshold belongs to the zone above it. A weight of 2 counts
                     // each quad four times.
                     const auto zone = std::ranges::count_if(
                         thresholds, [&](std::int32_t at) { return it[0] >> 8 >= at; });
                     // A weight is a power of two. Above the last threshold colours have clipped.
                     if (x >= 0 && x < side && y >= 0 && y < side && zone + 1 < zones)
                         bins[y * side + x] += rounded(std::ldexp(quads, weights[zone]));
                 });
    misc_.insert(misc_.end(), bins.begin(), bins.end());
}

// Makes three histograms, one for each component of the chosen space, which lie one after another
// both in the table and in misc_.
void Measurement::measure_histogram(const Histogram& it, TableId table) {
    if (!get(settings_, it.on)) return;
    const auto space = std::min<std::uint32_t>(get(settings_, it.colour), FESTATS_COLOR_camYC1C2);
    std::int64_t offsets[3], scales[3];
    for (std::uint32_t i = 0; i < 3; ++i) {
        offsets[i] = settings_.with_sign(it.offset[i]);
        scales[i] = get(settings_, it.scale[i]);
    }
    // Fractions of quads add up here and are rounded once at the end, so many small cells don't
    // lose their share.
    std::vector<double> counts(3 * FE_HISTOGRAM_BINS);
    scan_colours(Grid::single(settings_.box(it.region)), cells_of_a_histogram,
                 [&](std::size_t, Pixel raw, double quads) {
                     // The scale has 16 fraction bits: 0x8000 with offset 0 and scale 256 gives
                     // bin 128. Values out of range go to the first or last bin, whereas the
                     // colour histogram drops them.
                     const Pixel values = path_.colours(raw)[space];
                     for (std::size_t i = 0; i < values.size(); ++i)
                         counts[i * FE_HISTOGRAM_BINS +
                                std::clamp<std::int64_t>((values[i] + offsets[i]) * scales[i] >> 16,
                                                         0, FE_HISTOGRAM_BINS - 1)] += quads;
                 });
    const std::span bins = settings_.bank.table(settings_.table(table)).first(counts.size());
    std::ranges::transform(counts, bins.begin(), rounded);
    misc_.insert(misc_.end(), bins.begin(), bins.end());
}

// --- for tone mapping and shading ----------------------------------------------------------------

/// A block's values of all enabled thumbnails lie side by side.
void Measurement::measure_thumbnails() {
    using namespace local;
    struct Plane {
        std::uint32_t input, mode;
    };
    std::vector<Plane> planes;
    for (std::uint32_t n = 0; n < MAX_THUMBNAIL_COUNT; ++n)
        if (get(settings_, thumbnail_on[n]))
            planes.push_back(
                {get(settings_, thumbnail_input[n]), get(settings_, thumbnail_mode[n])});
    const Grid grid =
        Grid::over(settings_.box(thumbnail_region),
                   {settings_.whole(thumbnail_step.x), settings_.whole(thumbnail_step.y)}, false);
    // With no thumbnail enabled there is nothing to deliver, and the done bit stays clear.
    if (planes.empty()) return;
    room(output::thumbnails, 2 * grid.size() * planes.size());

    struct Seen {
        double sum = 0, quads = 0;
        std::int32_t least = 0xFFFF, most = 0;
    };
    // Indexed by block * planes + n, the order in which the values are delivered, so no reordering
    // is needed later.
    std::vector<Seen> seen(grid.size() * planes.size());
    scan_colours(grid, {1, 1}, [&](std::size_t block, Pixel raw, double quads) {
        for (std::size_t n = 0; n < planes.size(); ++n) {
            const std::int32_t value = path_.local(raw, planes[n].input);
            Seen& it = seen[block * planes.size() + n];
            it = {it.sum + value * quads, it.quads + quads, std::min(it.least, value),
                  std::max(it.most, value)};
        }
    });
    std::vector<std::uint16_t> values(seen.size());
    for (std::size_t i = 0; i < values.size(); ++i) {
        const Seen& it = seen[i];
        const std::uint32_t mode = planes[i % planes.size()].mode;
        // A block without quads stays 0; otherwise a minimum would show its starting value 0xFFFF.
        // Modes other than minimum and maximum give the mean weighted by quads: 100 for 3 quads
        // and 200 for 1 give 125.
        if (it.quads > 0)
            values[i] = static_cast<std::uint16_t>(mode == FESTATS_THUMBNAIL_GEN_MINIMUM ? it.least
                                                   : mode == FESTATS_THUMBNAIL_GEN_MAXIMUM
                                                       ? it.most
                                                       : it.sum / it.quads);
    }
    deliver(output::thumbnails, values, done::thumbnails);
}

void Measurement::measure_local_histograms() {
    using namespace local;
    const Grid grid =
        Grid::over(settings_.box(histogram_region),
                   {settings_.whole(histogram_block.x), settings_.whole(histogram_block.y)}, false);
    room(output::local_histograms, 2 * grid.size() * FE_LOCAL_HISTOGRAM_BINS);
    const std::uint32_t input = get(settings_, histogram_input);
    std::vector<std::uint16_t> bins(grid.size() * FE_LOCAL_HISTOGRAM_BINS);
    // The bin is the value's share of the 16-bit range, so 0x8000 falls at the start of the upper
    // half. This needs local to answer within 0 to 0xFFFF.
    scan_colours(grid, {4, 4}, [&](std::size_t block, Pixel raw, double quads) {
        std::uint16_t& bin = bins[block * FE_LOCAL_HISTOGRAM_BINS +
                                  path_.local(raw, input) * FE_LOCAL_HISTOGRAM_BINS / 0x10000];
        // Counts have 16 bits and stop at 0xFFFF; without the limit a full bin would wrap to a
        // small number.
        bin = static_cast<std::uint16_t>(std::min(bin + rounded(quads), 0xFFFFu));
    });
    deliver(output::local_histograms, bins, done::local_histograms);
}

// --- the engine's own pixels ---------------------------------------------------------------------

/// The picture shows the whole frame, whatever its size.
void Measurement::write_pixels() {
    isp::PixelWriter writer(coprocessor_,
                            isp::plane_of(settings_.bank, settings_.output(output::pixels)));
    const isp::Plane& plane = writer.plane();
    const Box frame = path_.frame();
    // The subtraction is unsigned, so a format below the first one wraps to a huge number and is
    // refused by the same check as one above the last.
    const std::uint32_t kind = plane.format - DMA_PIXEL_FORMAT_STATS_RGB;
    const bool is_colour = kind <= FESTATS_COLOR_camYC1C2;
    const std::uint32_t samples = is_colour ? 4 : 1, width = plane.width / samples;
    if (kind > DMA_PIXEL_FORMAT_STATS_AF_CAM_YF1 - DMA_PIXEL_FORMAT_STATS_RGB)
        refuse("statistics DMA", plane.channel, "the engine has no pixels of this format");
    // Comes after the format check, so a wrong format is refused even when nothing is drawn. A
    // width of 0 would otherwise be a divisor below.
    if (detail_ == Detail::none || width == 0 || frame.quads() == 0) return;

    const std::uint32_t cells = detail_ == Detail::coarse ? 16
                                : detail_ == Detail::fine ? 64
                                                          : width;
    // Rounds up, so there are never more cells than asked for: 100 pixels in 16 cells give cells
    // of 7, the fifteenth being 2 wide. With one cell for each pixel it is 1. Cells have the same
    // size down as across.
    const std::uint32_t cell = (width + cells - 1) / cells;
    const float across = static_cast<float>(frame.right) / static_cast<float>(width),
                down = static_cast<float>(frame.bottom) / static_cast<float>(plane.height);
    // Colours are averaged over the width of a cell, but the focus filters need single pixels, as
    // FocusFilters::at demands.
    path_.set_footprint(is_colour ? across * static_cast<float>(cell) : 1);
    std::vector<std::uint16_t> row(plane.width);
    for (std::uint32_t top = 0; top < plane.height; top += cell) {
        const std::uint32_t bottom = std::min(top + cell, plane.height);
        for (std::uint32_t left = 0; left < width; left += cell) {
            const std::uint32_t right = std::min(left + cell, width);
            const float x = across * static_cast<float>(left + right) / 2,
                        y = down * static_cast<float>(top + bottom) / 2;
            // Colour formats follow the order of the colour spaces, so `kind` is the index. The
            // formats after them start at FocusSums::bayer, and their responses are limited to 16
            // bits.
            Pixel value = {};
            if (is_colour)
                value = path_.colours(ColourPath::rgb_of(path_.corrected(x, y)))[kind];
            else
                value[0] = static_cast<std::int32_t>(std::min<std::uint64_t>(
                    focus_.at(static_cast<std::int32_t>(x),
                              static_cast<std::int32_t>(
                                  y))[FocusSums::bayer + kind - FESTATS_COLOR_camYC1C2 - 1],
                    0xFFFF));
            // A colour pixel takes four samples, of which the fourth is 0; a focus pixel takes
            // one.
            for (std::uint32_t i = left * samples; i < right * samples; ++i)
                row[i] = static_cast<std::uint16_t>(i % samples < 3 ? value[i % samples] : 0);
        }
        // One row is made for each line of cells, and the lines below it in the cell repeat it.
        writer.put_row(top, row);
        for (std::uint32_t y = top + 1; y < bottom; ++y)
            writer.repeat_row(top, y);
    }
}

} // namespace chip::statistics
