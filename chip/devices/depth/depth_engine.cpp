/*
 * Runs passes of the depth engine as its registers ask for them. store() takes register writes,
 * start_when_complete() sets an alarm for the length of a pass, and ring() does the work when that
 * time is over, clears the start words and raises the interrupt. A pass refines two planes, writes
 * one picture as tiles, or matches two pictures and writes cells, points, maps and codes to the
 * channels that are on. The registers are read when the alarm rings, so they must still hold the
 * settings of the pass then.
 */
#include "chip/devices/depth/depth_engine.h"

#include "chip/devices/neural/half.h"

#include <algorithm>
#include <cmath>

namespace chip {

namespace {

using namespace depth;

// Integer division makes this 22, so 640 * 480 pixels take 13963 ticks, plus the one that
// start_when_complete() adds.
constexpr std::uint64_t pixels_a_tick = 533 / 24;

// What a cell without a match gets.
constexpr std::uint16_t no_dx = 0xFFFF, no_dy = 0x1000;

// Rounds to the nearest 32nd and wraps negative values to two's complement: -1.5 pixels are -48,
// stored as 0xFFD0. Callers mask the result where a field is narrower.
std::uint16_t in_32nds(double pixels) {
    return static_cast<std::uint16_t>(std::lround(32 * pixels));
}

} // namespace

/// What a write channel fills.
struct DepthEngine::Output {
    int width, height; ///< in units of two bytes
    std::size_t stride;
    std::span<std::byte> memory;

    // The stride counts bytes but x counts units of two, hence the doubling. Places must lie
    // within width and height, since the memory ends with the data of the last row.
    std::byte* at(int x, int y) const {
        return memory.data() + static_cast<std::size_t>(y) * stride + 2 * x;
    }
    void put(int x, int y, std::uint16_t value) const {
        std::memcpy(at(x, y), &value, sizeof(value));
    }
};

DepthEngine::DepthEngine(Coprocessor& coprocessor, IspPowerManager& power, Line& interrupt)
    : coprocessor_(coprocessor), power_manager_(power), interrupt_(interrupt), words_(size / 4),
      before_(*this, 0),
      behind_(*this, static_cast<std::uint32_t>(power_manager::depth_smmu + 4 - address)) {
    // The two windows leave out the four bytes at depth_smmu. words_ is indexed from the start of
    // the engine all the same, so a window adds its first offset to reach its registers.
    coprocessor.attach(address, power_manager::depth_smmu - address, before_);
    coprocessor.attach(address + behind_.first, size - behind_.first, behind_);
    power.connect(power_manager::depth, power_);
}

// --- registers ----------------------------------------------------------------------------------

void DepthEngine::Power::set(bool on) {
    // Turning off leaves the registers at zero, so turning on has nothing to do. The alarm has to
    // go as well, or a pass would finish without power.
    if (on) return;
    std::ranges::fill(engine.words_, 0);
    engine.is_running_ = false;
    engine.coprocessor_.set_alarm(engine, Clock::never);
    engine.interrupt_.set(false);
}

std::uint64_t DepthEngine::Window::read(std::uint64_t offset, unsigned bytes) {
    engine.power_manager_.require(power_manager::depth, name, first + offset);
    if (bytes != 4) refuse(name, first + offset, "its registers have 32 bits");
    return engine.words_[(first + offset) / 4];
}

void DepthEngine::Window::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    engine.power_manager_.require(power_manager::depth, name, first + offset);
    if (bytes != 4) refuse(name, first + offset, "its registers have 32 bits");
    engine.store(static_cast<std::uint32_t>(first + offset), static_cast<std::uint32_t>(value));
}

