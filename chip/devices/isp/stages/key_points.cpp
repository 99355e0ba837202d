/*
 * Finds spots that are brighter or darker than their surroundings, as the strongest differences
 * between a narrow and a wide box blur among nine neighbours. The input is first read into a table
 * of sums, which the detector and the pictures of the blurs both draw on. The points go out in
 * reading order as packed words, limited by the memory's room and by registers, and their counts
 * go to registers.
 */
#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/IspEngine/registers/channel.h"
#include "chip/devices/core/refuse.h"
#include "chip/devices/isp/stages/interpolation.h"
#include "chip/devices/isp/stages/vision.h"

#include <cstring>

namespace chip::isp {

namespace {

namespace key = vision::key;

/// A point's word has 11 bits for each coordinate.
constexpr std::int32_t key_domain = 2048;
constexpr std::int32_t narrow_reach = 1, wide_reach = 3;

/// The subsampled input, as sums from its corner: any blur costs four of them.
class Blurs {
  public:
    // An extra row and column of zeros stand before the first pixels, so squares at the left and
    // top edges need no case of their own.
    Blurs(const Picture& picture, Point size)
        : size_(size), sums_(std::size_t(size.x + 1) * (size.y + 1)) {
        for (std::int32_t y = 0; y < size.y; ++y) {
            std::uint32_t row = 0;
            for (std::int32_t x = 0; x < size.x; ++x) {
                row += static_cast<std::uint32_t>(picture({x, y})[0]);
                sums_[place(x + 1, y + 1)] = sums_[place(x + 1, y)] + row;
            }
        }
    }

    /// The mean of a square, as far as it lies inside.
    std::int32_t operator()(Point at, std::int32_t reach) const {
        const std::int32_t left = std::max(at.x - reach, 0), top = std::max(at.y - reach, 0);
        const std::int32_t right = std::min(at.x + reach + 1, size_.x);
        const std::int32_t bottom = std::min(at.y + reach + 1, size_.y);
        // A square that misses the picture has no pixels to divide by. One that is cut at a corner
        // is divided by what is left: reach 1 at (0, 0) takes 4 pixels.
        if (left >= right || top >= bottom) return 0;
        // The sums may have wrapped; their difference hasn't.
        const std::uint32_t sum = sums_[place(right, bottom)] - sums_[place(left, bottom)] -
                                  sums_[place(right, top)] + sums_[place(left, top)];
        return static_cast<std::int32_t>(sum) / ((right - left) * (bottom - top));
    }
    std::int32_t response(Point at) const {
        return (*this)(at, narrow_reach) - (*this)(at, wide_reach);
    }

    /// Of equal neighbours the first in reading order wins.
    bool is_extreme(Point at) const {
        // Magnitudes are compared, so dark and bright spots compete. Number 4 is the point itself,
        // whose equal value must not rule it out.
        const std::int32_t own = std::abs(response(at));
        for (std::int32_t n = 0; n < 9; ++n) {
            const std::int32_t other = std::abs(response({at.x + n % 3 - 1, at.y + n / 3 - 1}));
            if (other > own || (other == own && n < 4)) return false;
        }
        return true;
    }

