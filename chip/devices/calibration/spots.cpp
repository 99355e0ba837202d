// Which dots spell the projector's code words. A lit position's spots are dots of the emitter that
// shines; a dark one's are the other emitter's, where none of the first is near.

#include "camera/records/depth/spots.h"
#include "chip/devices/calibration/depth_module.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace chip::calibration {

namespace {

constexpr std::uint32_t expected[] = {spots::code_book[5], spots::code_book[22]};

// Appends the record's bytes as they lie in memory, padding included, so the argument's type
// settles how many bytes the file gets.
void put(std::vector<std::byte>& file, const auto& record) {
    const auto* const bytes = reinterpret_cast<const std::byte*>(&record);
    file.insert(file.end(), bytes, bytes + sizeof(record));
}

/// The dots at one temperature, as a reference shows them.
class Reference {
  public:
    struct Pixel {
        float x, y;
    };

    // Works on a copy of the scene's dots, with the turn cleared and the temperature held at
    // `celsius`. `aside_` is how far the camera sits from the dots' origin, as a tangent at the
    // wall's distance.
    Reference(const Scene& scene, const DepthModule& module, double celsius)
        : optics_(scene.optics[3]), module_(module), pattern_([&] {
              Dots dots = scene.dots;
              dots.turn = {};
              dots.celsius = [=] { return celsius; };
              return DotPattern(dots);
          }()),
          aside_{(optics_.place.x - scene.dots.place.x) / static_cast<float>(module.wall_metres),
                 (optics_.place.y - scene.dots.place.y) / static_cast<float>(module.wall_metres)} {}

    // Groups follow row by row and each adds the same number of spots, so a spot's index alone
    // tells its group and position.
    std::vector<spots::Spot> spots() const {
        std::vector<spots::Spot> all;
        for (int row = 0; row < rows; ++row)
            for (int column = 0; column < columns; ++column)
                add_group(all, column, row);
        return all;
    }

  private:
    static constexpr int columns = 9, rows = 12;
    static_assert(columns * rows == spots::groups);

    /// One spot for each position, from this part of the picture.
    void add_group(std::vector<spots::Spot>& all, int column, int row) const {
        const float width = static_cast<float>(module_.width) / columns,
                    height = static_cast<float>(module_.height) / rows;
        // Counted from the middle of the picture, so the left and upper groups have negative
        // corners. That is why `square` takes the floor: a plain cast would put both -0.5 and 0.5
        // into square 0.
        const Pixel corner = {static_cast<float>(column) * width - module_.width / 2.0f,
                              static_cast<float>(row) * height - module_.height / 2.0f};
        const float pixels_a_square = DotPattern::pitch * pixels_a_tangent();
        const auto square = [&](float pixel, float aside) {
            return static_cast<int>(
                std::floor((pixel / pixels_a_tangent() + aside) / DotPattern::pitch));
        };
        const int across = static_cast<int>(width / pixels_a_square),
                  down = static_cast<int>(height / pixels_a_square);
        const int left = square(corner.x, aside_.x), top = square(corner.y, aside_.y);
        // Each pair of emitter and group keeps its own place in the search, which goes through the
        // squares row by row. The loop's last increment steps past the dot just taken, so no later
        // position of the same pair gets it again.
        int next[2][2] = {}; // square, by emitter and group
        for (unsigned position = 0; position < spots::group_size_least; ++position) {
            // The first `positions` places belong to emitter 1, those behind them to emitter 0.
            const std::size_t emitter = position < spots::positions ? 1 : 0;
            const bool lit = spots::is_lit(expected[emitter], position % spots::positions);
            const std::size_t group = lit ? emitter : 1 - emitter;
            spots::Spot spot;
            // When the squares run out, the spot stays absent but is still added, as the positions
            // after it would otherwise move up by one.
            for (int& i = next[emitter][group]; i < across * down && spot.x == spot.absent; ++i) {
                const int x = left + i % across, y = top + i / across;
                if (stands_alone(emitter, group, x, y)) spot = spot_at(pattern_.dot(group, x, y));
            }
            all.push_back(spot);
        }
    }

    /// Whether none of the emitter's other dots is near.
    bool stands_alone(std::size_t emitter, std::size_t group, int column, int row) const {
        // The limit is 6.5 pixels, turned into a tangent because the dots' directions are
        // tangents.
        const float least = 6.5f / pixels_a_tangent();
        const DotPattern::Direction here = pattern_.dot(group, column, row);
        for (int y = row - 1; y <= row + 1; ++y)
            for (int x = column - 1; x <= column + 1; ++x) {
                // Skips only the dot under test. For a dark position `group` is the other emitter,
                // so the shining emitter's dot in this same square counts as well.
                if (group == emitter && x == column && y == row) continue;
                const DotPattern::Direction it = pattern_.dot(emitter, x, y);
                if (std::hypot(it.x - here.x, it.y - here.y) < least) return false;
            }
        return true;
    }

    // Goes the way of `square` backwards, from tangent to pixel, and then applies the lens's
    // distortion. `share` depends on the squared distance from the middle, where 1 is the
    // picture's corner.
    spots::Spot spot_at(DotPattern::Direction dot) const {
        const float x = (dot.x - aside_.x) * pixels_a_tangent(),
                    y = (dot.y - aside_.y) * pixels_a_tangent();
        const float corner = std::hypot(module_.width, module_.height) / 2.0f;
        const float share = optics_.distorted((x * x + y * y) / (corner * corner));
        const auto place = [](float pixel) {
            // Places count in 1/32 pixel, with pixel centres at whole numbers: the middle of a
            // picture 100 wide, without padding, is 49.5 and is stored as 1584. The clamp keeps a
            // place outside the picture within sixteen bits and below 0xFFFF.
            return static_cast<std::uint16_t>(std::clamp(std::lround(32 * pixel), 0l, 0xFFFEl));
        };
        return {place(x * share + static_cast<float>(module_.pad_left) +
                      static_cast<float>(module_.width) / 2 - 0.5f),
                place(y * share + static_cast<float>(module_.height) / 2 - 0.5f)};
    }

    float pixels_a_tangent() const {
        // Half the width spans `field`. The height uses the same factor, so pixels are taken as
        // square.
        return static_cast<float>(module_.width) / (2 * optics_.field);
    }

    const Optics& optics_;
    const DepthModule& module_;
    const DotPattern pattern_;
    const Pixel aside_; ///< as tangents
};

} // namespace

std::vector<std::byte> spot_database(const Scene& scene, std::span<const double> celsius,
                                     const DepthModule& module) {
    // The search runs once for each temperature, and its result is repeated behind every pattern's
    // head. A list is a two-byte count and then the spots, in the order of `celsius`.
    std::vector<std::byte> lists;
    for (const double it : celsius) {
        const std::vector<spots::Spot> all = Reference(scene, module, it).spots();
        put(lists, static_cast<std::uint16_t>(all.size()));
        for (const spots::Spot& spot : all)
            put(lists, spot);
    }
    // All patterns have their dots at the same places.
    std::vector<std::byte> file;
    // Emitter 0's code word takes the low `positions` bits and emitter 1's the bits above, whereas
    // each group lists emitter 1's spots first.
    put(file, spots::SpotFile{.expected = expected[0] | expected[1] << spots::positions,
                              .patterns = spots::patterns_most});
    for (std::uint32_t pattern = 0; pattern < spots::patterns_most; ++pattern) {
        put(file, spots::PatternHead{pattern, static_cast<std::uint8_t>(celsius.size())});
        file.insert(file.end(), lists.begin(), lists.end());
    }
    return file;
}

} // namespace chip::calibration