void DepthEngine::store(std::uint32_t offset, std::uint32_t value) {
    ++writes_;
    if (offset == write_status) {
        // Writing ones clears bits, and the interrupt stays up until the last is gone: with 0x5
        // set, writing 0x1 leaves 0x4 and the line raised.
        word(offset) &= ~value;
        return interrupt_.set(word(offset) != 0);
    }
    word(offset) = value;
    // For an offset below the group the unsigned subtraction wraps to a huge number, so one
    // comparison checks both ends.
    for (const StartGroup& group : {pictures, planes})
        if (offset - group.starts < 4 * group.count && (value & 1) != 0) start_when_complete(group);
}

/// A pass begins once all channels that it reads have been started.
void DepthEngine::start_when_complete(const StartGroup& group) {
    // Only channels whose own bit 0 is set are waited for. With two of them on, the first start
    // returns here and the second begins the pass.
    for (unsigned i = 0; i < group.count; ++i)
        if ((word(read_channel(group.channel + i)) & 1) != 0 &&
            (word(group.starts + 4 * i) & 1) == 0)
            return;
    if (is_running_) refuse(name, group.starts, "it is started while it runs");
    refines_ = group.channel == planes.channel;
    is_running_ = true;
    const std::uint32_t picture = word(read_sizes[reads_one() ? 1 : 0]);
    coprocessor_.set_alarm(*this, coprocessor_.now() + 1 +
                                      (picture & 0xFFFF) * (picture >> 16) / pixels_a_tick);
}

void DepthEngine::ring() {
    const HeldTime held(coprocessor_);
    run();
    // Cleared so that the next pass waits for fresh starts.
    for (const StartGroup& group : {pictures, planes})
        for (unsigned i = 0; i < group.count; ++i)
            word(group.starts + 4 * i) = 0;
    is_running_ = false;
    ++passes_;
    // Each enabled channel is reported as done, even one that wrote nothing. The status is
    // complete before the line is raised, so whoever answers the interrupt finds it there.
    word(write_status) = word(write_enables);
    interrupt_.set(word(write_status) != 0);
}

// --- a pass -------------------------------------------------------------------------------------

std::span<std::byte> DepthEngine::reach(std::uint32_t channel, std::uint32_t at,
                                        std::size_t bytes) const {
    const std::span<std::byte> memory = coprocessor_.memory(at, bytes);
    if (memory.empty()) refuse(name, channel, "the channel leaves the memory that was lent");
    return memory;
}

std::optional<DepthEngine::Output> DepthEngine::output(unsigned number) {
    const std::uint32_t channel = write_channel(number);
    // A channel needs its bit among the enables and its own bit 0. Without both, callers skip the
    // output.
    if ((word(write_enables) >> number & 1) == 0 || (word(channel) & 1) == 0) return std::nullopt;
    const RegisterWords registers(words_);
    Output it = {static_cast<int>(registers.bits(channel + write_size, 0, 14)),
                 static_cast<int>(registers.bits(channel + write_size, 16, 14)),
                 word(channel + write_stride) & stride_bits,
                 {}};
    if (it.width == 0 || it.height == 0) return std::nullopt;
    const std::size_t row = 2 * static_cast<std::size_t>(it.width);
    // A single row never uses the stride, so any value will do there.
    if (it.height > 1 && it.stride < row) refuse(name, channel, "a row is longer than the stride");
    // The last row needs only its data, not a whole stride: 100 units by 50 rows with a stride of
    // 256 reach 49 * 256 + 200 = 12744 bytes.
    it.memory = reach(channel, word(channel + write_address) & address_bits,
                      (it.height - 1) * it.stride + row);
    // Counts units of eight bytes: 50 rows of 200 bytes make 1250.
    word(data_counter(number)) = static_cast<std::uint32_t>(row * it.height / 8);
    return it;
}

