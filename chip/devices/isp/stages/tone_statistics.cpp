/*
 * Evaluates the picture once at 72 by 54 points and derives four kinds of statistics from these
 * samples. `gather_tone_statistics` builds the lattice, which keeps for each point the values
 * before tone mapping and the pixel that `before_gamma` makes of them, and hands it to each writer
 * that is switched on. Thumbnails and local histograms go to their channels' buffers, global and
 * output histograms into tables of the register bank.
 */
#include "chip/devices/isp/stages/tone_statistics.h"

#include "camera/IspEngine/registers/blocks/colour.h"
#include "chip/devices/core/refuse.h"

#include <limits>
#include <utility>

namespace chip::isp {

namespace {

constexpr std::uint32_t thumbnail_channel = 139, local_histogram_channel = 140;

struct Rectangle {
    Point start, end;

    static Rectangle of(const Bank& bank, Region region) {
        return {get(bank, region.start), get(bank, region.end)};
    }
    std::int64_t pixels() const {
        return std::int64_t{std::max(end.x - start.x, 0)} * std::max(end.y - start.y, 0);
    }
};

/// The values that a thumbnail or a histogram can take as its input.
enum Input : std::uint32_t { average_luma, largest_colour, mixed_luma, red_input = 4, inputs = 7 };
// `before` is indexed by Input, so the initializer in Lattice has to keep the enum's order. Index
// 3 has no name there but can still be selected; it holds the luma, as index 2 does.
struct Sample {
    std::int32_t before[inputs];
    Pixel behind;
};

class Lattice {
  public:
    Lattice(const Job& job, const BackHalf& picture) : size_(get(job.bank, colour::source_size)) {
        Triple largest = {};
        get_row(job.bank, colour::tone::maximum_weights, largest.data(), 3);
        const std::uint32_t shift = get(job.bank, colour::tone::luma_shift);
        samples_.reserve(columns * rows);
        for (std::int32_t row = 0; row < rows; ++row)
            for (std::int32_t column = 0; column < columns; ++column) {
                // The centre of each cell: with a width of 720, the first columns are sampled at x
                // = 5 and 15.
                const Point at = {(2 * column + 1) * size_.x / (2 * columns),
                                  (2 * row + 1) * size_.y / (2 * rows)};
                const Pixel in = picture.before_tone_mapping(at);
                const std::int32_t luma = picture.tone_mapping().luma_of(in);
                // Starting from 0 means that negative components can't win.
                std::int32_t most = 0;
                for (std::size_t n = 0; n < in.size(); ++n)
                    most = std::max(most, std::int32_t(std::int64_t{in[n]} * largest[n] >> shift));
                samples_.push_back(
                    {{luma, most, luma, luma, in[0], in[1], in[2]}, picture.before_gamma(at, in)});
            }
    }

    /// The points inside, or the nearest if there is none. Answers how many.
    std::int64_t visit(Rectangle area, auto use) const {
        // Turns a pixel range into a range of points by rounding each end to the nearest boundary
        // between cells. With 72 points over 720 pixels, pixels 100 to 200 give points 10 to 19,
        // whose centres are 105 to 195.
        const auto range = [](std::int32_t from, std::int32_t to, std::int32_t points,
                              std::int32_t length) {
            const auto next = [&](std::int32_t pixel) {
                return (2 * pixel * points + length) / std::max(2 * length, 1);
            };
            // The range keeps at least one point, even for an area narrower than a cell, so
            // callers may divide by the count that `visit` answers. The limit of `points - 1` also
            // keeps the bounds of the clamp in order.
            const std::int32_t first = std::min(next(from), points - 1);
            return std::pair(first, std::clamp(next(to), first + 1, points));
        };
        const auto [left, right] = range(area.start.x, area.end.x, columns, size_.x);
        const auto [top, bottom] = range(area.start.y, area.end.y, rows, size_.y);
        for (std::int32_t row = top; row < bottom; ++row)
            for (std::int32_t column = left; column < right; ++column)
                use(samples_[row * columns + column]);
        return (right - left) * (bottom - top);
    }

