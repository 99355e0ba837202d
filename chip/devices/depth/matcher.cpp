/*
 * Finds for cells of the primary picture the place in the secondary one whose 16 by 16 window
 * differs least. A first pass takes every eighth cell in both directions and tries the whole
 * predicted line; a second pass visits the wanted cells, starts from what the seeds and finished
 * neighbours found, and only walks downhill from there. One search object serves both passes and
 * holds the current window, so a cell has to be looked at before anything is compared or settled
 * for it.
 */
#include "chip/devices/depth/matcher.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace chip::depth {

namespace {

using Row [[gnu::vector_size(window_size)]] = std::uint8_t;
using Sums [[gnu::vector_size(window_size)]] = std::uint16_t;

Row row_at(const std::uint8_t* pixels) {
    Row row;
    std::memcpy(&row, pixels, sizeof(row));
    return row;
}

/// Adds neighbouring bytes up.
Sums pairs(Row row) {
    // Splitting each word into its two bytes gives 8 sums of 16 bits. With codes up to 15 a
    // squared pair is at most 450, so 16 rows reach 7200 and cannot overflow.
    Sums words;
    std::memcpy(&words, &row, sizeof(words));
    return (words & 0xFF) + (words >> 8);
}

std::uint32_t total(Sums sums) {
    std::uint32_t total = 0;
    for (unsigned i = 0; i < sizeof(sums) / sizeof(sums[0]); ++i)
        total += sums[i];
    return total;
}

struct Step {
    int x = 0, y = 0;
    bool operator==(const Step&) const = default;
};

class Search {
  public:
    Search(const Codes& primary, const Codes& secondary, const Prediction& prediction)
        : primary_(primary), secondary_(secondary), prediction_(prediction) {}

    /// False if the window shows too little to be found again.
    bool look_at(int cell_x, int cell_y) {
        // Sets the window that the other methods work on. There is no check of the edges here: the
        // cell must have its whole window in the primary picture.
        x_ = cell_pitch * cell_x;
        y_ = cell_pitch * cell_y;
        middle_ = window_middle_of(cell_x, cell_y);
        Sums sum = {}, squares = {};
        for (int row = 0; row < window_size; ++row) {
            const Row pixels = row_at(primary_.row(y_ + row) + x_);
            sum += pairs(pixels);
            squares += pairs(pixels * pixels);
        }
        // This is the sum of the codes, not yet divided. The contrast is the sum of squares less
        // sum² / 256, which is 0 for an even window.
        const std::uint32_t mean = total(sum);
        contrast_ = total(squares) - mean * mean / (window_size * window_size);
        return contrast_ >= least_contrast;
    }

    /// How unlike the window is the secondary picture's, so many pixels away: the sum of the
    /// squared differences.
    std::uint32_t cost(Step at, int every_row = 1) const {
        const int x = x_ + at.x, y = y_ + at.y;
        if (x < 0 || y < 0 || x > secondary_.width - window_size ||
            y > secondary_.height - window_size)
            return beyond;
        Sums sums = {};
        for (int row = 0; row < window_size; row += every_row) {
            // Negative differences wrap within the byte, but their squares still come out right
            // modulo 256.
            const Row difference =
                row_at(primary_.row(y_ + row) + x_) - row_at(secondary_.row(y + row) + x);
            sums += pairs(difference * difference); // 15 squared is less than a byte holds
        }
        return total(sums);
    }

    /// The best place of all where the match may lie.
    Step everywhere() const {
        constexpr int margin = 8, every_row = 2;
        auto [from, to] = prediction_(middle_);
        // The slope needs its ends in order of x. Ends less than a pixel apart are treated as one
        // pixel apart, which avoids a division by zero.
        if (from.x > to.x) std::swap(from, to);
        const double slope = (to.y - from.y) / std::max(to.x - from.x, 1.0);
        Step best;
        std::uint32_t least = beyond;
        const int first = round(from.x - middle_.x) - margin;
        const int last = round(to.x - middle_.x) + margin;
        for (int x = std::max(first, -x_); x <= std::min(last, secondary_.width - x_); ++x) {
            // Offsets count from the window's middle. For a line from (100, 50) to (140, 54) and a
            // middle of (108, 58), x runs from -16 to 40; at -16 the line is at 50 - 58 - 0.8,
            // rounded to -9. With 4 rows to each side, y is then -13, -11 and so on to -5. The
            // rows left out are reached by settling.
            const int line = round(from.y - middle_.y + (x + middle_.x - from.x) * slope);
            for (int y = line - prediction_.rows; y <= line + prediction_.rows; y += 2)
                if (const std::uint32_t it = cost({x, y}, every_row); it < least) {
                    least = it;
                    best = {x, y};
                }
        }
        return best;
    }