void DepthEngine::run() {
    // Channels that this pass doesn't write are left with a count of zero.
    for (unsigned channel = 0; channel < 15; ++channel)
        word(data_counter(channel)) = 0;
    if (refines_) {
        refine(0, refined_dx, no_dx);
        return refine(1, refined_dy, no_dy);
    }
    // A told count takes the place of the search, and no channel is written.
    if (told_matches) {
        word(match_count) = told_matches();
        return;
    }
    if (reads_one()) return write_tiles(on_its_side());
    const RegisterWords registers(words_);
    const Codes first = picture(0), dots = picture(1);
    const bool swapped = registers.bits(second_is_primary, 20, 1) != 0;
    const Codes &primary = swapped ? dots : first, &secondary = swapped ? first : dots;

    // The register names the last cell; the result is the end after it. The window must fit in the
    // picture as well: with exactly window_size pixels there is 0 / cell_pitch + 1 = 1 cell.
    const auto last = [&](std::uint32_t range, int pixels) {
        return std::min(static_cast<int>(registers.bits(range, 16, 10)),
                        (pixels - window_size) / cell_pitch) +
               1;
    };
    const CellRange range = {static_cast<int>(registers.bits(cell_range_x, 0, 10)),
                             static_cast<int>(registers.bits(cell_range_y, 0, 10)),
                             last(cell_range_x, primary.width), last(cell_range_y, primary.height)};
    if (range.left >= range.right || range.top >= range.bottom)
        refuse(name, cell_range_x, "no cell is in its range");
    const Matches matches = find_matches(primary, secondary, Prediction(registers), range, step_);
    const auto found =
        std::ranges::count_if(matches.all, [](const Match& it) { return it.score != 0; });
    // A match stands for a square of step_ by step_ cells: 300 matches at a step of 2 count as
    // 1200.
    word(match_count) = static_cast<std::uint32_t>(found * step_ * step_);

    write_cells(matches, range);
    write_points(matches, range);
    write_maps(matches, range);
    write_codes(first);
}

void DepthEngine::write_cells(const Matches& matches, const CellRange& range) {
    const RegisterWords registers(words_);
    const Place first = first_match(registers);
    // Visits the whole map, not just the range, so that cells outside get an empty match and with
    // it the mark of a hole. Matches count from the corner of the range, hence the subtraction.
    const auto fill = [&](const Output& map, int columns, auto value) {
        for (int y = 0; y < map.height; ++y)
            for (int x = 0; x < columns; ++x) {
                const bool is_inside =
                    x >= range.left && x < range.right && y >= range.top && y < range.bottom;
                value(x, y, is_inside ? matches.at(x - range.left, y - range.top) : Match{});
            }
    };
    for (const unsigned channel : {cells_dx, refined_dx})
        if (const auto to = output(channel))
            fill(*to, to->width, [&](int x, int y, const Match& it) {
                to->put(x, y, it.score != 0 ? in_32nds(it.dx - first.x) : no_dx);
            });
    for (const unsigned channel : {cells_dy, refined_dy})
        if (const auto to = output(channel))
            fill(*to, to->width, [&](int x, int y, const Match& it) {
                // Kept to 13 bits in two's complement: -1.5 pixels become 0x1FD0.
                to->put(x, y, it.score != 0 ? in_32nds(it.dy - first.y) & 0x1FFF : no_dy);
            });
    // A score takes one byte, so a row holds twice as many cells as its width in units of two
    // bytes.
    for (const unsigned channel : {cells_score, refined_score})
        if (const auto to = output(channel))
            fill(*to, 2 * to->width,
                 [&](int x, int y, const Match& it) { *(to->at(0, y) + x) = std::byte{it.score}; });
}

/// Holes get what lies left of them.
void DepthEngine::refine(unsigned plane, unsigned output_channel, std::uint16_t hole) {
    const auto to = output(output_channel);
    if (!to) return;
    const std::uint32_t channel = read_channel(planes.channel + plane), size = word(plane_size);
    const std::size_t stride = word(channel + read_stride) & stride_bits;
    const int width = std::min(static_cast<int>(size & 0xFFFF), to->width),
              height = std::min(static_cast<int>(size >> 16), to->height);
    for (int y = 0; y < height; ++y) {
        const std::span<std::byte> row = reach(
            channel,
            static_cast<std::uint32_t>((word(channel + read_address) & address_bits) + y * stride),
            2 * static_cast<std::size_t>(width));
        // Starts anew in each row, so holes at the left edge stay holes: hole, 5, hole, 7 becomes
        // hole, 5, 5, 7.
        std::uint16_t last = hole;
        for (int x = 0; x < width; ++x) {
            std::uint16_t value;
            std::memcpy(&value, row.data() + 2 * x, sizeof(value));
            if (value != hole) last = value;
            to->put(x, y, last);
        }
    }
}

