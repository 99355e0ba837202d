/*
 * Finds focus pixels by the patterns in the registers, corrects them for the later stages and
 * writes what they measure through two channels. The constructor reads all settings; afterwards
 * nothing changes, so the other methods may be called in any order. Correcting tests 16 x 16 bit
 * masks first and searches the patterns only on a hit. Collecting takes each row's focus pixels
 * from visit_row(), measures them with read(), and writes either a record() or two plain values.
 * Both ways share evened_out(), whose result lacks the black level, and both take neighbours from
 * the uncorrected picture.
 */
#include "chip/devices/isp/stages/focus_pixels.h"

#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/IspEngine/registers/channel.h"
#include "chip/devices/core/refuse.h"

namespace chip::isp {

namespace {

/// The pairs down are compared across so many rows to either side, so their records come later.
constexpr std::int32_t rows_behind = 17;
/// For each exponent, by how much a record's slope is larger than half that of a pixel.
constexpr std::int32_t slope_units[] = {4, 4, 4, 8, 16, 32, 64, 64};
// A gain of 256 leaves a pixel as it is.
constexpr std::int32_t gain_points = 17, gain_unit = 256;

Point pair_of(std::uint32_t word) {
    constexpr Pair place = {0};
    return {static_cast<std::int32_t>(place.x.of(word)),
            static_cast<std::int32_t>(place.y.of(word))};
}

/// Every focus pixel has its place in the output, so a size that differs is a mistake.
std::span<std::byte> room_for(const Job& job, std::uint32_t channel, std::size_t bytes) {
    // The channel's size is rounded up to whole words of four bytes: a single record of 6 bytes
    // needs a room of 8.
    const std::span<std::byte> room = job.buffer(channel);
    if (room.size() != (bytes + 3) / 4 * 4)
        refuse("ISP DMA", map.channels[channel].offset,
               "its size isn't that of the focus pixels that it writes");
    return room;
}

template <typename Words>
void append(std::vector<std::uint16_t>& all, const Words& words) {
    all.insert(all.end(), words.begin(), words.end());
}

} // namespace

// Patterns and gains are read even if the defect stage is bypassed. Correction, thresholds and
// regions belong to that stage and then keep their zeros.
FocusPixelStage::FocusPixelStage(const Job& job, int unit)
    : records_channel_(31 + 8 * unit), values_channel_(32 + 8 * unit) {
    namespace stage = phase_pixels;
    namespace pairs = raw_scaler::focus_pixels;
    const Bank& bank = job.bank;
    const std::uint32_t base = raw_scaler::bases[unit],
                        gains = base + raw_scaler::phase_pixel_stage;
    constexpr Flag enable = {0, 0};
    constexpr Field<> kind = {0, 1, 2}, spacing_x = {0, 4, 12}, spacing_y = {0, 16, 13};
    constexpr Pair count = {0, 11};
    for (std::uint32_t i = 0; i < stage::pattern_count; ++i) {
        const std::uint32_t config = get(bank, stage::pattern_config[i].in(gains)),
                            size = get(bank, stage::pattern_size[i].in(gains));
        const Pattern it = {isp::get(bank, stage::pattern_start[i], gains),
                            {static_cast<std::int32_t>(spacing_x.of(config)),
                             static_cast<std::int32_t>(spacing_y.of(config))},
                            {static_cast<std::int32_t>(count.x.of(size)),
                             static_cast<std::int32_t>(count.y.of(size))},
                            kind.of(config)};
        // has_row() and pattern_at() divide by the spacing, so a pattern without one must not get
        // into the list.
        if (!enable.of(config) || it.spacing.x == 0 || it.spacing.y == 0) continue;
        patterns_.push_back(it);
        // The masks know places only modulo 16. Sixteen steps of any spacing come back to the same
        // remainder, so the first 16 rows and columns mark every place that a pattern can reach. A
        // start of 5 with a spacing of 8 marks columns 5 and 13, then 5 again.
        for (std::int32_t row = 0; row < std::min(it.count.y, period); ++row)
            for (std::int32_t column = 0; column < std::min(it.count.x, period); ++column) {
                const std::int32_t x = it.start.x + column * it.spacing.x,
                                   y = it.start.y + row * it.spacing.y;
                // Pairs across have their neighbours two columns away, pairs down two rows away.
                // Adding the period before subtracting keeps the remainder from becoming negative.
                const std::int32_t dx = it.is_vertical() ? 0 : 2, dy = 2 - dx;
                columns_[y % period] |= 1 << x % period;
                beside_[(y + dy) % period] |= 1 << (x + dx) % period;
                beside_[(y + period - dy) % period] |= 1 << (x + period - dx) % period;
            }
    }

    has_gains_ = !get(bank, stage::bypass.in(gains));
    if (has_gains_) {
        // The register holds the level as an offset to add, hence the sign. While the gains are
        // bypassed black_ stays 0, so the methods that subtract it or add it back change nothing.
        black_ = -get(bank, stage::black_level_in.in(gains));
        const auto table = job.bank.table(raw_scaler::phase_pixel_table(unit));
        // One table holds the four kinds one after another, each with 17 x 17 = 289 gains in the
        // low ten bits.
        for (std::size_t slot = 0; slot < gains_.size(); ++slot)
            for (std::size_t point = 0; point < gain_points * gain_points; ++point)
                gains_[slot].push_back(table[gain_points * gain_points * slot + point] & 0x3FF);
        step_x_ = get(bank, stage::grid_step_x.in(gains)) & 0x3FFFFFF;
        step_y_ = get(bank, stage::grid_step_y.in(gains)) & 0x3FFFFFF;
        const std::uint32_t start = get(bank, stage::grid_start.in(gains));
        // Brings the start to the 27 fractional bits of the steps: 2048 << 16 is 1 << 27, one
        // whole cell of the grid.
        start_x_ = std::int64_t{start & 0xFFFF} << 16;
        start_y_ = std::int64_t{start >> 16} << 16;
    }

    // Everything below keeps its initial value, so corrects_ and collects_ stay false.
    if (get(bank, raw_scaler::defects::bypass.in(base))) return;
    corrects_ = get(bank, pairs::correction_on.in(base));
    std::ranges::transform(job.bank.table(pairs::threshold_table(unit)), thresholds_.begin(),
                           [](std::uint32_t point) { return point & 0xFFFF; });
    const std::uint32_t collected = get(bank, pairs::collection.in(base));
    collects_[0] = collected & 1;
    collects_[1] = collected >> 1 & 1;
    std::uint32_t settings[7];
    get_row(bank, pairs::collection_settings.in(base), settings, std::size(settings));
    region_ = {pair_of(settings[0]), pair_of(settings[1])};
    vertical_region_ = {pair_of(settings[2]), pair_of(settings[3])};
    // The comparison reaches 17 rows to either side, so the region for the pairs down loses that
    // many at its top and bottom.
    vertical_region_.start.y += rows_behind;
    vertical_region_.end.y -= rows_behind;
    // From 12 bits to the 16 of the pixels that record() compares with it.
    saturated_ = static_cast<std::int32_t>(settings[5] >> 16 & 0xFFF) << 4;
}

// The first pattern that holds the place wins, in the order of the registers. Null means that the
// masks matched only modulo 16, or that the place lies outside the pattern's count.
const FocusPixelStage::Pattern* FocusPixelStage::pattern_at(Point at) const {
    const auto it = std::ranges::find_if(patterns_, [&](const Pattern& pattern) {
        return pattern.has_row(at.y) && at.x >= pattern.start.x && at.x < pattern.end() &&
               (at.x - pattern.start.x) % pattern.spacing.x == 0;
    });
    return it != patterns_.end() ? &*it : nullptr;
}

// --- correcting ---------------------------------------------------------------------------------

/// Without the black level.
std::int32_t FocusPixelStage::evened_out(std::int32_t value, Point at, std::uint32_t kind) const {
    if (!has_gains_) return value;
    constexpr int fraction = 27, used = 16;
    // Places in the grid, with 27 fractional bits. The sum is made in 64 bits, since a step alone
    // may take 26.
    const std::int64_t x = start_x_ + at.x * step_x_, y = start_y_ + at.y * step_y_;
    // 17 points enclose 16 cells, so cell 15 is the last that has a point to its right and below.
    // Beyond the grid part() stops at 1 << 16, which holds the gain of the last point.
    const auto column = static_cast<std::int32_t>(std::min<std::int64_t>(x >> fraction, 15));
    const auto row = static_cast<std::int32_t>(std::min<std::int64_t>(y >> fraction, 15));
    // The share of the way through a cell, in 1/65536. A place of 1.5 cells lies in cell 1 and
    // gives 98304 - 65536 = 32768, one half.
    const auto part = [](std::int64_t place, std::int32_t cell) {
        return static_cast<std::int32_t>(
            std::min<std::int64_t>((place >> (fraction - used)) - (cell << used), 1 << used));
    };
    const std::uint16_t* const above = &gains_[kind][row * gain_points + column];
    const std::uint16_t* const below = above + gain_points;
    const std::int32_t across = part(x, column);
    const std::int32_t gain = blend(blend(above[0] << 6, above[1] << 6, across),
                                    blend(below[0] << 6, below[1] << 6, across), part(y, row));
    // The gain still carries the six extra bits of the blending, so the divisor does too: a gain
    // of 512 turns 900 above black into 900 * 32768 / 16384 = 1800. The limit leaves room for
    // adding the black level again within 16 bits.
    return std::min(
        static_cast<std::int32_t>(std::int64_t{value - black_} * gain / (gain_unit << 6)),
        0xFFFF - black_);
}

// Gives a focus pixel its gain and, if correction is on, swaps it for the mean of its two
// neighbours when it differs from that by more than the threshold. A pixel that only matched the
// masks comes back unchanged.
std::int32_t FocusPixelStage::replaced(const PixelReader& picture, Point at,
                                       std::int32_t value) const {
    const Pattern* const pattern = pattern_at(at);
    if (pattern == nullptr) return value;
    value = std::max(evened_out(value, at, pattern->kind) + black_, 0);
    if (!corrects_) return value;
    const std::int32_t dx = pattern->is_vertical() ? 0 : 2, dy = 2 - dx;
    const std::int32_t around =
        (picture.get(at.x - dx, at.y - dy) + picture.get(at.x + dx, at.y + dy)) / 2;
    // The threshold depends on the brightness around: a mean of 20000 takes entry 9, and a 16-bit
    // mean reaches at most entry 31.
    return std::abs(value - around) > thresholds_[around >> 11] ? around : value;
}

/// The front end gives the neighbours of a focus pixel the slope that the records need, see its
/// write_focus_pixels(). A picture goes on there as it does on both sides of that line.
std::int32_t FocusPixelStage::levelled(const PixelReader& picture, Point at,
                                       std::int32_t value) const {
    const std::int32_t width = picture.plane().width, height = picture.plane().height;
    // The means below reach two pixels out, so a border of that width is left alone.
    if (at.x < 2 || at.y < 2 || at.x + 2 >= width || at.y + 2 >= height) return value;
    const auto is_beside = [&](std::int32_t dx, std::int32_t dy) {
        const Pattern* const pattern = pattern_at({at.x + dx, at.y + dy});
        return pattern != nullptr && pattern->is_vertical() == (dx == 0);
    };
    // Beside a pair across the slope runs along the row, so the mean is taken down the column; for
    // a pair down it is the other way round.
    if (is_beside(-2, 0) || is_beside(2, 0))
        return (picture.get(at.x, at.y - 2) + picture.get(at.x, at.y + 2)) / 2;
    if (is_beside(0, -2) || is_beside(0, 2))
        return (picture.get(at.x - 2, at.y) + picture.get(at.x + 2, at.y)) / 2;
    return value;
}

// --- collecting ---------------------------------------------------------------------------------

/// The second of two that lie side by side is compared with the first one's neighbours, since its
/// own are of another colour.
FocusPixelStage::Reading FocusPixelStage::read(const PixelReader& picture, Point at,
                                               const Pattern& pattern, bool is_second) const {
    // Only the place of the neighbours moves back by one for a second pixel; the pixel itself is
    // read at its own place. The neighbours lose the black level but get no gain.
    const std::int32_t dx = pattern.is_vertical() ? 0 : 2, dy = 2 - dx, x = at.x - is_second;
    const std::int32_t before = picture.get(x - dx, at.y - dy) - black_,
                       behind = picture.get(x + dx, at.y + dy) - black_;
    return {.pixel = evened_out(picture.get(at.x, at.y), at, pattern.kind),
            .around = (before + behind) / 2,
            .slope = behind - before};
}

// Packs a reading into three words. The sign of the difference turns with the lowest bit of the
// kind, so the two kinds of a direction count in opposite senses.
std::array<std::uint16_t, 3> FocusPixelStage::record(const Reading& it, std::uint32_t kind) const {
    constexpr std::int32_t most = 4095, units = 16; // of 12 bits
    constexpr std::uint16_t skipped = 4, weight = 255, pixels = 16;
    const std::int32_t difference = kind % 2 != 0 ? it.pixel - it.around : it.around - it.pixel;
    std::int32_t exponent = 0;
    // Finds the power of two by which the slope must grow to exceed 16 times the difference. A
    // difference of 100 and a slope of 400 stop at 3, as 1600 < 3200; the words then hold 100 / 16
    // = 6 and 400 * 8 / 128 = 25. A slope of 0 runs to the end, and 6 is written as 7.
    while (exponent < 6 && 16 * std::abs(difference) >= std::abs(it.slope) << exponent)
        ++exponent;
    if (exponent == 6) exponent = 7;
    // A signed value of 13 bits above three low bits, which hold the flag or the exponent. The
    // cast to 16 bits cuts off the rest of a negative number's sign.
    const auto mantissa = [&](std::int32_t value, std::int32_t divisor) {
        return static_cast<std::uint32_t>(std::clamp(value / divisor, -most, most)) << 3;
    };
    const bool is_saturated = it.pixel >= saturated_ || it.around >= saturated_;
    return {static_cast<std::uint16_t>(mantissa(difference, units) | (is_saturated ? skipped : 0)),
            static_cast<std::uint16_t>(mantissa(it.slope * slope_units[exponent], 8 * units) |
                                       exponent),
            weight << 4 | (pixels - 1)};
}

/// From the left to the right, whatever their patterns.
template <typename Take>
void FocusPixelStage::visit_row(std::int32_t y, std::int32_t left, std::int32_t right,
                                bool vertical, const Take& take) const {
    struct Next {
        const Pattern* pattern;
        std::int32_t x;
    };
    // One entry for each pattern that has this row, so there must not be more than 16 of them.
    std::array<Next, 16> row;
    std::size_t count = 0;
    for (const Pattern& it : patterns_)
        if (it.is_vertical() == vertical && it.has_row(y)) {
            // Rounds up to the first column not left of `left`: with a start of 4, a spacing of 8
            // and a left of 21, 24 / 8 = 3 steps lead to 28.
            const std::int32_t skipped =
                std::max(left - it.start.x + it.spacing.x - 1, 0) / it.spacing.x;
            row[count++] = {&it, it.start.x + skipped * it.spacing.x};
        }
    // Starting at -2 keeps a pixel in column 0 from passing as the second of a pair.
    for (std::int32_t last = -2;;) {
        Next* first = nullptr;
        // Merges the patterns by always taking the leftmost column that remains. If two share a
        // column, both are visited, the earlier pattern first.
        for (Next& it : std::span(row).first(count))
            if (it.x < std::min(right, it.pattern->end()) && (first == nullptr || it.x < first->x))
                first = &it;
        if (first == nullptr) return;
        take(Point{first->x, y}, *first->pattern, first->x == last + 1);
        last = first->x;
        first->x += first->pattern->spacing.x;
    }
}

void FocusPixelStage::collect(const Job& job, const PixelReader& picture) const {
    std::vector<std::uint16_t> words;
    const auto write = [&](std::uint32_t channel) {
        const auto bytes = std::as_bytes(std::span(words));
        std::ranges::copy(bytes, room_for(job, channel, bytes.size()).begin());
        words.clear();
    };
    // The order of the records is part of the format. Each turn writes row y of the pairs across,
    // then row y - 17 of the pairs down, so across row 40 comes just before down row 23. The loop
    // runs 17 rows longer to let the last of these out.
    if (job.is_enabled(records_channel_)) {
        const auto take = [&](Point at, const Pattern& pattern, bool is_second) {
            append(words, record(read(picture, at, pattern, is_second), pattern.kind));
        };
        const Region& down = vertical_region_;
        for (std::int32_t y = region_.start.y; y < region_.end.y + rows_behind; ++y) {
            if (collects_[0] && y < region_.end.y)
                visit_row(y, region_.start.x, region_.end.x, false, take);
            const std::int32_t earlier = y - rows_behind;
            // The end of this region is included, unlike that of region_.
            if (collects_[1] && earlier >= down.start.y && earlier <= down.end.y)
                visit_row(earlier, down.start.x, down.end.x + 1, true, take);
        }
        write(records_channel_);
    }
    // The plain values cover the whole picture, whatever the regions and collects_ say. In each
    // row the pairs across come before those down, and what falls below black is written as 0.
    if (job.is_enabled(values_channel_)) {
        const auto take = [&](Point at, const Pattern& pattern, bool is_second) {
            const Reading it = read(picture, at, pattern, is_second);
            append(words, std::array{static_cast<std::uint16_t>(std::max(it.pixel, 0)),
                                     static_cast<std::uint16_t>(std::max(it.around, 0))});
        };
        const std::int32_t width = picture.plane().width, height = picture.plane().height;
        for (std::int32_t y = 0; y < height; ++y)
            for (const bool vertical : {false, true})
                visit_row(y, 0, width, vertical, take);
        write(values_channel_);
    }
}

} // namespace chip::isp