    /// Goes downhill from there.
    Match settle(Step at) const {
        constexpr int most_steps = 8;
        std::uint32_t least = cost(at);
        for (int i = 0; i < most_steps; ++i) {
            // All four neighbours are measured from the same place and the best one wins; a round
            // without gain ends the walk.
            const Step before = at;
            for (const Step by : {Step{-1, 0}, {1, 0}, {0, -1}, {0, 1}}) {
                const Step next = {before.x + by.x, before.y + by.y};
                if (const std::uint32_t it = cost(next); it < least) {
                    least = it;
                    at = next;
                }
            }
            if (at == before) break;
        }
        // The walk is free to leave the predicted line, so its end is checked here. A cost is
        // judged against the window's own contrast: at 60 percent of it the match is dropped.
        if (least >= contrast_ * most_unlike || !is_allowed(at)) return {};
        const float unlike = static_cast<float>(least) / (static_cast<float>(contrast_) + 1);
        return {static_cast<float>(at.x) + between(at, {1, 0}),
                static_cast<float>(at.y) + between(at, {0, 1}),
                static_cast<std::uint8_t>(255 - 254 * unlike / most_unlike)};
    }

  private:
    // More than any real cost, which is at most 256 * 225 = 57600, so a place off the picture
    // never beats one on it.
    static constexpr std::uint32_t beyond = ~0u >> 1;
    static constexpr std::uint32_t least_contrast = 600;
    static constexpr float most_unlike = 0.6f;

    static int round(double value) { return static_cast<int>(std::lround(value)); }

    bool is_allowed(Step at) const {
        const auto [from, to] = prediction_(middle_);
        const double x = middle_.x + at.x, width = to.x - from.x;
        // Beyond the line's ends the nearer end's height counts. The division also works when the
        // ends are in reverse order, as both signs turn.
        const double share = width != 0 ? std::clamp((x - from.x) / width, 0.0, 1.0) : 0;
        const double line = std::lerp(from.y, to.y, share) - middle_.y;
        return std::abs(at.y - line) <= prediction_.rows + 1;
    }

    /// Where between the pixels along `way` the least cost lies. Left and right of it the cost
    /// rises alike, so the difference of two neighbours goes through zero there.
    float between(Step at, Step way) const {
        const auto along = [&](int steps) {
            const std::uint32_t it = cost({at.x + steps * way.x, at.y + steps * way.y});
            return it == beyond ? -1.0f : static_cast<float>(it);
        };
        const float before = along(-1), here = along(0), after = along(1);
        if (before < 0 || after < 0) return 0;
        const int side = before >= after ? 1 : -1;
        const float second = along(2 * side);
        if (second < 0) return 0;
        // Costs of 500, 200 and 300 put the minimum to the right. If the next one there is 800,
        // the difference across a pixel goes from -200 to 600 and crosses zero at 200 / 800, so
        // 0.25 is added.
        const float slope = std::abs(before - after), next = second - here;
        return slope + next > 0 ? static_cast<float>(side) * slope / (slope + next) : 0;
    }

    const Codes &primary_, &secondary_;
    const Prediction& prediction_;
    int x_ = 0, y_ = 0; ///< of the window
    Place middle_;
    std::uint32_t contrast_ = 0;
};

} // namespace

Matches find_matches(const Codes& primary, const Codes& secondary, const Prediction& prediction,
                     const CellRange& range, int step) {
    constexpr int seed_pitch = 8;
    const int width = range.right - range.left, height = range.bottom - range.top;
    const auto count = [](int size, int pitch) { return (size + pitch - 1) / pitch; };
    Search search(primary, secondary, prediction);

    const int seed_columns = count(width, seed_pitch), seed_rows = count(height, seed_pitch);
    Matches seeds = {seed_pitch, seed_columns, seed_rows, {}};
    for (int row = 0; row < seed_rows; ++row)
        for (int column = 0; column < seed_columns; ++column)
            seeds.all.push_back(
                search.look_at(range.left + column * seed_pitch, range.top + row * seed_pitch)
                    ? search.settle(search.everywhere())
                    : Match{});

    Matches matches = {step, count(width, step), count(height, step), {}};
    for (int y = 0; y < height; y += step)
        for (int x = 0; x < width; x += step) {
            if (!search.look_at(range.left + x, range.top + y)) {
                matches.all.push_back({});
                continue;
            }
            // A `least` that is still ~0u means that no neighbour had a match. Even a guess off
            // the picture costs less than that.
            Step best;
            std::uint32_t least = ~0u;
            const auto guess = [&](const Match& neighbour) {
                if (neighbour.score == 0) return;
                const Step at = {static_cast<int>(std::lround(neighbour.dx)),
                                 static_cast<int>(std::lround(neighbour.dy))};
                if (least != ~0u && at == best) return;
                if (const std::uint32_t it = search.cost(at); it < least) {
                    least = it;
                    best = at;
                }
            };
            // Places are rounded down to their seed, so x = 12 uses the seeds at 8 and 16. At the
            // last column or row both choices fall on the same seed.
            const int right = std::min(x + seed_pitch, (seed_columns - 1) * seed_pitch);
            const int below = std::min(y + seed_pitch, (seed_rows - 1) * seed_pitch);
            for (const int seed_y : {y, below})
                for (const int seed_x : {x, right})
                    guess(seeds.at(seed_x, seed_y));
            // The left and the upper neighbour are already settled, because cells are appended row
            // by row; that order is also what `at` relies on.
            if (x > 0) guess(matches.all.back());
            if (y > 0) guess(matches.at(x, y - step));
            matches.all.push_back(least != ~0u ? search.settle(best) : Match{});
        }
    return matches;
}

} // namespace chip::depth