/// A list of matches from all over the picture.
void DepthEngine::write_points(const Matches& matches, const CellRange& range) {
    const RegisterWords registers(words_);
    // Eight bytes each, one row of them.
    const std::uint32_t channel = write_channel(points);
    // output() would reach for the full size and check a stride. This list is one row whose length
    // is known only at the end, so the channel is checked here and its memory reached for the
    // entries found.
    if ((word(write_enables) >> points & 1) == 0 || (word(channel) & 1) == 0) return;
    constexpr int pitch = 8;
    const std::size_t most = registers.bits(channel + write_size, 0, 14);
    const Place first = first_match(registers);
    std::vector<std::uint64_t> list;
    const auto edge = [&](std::uint32_t window, unsigned bit) {
        return static_cast<int>(registers.bits(window, bit, 16));
    };
    // The low half of a window register is the first cell, the high half the end, which is not
    // included. The grid of every eighth cell starts at the later of the two beginnings.
    for (int y = std::max(range.top, edge(point_window_y, 0));
         y < std::min(range.bottom, edge(point_window_y, 16)); y += pitch)
        for (int x = std::max(range.left, edge(point_window_x, 0));
             x < std::min(range.right, edge(point_window_x, 16)); x += pitch) {
            const Match& it = matches.at(x - range.left, y - range.top);
            if (it.score == 0 || list.size() == most) continue;
            // Where it was looked for: neighbours share one search.
            const Place middle = window_middle_of(range.left + (x - range.left) / step_ * step_,
                                                  range.top + (y - range.top) / step_ * step_);
            // Halved x starts at bit 0, halved y at bit 16, 14 bits of dx at bit 28 and 13 bits of
            // dy at bit 42. That leaves 12 bits for y, so its half must stay below 4096.
            list.push_back(static_cast<std::uint64_t>(middle.x / 2) |
                           static_cast<std::uint64_t>(middle.y / 2) << 16 |
                           std::uint64_t{in_32nds(it.dx - first.x) & 0x3FFFu} << 28 |
                           std::uint64_t{in_32nds(it.dy - first.y) & 0x1FFFu} << 42);
        }
    // An entry has eight bytes, so this is the same unit that output() counts in.
    word(data_counter(points)) = static_cast<std::uint32_t>(list.size());
    if (list.empty()) return;
    const auto memory =
        reach(channel, word(channel + write_address) & address_bits, list.size() * sizeof(list[0]));
    std::memcpy(memory.data(), list.data(), memory.size());
}