  private:
    std::size_t place(std::int32_t x, std::int32_t y) const {
        return std::size_t(y) * (size_.x + 1) + x;
    }
    Point size_;
    std::vector<std::uint32_t> sums_;
};

struct KeyPoints {
    std::vector<std::uint32_t> words;
    std::uint32_t clipped = 0;
    std::uint32_t tile_counts[key::tiles * key::tiles] = {};
};

KeyPoints detect(const Bank& bank, const Blurs& blurs, Point size, std::size_t room) {
    const auto field = [&](Field<> it) { return get(bank, it.in(key::stage)); };
    const Point start = get(bank, key::tiles_start.in(key::stage));
    const Point tile = get(bank, key::tile_size.in(key::stage));
    // A tile of size zero leaves nothing to scan, so the divisions by its size below aren't
    // reached. These bounds also keep the tile's index within the thresholds.
    const std::int32_t right = std::min<std::int32_t>(start.x + key::tiles * tile.x, size.x);
    const std::int32_t bottom = std::min<std::int32_t>(start.y + key::tiles * tile.y, size.y);
    const std::uint32_t mode = field(key::mode), shift = field(key::response_shift);
    const std::uint32_t most_in_row = field(key::most_in_row);
    std::uint32_t thresholds[key::tiles * key::tiles];
    get_row(bank, key::thresholds.in(key::stage), thresholds, std::size(thresholds));

    KeyPoints found;
    room = std::min<std::size_t>(room, field(key::most));
    for (std::int32_t y = start.y; y < bottom; ++y) {
        // With 10 points found, 4 allowed in a row and room for 12, the row ends after two more.
        // What lies further right is passed over, however strong.
        const std::size_t limit = std::min(room, found.words.size() + most_in_row);
        for (std::int32_t x = start.x; x < right && found.words.size() < limit; ++x) {
            const std::int32_t response = blurs.response({x, y});
            const bool dark = response < 0;
            // A shift of 9 leaves it in the units of a 16-bit sample.
            const std::uint32_t shifted = std::uint32_t(std::abs(response)) << 9 >> shift;
            const std::uint32_t strength = std::min(shifted, 0xFFFFu);
            const std::size_t index = (y - start.y) / tile.y * key::tiles + (x - start.x) / tile.x;
            // Mode 1 drops dark points, mode 2 bright ones. The comparison with the neighbours
            // comes last, since it costs up to ten more responses.
            if (strength <= thresholds[index] || mode == (dark ? 1 : 2) ||
                !blurs.is_extreme({x, y}))
                continue;
            found.clipped += shifted != strength;
            ++found.tile_counts[index];
            // From the low end: 11 bits of x, 11 of y, one for dark and nine of strength. A dark
            // point at (5, 3) with a strength of 2 after the shift is 0x01401805.
            found.words.push_back(x | y << 11 | dark << 22 |
                                  std::min(strength >> field(key::output_shift), 511u) << 23);
        }
    }
    return found;
}

} // namespace

void finish_key_points(const Job& job, Detail detail, const Picture& input) {
    const Bank& bank = job.bank;
    const Point shift = {static_cast<std::int32_t>(get(bank, key::subsample_x.in(key::stage))),
                         static_cast<std::int32_t>(get(bank, key::subsample_y.in(key::stage)))};
    Point size = get(bank, key::source_size.in(key::stage));
    if (job.input() == key::input) {
        const Plane plane = job.moves(key::input) ? plane_of(bank, key::input) : Plane{};
        size = {std::min<std::int32_t>(size.x, plane.width),
                std::min<std::int32_t>(size.y, plane.height)};
    }
    // An empty picture still goes through the steps below, so that the counts are set to zero.
    if (get(bank, key::bypass.in(key::stage))) size = {};
    // The cap keeps coordinates below 2048, or x would spill into y's bits in the word.
    size = {std::min(size.x >> shift.x, key_domain), std::min(size.y >> shift.y, key_domain)};
    const Blurs blurs([&](Point at) { return input({at.x << shift.x, at.y << shift.y}); }, size);

    const bool writes = job.is_enabled(key::points_output);
    const std::uint32_t channel = map.channels[key::points_output].offset;
    const std::size_t room = writes ? get(bank, dma::linear_size.in(channel)) : SIZE_MAX;
    const KeyPoints found = detect(bank, blurs, size, room);
    if (writes && room != 0) {
        // All of the room has to be lent, even if few points were found. The detector stopped at
        // that many words, so the copy fits.
        const std::span memory =
            job.coprocessor.memory(get(bank, dma::linear_address.in(channel)), 4 * room);
        if (memory.empty())
            refuse("ISP DMA", channel, "the channel leaves the memory that was lent");
        std::ranges::copy(std::as_bytes(std::span(found.words)), memory.begin());
    }
    set(job.bank, key::count.in(key::stage)(static_cast<std::uint32_t>(found.words.size())),
        key::clipped.in(key::stage)(found.clipped));
    set_row(job.bank, key::tile_counts.in(key::stage), found.tile_counts, key::tiles * key::tiles);

    const Picture pictures[] = {[&](Point at) { return Pixel{std::abs(blurs.response(at))}; },
                                [&](Point at) { return Pixel{blurs(at, narrow_reach)}; },
                                [&](Point at) { return Pixel{blurs(at, wide_reach)}; },
                                [&](Point at) { return Pixel{blurs(at, 0)}; }};
    // The pictures stand in the order of their channels, so the number also moves on past one that
    // isn't painted.
    for (std::uint32_t output = key::first_picture_output; const Picture& picture : pictures) {
        if (job.moves(output)) paint(job, detail, output, no_channel, picture);
        ++output;
    }
}

} // namespace chip::isp