    /// As if `pixels` had been counted. `level_of` gives 16 bits, or more for the last bin.
    template <typename Count>
    void histogram(Rectangle area, std::int64_t pixels, std::span<Count> bins,
                   auto level_of) const {
        // Earlier counts are dropped, not added to. The bins first count points, at most 3,888,
        // which 16 bits can hold.
        std::ranges::fill(bins, 0);
        const std::int64_t points = visit(area, [&](const Sample& it) {
            ++bins[std::clamp<std::int64_t>(level_of(it), 0, 0xFFFF) * bins.size() >> 16];
        });
        // What rounding takes from one bin goes to the next.
        std::int64_t seen = 0, counted = 0;
        // Scales running totals instead of single bins, so that the sum comes out at exactly
        // `pixels`. Three bins of one point each and 10 pixels give totals of 3, 6 and 10, hence
        // bins of 3, 3 and 4.
        for (Count& bin : bins) {
            seen += bin;
            const std::int64_t before = std::exchange(counted, seen * pixels / points);
            // Only the stored bin is capped; `counted` keeps the full total, so a full bin doesn't
            // push its excess into the next.
            bin =
                Count(std::min<std::int64_t>(counted - before, std::numeric_limits<Count>::max()));
        }
    }

  private:
    // Two points each way in every pixel of a thumbnail of 32 by 24.
    static constexpr std::int32_t columns = 72, rows = 54;