void DepthEngine::write_maps(const Matches& matches, const CellRange& range) {
    const auto disparities = output(disparity_map), distances = output(distance_map);
    if (!disparities && !distances) return;
    // Both maps are drawn from one picture, which takes the size of the distance map if that is
    // on. Each is later cut to the smaller of the two sizes.
    const Output& size = distances ? *distances : *disparities;
    const RegisterWords registers(words_);
    const Disparities disparity_of(registers);
    const Carrier carriers[] = {{registers, depth::carriers[0]}, {registers, depth::carriers[1]}};
    const auto carried = [&](Place at, double disparity) {
        for (const Carrier& carry : carriers)
            if (carry.is_on) at = carry(at, disparity);
        return at;
    };

    // The nearest surface covers the others.
    struct Point {
        float disparity = 0, nearness = 0;
    };
    Picture<Point> map{size.width, size.height};
    for (int row = 0; row < matches.rows; ++row)
        for (int column = 0; column < matches.columns; ++column) {
            const Match& it = matches.at(column * matches.step, row * matches.step);
            if (it.score == 0) continue;
            const int x = range.left + column * matches.step, y = range.top + row * matches.step;
            const Place middle = window_middle_of(x, y);
            const double disparity = disparity_of(middle, {middle.x + it.dx, middle.y + it.dy});
            const auto nearness = static_cast<float>(disparity_of.per_millimetre(disparity));
            // Put this way round, the test drops NaN along with zero and negative values. A
            // nearness of 0 marks an empty point, and the distance is later 1 / nearness.
            if (!(nearness > 0)) continue;
            // A little more than its squares, so that no seams stay open.
            constexpr double seam = 0.7;
            const double far = matches.step - 1 + seam;
            const Place start = carried({x - seam, y - seam}, disparity);
            const Place end = carried({x + far, y + far}, disparity);
            // Takes the pixels whose centres lie between the edges, in either order, as a carrier
            // may mirror them. With a step of 2 and x = 10, uncarried edges of 9.3 and 11.7 give 9
            // and 12, so pixels 9 to 11. Clamping keeps the loops inside the map.
            const auto pixels = [](double from, double to, int most) {
                const auto place = [&](double edge) {
                    return static_cast<int>(std::clamp(std::ceil(edge - 0.5), 0.0, 1.0 * most));
                };
                return std::array{place(std::min(from, to)), place(std::max(from, to))};
            };
            const auto [left, right] = pixels(start.x, end.x, map.width);
            const auto [top, bottom] = pixels(start.y, end.y, map.height);
            for (int v = top; v < bottom; ++v)
                for (int u = left; u < right; ++u)
                    if (Point& point = map.row(v)[u]; nearness > point.nearness)
                        point = {static_cast<float>(disparity), nearness};
        }

    // Half floats are written without the unit, and a hole is then 0 instead of the value in its
    // register.
    const bool is_half = registers.bits(disparity_format, 0, 2) == 3;
    const auto write = [&](const std::optional<Output>& to, std::uint32_t hole, auto value_of,
                           double unit) {
        if (!to) return;
        const auto none = static_cast<std::uint16_t>(word(hole));
        for (int y = 0; y < std::min(to->height, map.height); ++y)
            for (int x = 0; x < std::min(to->width, map.width); ++x) {
                const Point& point = map.row(y)[x];
                const bool is_there = point.nearness > 0;
                const float value = is_there ? value_of(point) : 0;
                if (is_half)
                    layer::write_half(to->at(x, y), value);
                else if (!is_there)
                    to->put(x, y, none);
                else
                    to->put(x, y,
                            static_cast<std::uint16_t>(
                                std::clamp(std::lround(unit * value), 0l, 65535l)));
            }
    };
    // In eighths of a millimetre: 1000 mm are stored as 8000, and anything beyond 8191.875 mm
    // stays at 65535.
    write(
        distances, distance_hole, [](const Point& it) { return 1 / it.nearness; }, 8);
    write(
        disparities, disparity_hole, [](const Point& it) { return it.disparity; }, 32);
}

void DepthEngine::write_codes(const Codes& codes) {
    const auto to = output(picture_codes);
    if (!to) return;
    // Two codes share a byte: 640 codes fill 320 bytes, or fewer if the channel is narrower.
    const auto bytes = static_cast<std::size_t>(std::min(2 * to->width, codes.width / 2));
    for (int y = 0; y < std::min(to->height, codes.height); ++y)
        pack(codes.row(y), std::span(to->at(0, y), bytes));
}

void DepthEngine::write_tiles(const Codes& codes) {
    const auto to = output(picture_tiles);
    if (!to) return;
    const std::vector<std::byte> tiles = tiled(codes);
    // Tiles follow one another without regard to the stride, and what goes beyond the channel's
    // memory is left out.
    std::copy_n(tiles.begin(), std::min(tiles.size(), to->memory.size()), to->memory.begin());
}

} // namespace chip
