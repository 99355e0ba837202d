/*
 * Hands out raw pixels with defective ones replaced by values made up from their neighbours.
 * Defects come from a list in memory and from a search for pixels that stand out from others of
 * their colour; both end up in one list sorted by place, which the reading methods look through
 * and report() writes back to registers and memory. Detection and replacement work on the unmended
 * picture, so the order in which defects are found doesn't change their values. An empty settings_
 * marks the stage as bypassed, and then nothing is searched.
 */
#include "chip/devices/isp/stages/defects.h"

#include "camera/IspEngine/registers/blocks/raw_scaler.h"

namespace chip::isp {

namespace {

constexpr std::uint32_t known_input = 29, found_output = 30, channels_a_unit = 8;
constexpr std::uint32_t next_rows = 0x00FFFFFF; ///< an entry that counts 2,048 rows
constexpr std::int32_t rows_of_a_part = 2048, column_bits = 13;

} // namespace

MendedReader::MendedReader(const Job& job, int unit, std::uint32_t channel,
                           std::uint32_t first_pixel, bool has_focus_pixels)
    : reader_(job.reader(channel)), unit_(unit), first_pixel_(first_pixel) {
    if (has_focus_pixels) focus_pixels_.emplace(job, unit);
    namespace stage = raw_scaler::defects;
    constexpr int texture_curve = 1, noise_curve = 2;
    const std::uint32_t base = raw_scaler::bases[unit];
    // Focus pixels are set up before this return, so they are corrected even when the defect stage
    // is bypassed.
    if (isp::get(job.bank, stage::bypass.in(base))) return;

    settings_.resize(4);
    for (std::uint32_t colour = 0; Settings & it : settings_) {
        for (auto& [which, curve] :
             {std::pair(texture_curve, &it.texture), {noise_curve, &it.noise}})
            std::ranges::transform(job.bank.table(stage::curve_table(unit, which), colour),
                                   curve->begin(),
                                   [](std::uint32_t point) { return point & 0xFFFF; });
        const Signed weights = {stage::values.offset, stage::values.shift, stage::values.width};
        get_row(job.bank, weights[it.weights.size() * colour].in(base), it.weights.data(),
                it.weights.size());
        // The later stages add their offsets, so black is the negated sum of those that are
        // switched on: offsets of -60 and -4 put it at 64.
        it.black = 0;
        if (!isp::get(job.bank, raw_scaler::linearisation::bypass.in(base)))
            it.black -=
                isp::get(job.bank, raw_scaler::linearisation::input_offset[colour].in(base));
        if (!isp::get(job.bank, raw_scaler::black_level.bypass.in(base)))
            it.black -= isp::get(job.bank, raw_scaler::black_level.first_offset[colour].in(base));
        ++colour;
    }
    // stands_out() rejects a pixel whose noise entry is 0, so with curves of nothing but zeros the
    // walk through the picture can be spared.
    finds_ = isp::get(job.bank, stage::correction_on.in(base)) &&
             std::ranges::any_of(settings_, [](const Settings& it) {
                 return std::ranges::any_of(it.noise, std::identity{});
             });
    if (isp::get(job.bank, stage::static_table_on.in(base)) == 3) {
        const auto table = job.buffer(known_input + channels_a_unit * unit);
        // The register's count is cut to what the buffer holds, so the copy can't read past its
        // end.
        known_.resize(std::min<std::size_t>(isp::get(job.bank, stage::static_table_words.in(base)),
                                            table.size() / sizeof(std::uint32_t)));
        std::memcpy(known_.data(), table.data(), known_.size() * sizeof(std::uint32_t));
    }
}

std::int32_t MendedReader::replaced(const Defects& all, std::int32_t value, std::int32_t x,
                                    std::int32_t y) {
    // A binary search, which relies on the order that search() leaves behind. It may stop at the
    // next defect after this place, so row and column are compared again.
    const auto it = std::ranges::lower_bound(all, Defect{y, x, 0});
    return it != all.end() && it->y == y && it->x == x ? it->value : value;
}

std::array<std::int32_t, 3> MendedReader::get_three(std::int32_t x, std::int32_t y) const {
    std::array<std::int32_t, 3> values = reader_.get_three(x, y);
    if (focus_pixels_)
        for (std::int32_t i = 0; std::int32_t & value : values)
            value = focus_pixels_->corrected(reader_, {x + i++, y}, value);
    if (!defects().empty())
        for (std::int32_t& value : values)
            value = replaced(defects_, value, x++, y);
    return values;
}

void MendedReader::search() const {
    // Set before the early return, so that a picture without a search counts as done too.
    searched_ = true;
    const std::int32_t width = plane().width, height = plane().height;
    // neighbour() folds places back by 4, which lands inside only if both sides have at least 4
    // pixels. The empty settings_ must be caught here because made_up() and stands_out() index
    // them.
    if (settings_.empty() || width < 4 || height < 4) return;

    std::int32_t first_row = 0;
    for (const std::uint32_t entry : known_) {
        const auto x = static_cast<std::int32_t>(entry & ((1u << column_bits) - 1));
        const std::int32_t y = first_row + static_cast<std::int32_t>(entry >> column_bits & 2047);
        // The marker has to be recognised before its fields are used, as it would also read as
        // column 8191, row 2047. An ordinary entry of 24,581 is row 3, column 5; after the marker
        // it means row 2051.
        if ((entry & next_rows) == next_rows)
            first_row = rows_of_a_part;
        else if (x < width && y < height)
            defects_.push_back({y, x, made_up(x, y)});
    }
    // A pixel that is like the next of its colour doesn't stand out. Most rows of a coarse picture
    // are like one of their neighbours.
    std::vector<bool> like_next(height);
    // Listed defects count even when finds_ is unset. The comparison of row y - 2 with this one
    // was made two turns earlier and is reused.
    for (std::int32_t y = 0; finds_ && y < height; ++y) {
        like_next[y] = y + 2 < height && reader_.rows_are_equal(y, y + 2);
        if (!like_next[y] && !(y >= 2 && like_next[y - 2])) search_row(y);
    }
    std::ranges::sort(defects_);
    // A pixel that was both listed and found has the same made-up value twice, so the two entries
    // are equal and, once sorted, adjacent.
    const auto again = std::ranges::unique(defects_);
    defects_.erase(again.begin(), again.end());
}

void MendedReader::search_row(std::int32_t y) const {
    const std::int32_t width = plane().width;
    // Pixels come in threes, and the last three can reach two places past the row's end.
    std::vector<std::int32_t> row(width + 2);
    for (std::int32_t x = 0; x < width; x += 3)
        std::ranges::copy(reader_.get_three(x, y), &row[x]);
    for (std::int32_t x = 0; x < width; ++x) {
        // A cheap test against two of the eight neighbours that stands_out() looks at: a value
        // between them can't be beyond all eight. At the edges both sides take the same pixel,
        // just as neighbour() would, so no defect is lost.
        const auto [least, most] =
            std::minmax(row[x < 2 ? x + 2 : x - 2], row[x + 2 < width ? x + 2 : x - 2]);
        if ((row[x] < least || row[x] > most) && !(focus_pixels_ && focus_pixels_->include(x, y)) &&
            stands_out(x, y, row[x]))
            defects_.push_back({y, x, made_up(x, y)});
    }
}

bool MendedReader::stands_out(std::int32_t x, std::int32_t y, std::int32_t value) const {
    constexpr std::int32_t texture_unit = 1024, level_shift = 11;
    std::int32_t least = INT32_MAX, most = 0, sum = 0;
    for (const std::int32_t dy : {-2, 0, 2})
        for (const std::int32_t dx : {-2, 0, 2}) {
            if (dx == 0 && dy == 0) continue;
            const std::int32_t near = neighbour(x + dx, y + dy);
            least = std::min(least, near);
            most = std::max(most, near);
            sum += near;
        }
    const Settings& it = settings_[colour_at(x, y)];
    // The mean above black picks one of 32 levels: a mean of 5000 with black at 904 leaves 4096,
    // which is level 2.
    const std::int32_t level = std::clamp(sum / 8 - it.black, 0, 0xFFFF) >> level_shift;
    // Lively surroundings allow more. With noise 100, texture 512 and neighbours from 1000 to
    // 1400, 300 is allowed, so only values above 1700 or below 700 stand out.
    const std::int32_t allowed =
        it.noise[level] +
        static_cast<std::int32_t>(std::int64_t{it.texture[level]} * (most - least) / texture_unit);
    return it.noise[level] != 0 && std::max(value - most, least - value) > allowed;
}

std::int32_t MendedReader::neighbour(std::int32_t x, std::int32_t y) const {
    const auto inside = [](std::int32_t place, std::int32_t size) {
        // Moving by 4 keeps odd places odd and even ones even, and with them the colour. In a row
        // of 10, place -1 becomes 3 and place 11 becomes 7.
        return place < 0 ? place + 4 : place >= size ? place - 4 : place;
    };
    return reader_.get(inside(x, plane().width), inside(y, plane().height));
}

std::int32_t MendedReader::made_up(std::int32_t x, std::int32_t y) const {
    constexpr std::int32_t weight_unit = 256;
    const std::uint32_t own = colour_at(x, y);
    std::int32_t least = INT32_MAX, most = 0;
    std::int64_t sum = 0;
    for (std::int32_t tap = 0; const std::int32_t weight : settings_[own].weights) {
        // The weights cover a 5 x 5 square without its centre, so taps from 12 on skip one place:
        // tap 12 is place 13, the pixel to the right.
        const std::int32_t place = tap + (tap >= 12), dx = place % 5 - 2, dy = place / 5 - 2;
        const std::uint32_t colour = colour_at(x + dx, y + dy);
        const std::int32_t value = neighbour(x + dx, y + dy);
        // Each colour has its own black, which is taken off before weighting; the pixel's own is
        // put back at the end.
        sum += std::int64_t{weight} * (value - settings_[colour].black);
        if (colour == own) {
            least = std::min(least, value);
            most = std::max(most, value);
        }
        ++tap;
    }
    // The limits come from neighbours of the same colour, so the weights of other colours can't
    // push the result beyond what those show.
    return static_cast<std::int32_t>(
        std::clamp<std::int64_t>(sum / weight_unit + settings_[own].black, least, most));
}

void MendedReader::report(const Job& job) const {
    namespace stage = raw_scaler::defects;
    const std::uint32_t base = raw_scaler::bases[unit_],
                        channel = found_output + channels_a_unit * unit_;
    std::array<std::uint32_t, 4> counts = {};
    std::vector<std::uint32_t> places;
    std::int32_t first_row = 0;
    for (const Defect& it : defects()) {
        ++counts[colour_at(it.x, it.y)];
        // Sorted rows mean the marker goes in ahead of the first defect of the second part. Row
        // 2050, column 7 is written as the marker and then 2 << 13 | 7 = 16,391, the format that
        // search() reads.
        if (it.y >= first_row + rows_of_a_part) {
            first_row = rows_of_a_part;
            places.push_back(next_rows);
        }
        places.push_back((it.y - first_row) << column_bits | it.x);
    }
    // The counts are written even when the list isn't put out, and they include defects that the
    // buffer has no room for.
    set_row(job.bank, stage::counts.in(base), counts.data(), counts.size());
    if (settings_.empty() || !isp::get(job.bank, stage::output_on.in(base)) ||
        !job.is_enabled(channel))
        return;
    const auto buffer = job.buffer(channel);
    const std::size_t room =
        std::min<std::size_t>(isp::get(job.bank, stage::output_bytes.in(base)), buffer.size()) /
        sizeof(std::uint32_t);
    places.resize(std::min(places.size(), room));
    std::ranges::copy(std::as_bytes(std::span(places)), buffer.begin());
}

} // namespace chip::isp