    Point size_;
    std::vector<Sample> samples_;
};

/// Visits the blocks that start `stride` apart in a region, row after row.
void for_each_block(Rectangle region, Point size, Point stride, auto use) {
    // A stride of zero would keep the loops from ending. Blocks that would reach over the region's
    // end are left out, not cut.
    if (std::min({size.x, size.y, stride.x, stride.y}) <= 0) return;
    for (std::int32_t y = region.start.y; y + size.y <= region.end.y; y += stride.y)
        for (std::int32_t x = region.start.x; x + size.x <= region.end.x; x += stride.x)
            use(Rectangle{{x, y}, {x + size.x, y + size.y}});
}

void write_out(const Job& job, std::uint32_t channel, const std::vector<std::uint16_t>& values) {
    const std::span<std::byte> buffer = job.buffer(channel);
    // Each value takes two bytes, and the copy below checks no bounds. Bytes of the buffer behind
    // the values stay as they are.
    if (2 * values.size() > buffer.size())
        refuse("ISP channel", channel, "the statistics don't fit its buffer");
    std::ranges::copy(std::as_bytes(std::span(values)), buffer.begin());
}

/// The enabled ones lie pixel by pixel.
void write_thumbnails(const Job& job, const Lattice& lattice) {
    namespace thumbnails = colour::thumbnails;
    const Bank& bank = job.bank;
    // The inputs of the enabled thumbnails, in order. Each block then yields one average per
    // entry, which interleaves the thumbnails. The remainder keeps a selector inside
    // `Sample::before`.
    std::vector<std::uint32_t> planes;
    for (std::uint32_t i = 0; i < thumbnails::count; ++i)
        if (get(bank, thumbnails::on[i]))
            planes.push_back(get(bank, thumbnails::input[i]) % inputs);
    std::vector<std::uint16_t> values;
    const Point cell = get(bank, thumbnails::cell_size);
    for_each_block(Rectangle::of(bank, thumbnails::region), cell, cell, [&](Rectangle area) {
        for (const std::uint32_t input : planes) {
            std::int64_t sum = 0;
            const std::int64_t points =
                lattice.visit(area, [&](const Sample& it) { sum += it.before[input]; });
            values.push_back(std::uint16_t(std::clamp<std::int64_t>(sum / points, 0, 0xFFFF)));
        }
    });
    write_out(job, thumbnail_channel, values);
}

// The local and the global histograms count every second pixel.
void write_local_histograms(const Job& job, const Lattice& lattice) {
    namespace local = colour::local_histograms;
    constexpr std::size_t bins = 64;
    const Bank& bank = job.bank;
    // The scale has 11 fraction bits, so 2048 keeps the level.
    const std::int64_t offset = get(bank, local::offset), scale = get(bank, local::scale);
    const std::uint32_t input = get(bank, local::input) % inputs,
                        shift = get(bank, local::count_shift);
    std::vector<std::uint16_t> values;
    for_each_block(Rectangle::of(bank, local::region), get(bank, local::block_size),
                   get(bank, local::block_stride), [&](Rectangle area) {
                       // Growing the vector can move its storage, so the span over the newest 64
                       // bins is taken afresh after each resize.
                       values.resize(values.size() + bins);
                       // The extra shift by one is the halving for every second pixel. A block of
                       // 64 by 32 pixels with a count shift of 2 is scaled to 2048 >> 3 = 256
                       // counts.
                       lattice.histogram(area, area.pixels() >> (shift + 1),
                                         std::span(values).last(bins), [&](const Sample& it) {
                                             return (it.before[input] + offset) * scale >> 11;
                                         });
                   });
    write_out(job, local_histogram_channel, values);
}

void write_global_histograms(const Job& job, const Lattice& lattice) {
    namespace global = colour::global_histogram;
    const Rectangle area = Rectangle::of(job.bank, global::region);
    for (std::uint32_t n = 0; n < 4; ++n) {
        // Histograms 0 to 2 take red, green and blue, and 3 the mixed luma. Here a scale of 256
        // keeps the level. Each fills its own 256 entries of the table.
        const std::int64_t offset = get(job.bank, global::offsets[n]),
                           scale = get(job.bank, global::scales[n]);
        lattice.histogram(
            area, area.pixels() / 2, job.bank.table(global::table).subspan(256 * n, 256),
            [&](const Sample& it) {
                return (it.before[n < 3 ? red_input + n : mixed_luma] + offset) * scale >> 8;
            });
    }
}

/// Red, green, blue and their luma.
void write_output_histograms(const Job& job, const Lattice& lattice) {
    const Rectangle area = Rectangle::of(job.bank, colour::histogram::region);
    for (std::uint32_t n = 0; n < 4; ++n)
        lattice.histogram(area, area.pixels(),
                          job.bank.table(colour::histogram::table).subspan(256 * n, 256),
                          [n](const Sample& it) {
                              // Green weighs twice as much as red or blue: 100, 200 and 100 give
                              // 600 / 4 = 150.
                              const auto [r, g, b] = it.behind;
                              return n < 3 ? it.behind[n] : (r + 2 * g + b) / 4;
                          });
}

} // namespace

// Tests the same four switches as `gather_tone_statistics`, so the two have to change together.
// The output histogram's switch is a bypass and counts the other way round.
bool gathers_tone_statistics(const Job& job) {
    return job.is_enabled(thumbnail_channel) || job.is_enabled(local_histogram_channel) ||
           get(job.bank, colour::global_histogram::on) || !get(job.bank, colour::histogram::bypass);
}

// The lattice is built before any switch is read, at the cost of evaluating all its points. Asking
// `gathers_tone_statistics` first saves that work when nothing is on.
void gather_tone_statistics(const Job& job, const BackHalf& picture) {
    const Lattice lattice(job, picture);
    if (job.is_enabled(thumbnail_channel)) write_thumbnails(job, lattice);
    if (job.is_enabled(local_histogram_channel)) write_local_histograms(job, lattice);
    if (get(job.bank, colour::global_histogram::on)) write_global_histograms(job, lattice);
    if (!get(job.bank, colour::histogram::bypass)) write_output_histograms(job, lattice);
}

} // namespace chip::isp
