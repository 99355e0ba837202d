#include "camera/test/worlds/Panorama.h"

#include <cmath>
#include <numeric>

namespace camera::test::panorama {

namespace {

/// From 0 to 1, as a picture's luma has it. The scene's view has these units.
double brightness(double x, double y) {
    return 0.5 + 0.12 * (std::sin(41 * x + 9 * y) + std::sin(37 * y - 8 * x)) +
           0.1 * (std::sin(13 * x + 2 * y) + std::sin(11 * y - 3 * x + 1));
}

/// A place in a picture: from -1 to 1 both ways.
struct Place {
    double right, down;
};
/// At some places, with a mean of 0 and a spread of 1: exposure doesn't matter.
using Levels = std::vector<double>;

double product(const Levels& a, const Levels& b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

Levels normalised(Levels levels) {
    const auto count = static_cast<double>(levels.size());
    const double mean = std::reduce(levels.begin(), levels.end()) / count;
    for (double& it : levels)
        it -= mean;
    const double spread = std::sqrt(product(levels, levels) / count);
    for (double& it : levels)
        it /= std::max(spread, 1e-9);
    return levels;
}

Levels difference(const Levels& a, Levels b, double share = 1) {
    for (std::size_t i = 0; i < a.size(); ++i)
        b[i] = share * (a[i] - b[i]);
    return b;
}

Levels levels_of(const View& view, const std::vector<Place>& places) {
    using chip::x_axis, chip::y_axis, chip::z_axis;
    Levels levels;
    for (const auto& [right, down] : places) {
        const chip::Vector3 ray =
            view.turn(y_axis * (-view.width * right) - x_axis * (view.height * down) - z_axis);
        levels.push_back(brightness(ray.y / ray.z, ray.x / ray.z));
    }
    return normalised(std::move(levels));
}

/// What is unknown of a view: its turn about three axes, and its size's logarithms.
constexpr std::size_t unknowns = 5;

View moved(const View& view, std::span<const double, unknowns> by) {
    using chip::Rotation;
    return {view.turn * Rotation::about(chip::x_axis, by[0]) *
                Rotation::about(chip::y_axis, by[1]) * Rotation::about(chip::z_axis, by[2]),
            view.width * std::exp(by[3]), view.height * std::exp(by[4])};
}

/// Takes from `whole` what the parts can explain, by least squares, and answers their shares.
std::vector<double> explain(Levels& whole, const std::vector<Levels>& parts) {
    const std::size_t count = parts.size();
    std::vector<Levels> rows(count, Levels(count + 1));
    for (std::size_t i = 0; i < count; ++i) {
        for (std::size_t j = 0; j < count; ++j)
            rows[i][j] = product(parts[i], parts[j]);
        rows[i][i] += 1e-6; // also without any contrast
        rows[i][count] = product(parts[i], whole);
    }
    for (std::size_t i = 0; i < count; ++i)
        for (std::size_t j = 0; j < count; ++j) {
            const double share = j == i ? 0 : rows[j][i] / rows[i][i];
            for (std::size_t k = i; k <= count; ++k)
                rows[j][k] -= share * rows[i][k];
        }
    std::vector<double> shares;
    for (std::size_t i = 0; i < count; ++i) {
        shares.push_back(rows[i][count] / rows[i][i]);
        for (std::size_t k = 0; k < whole.size(); ++k)
            whole[k] -= shares[i] * parts[i][k];
    }
    return shares;
}

View find_near(const Levels& seen, const std::vector<Place>& places, View view) {
    constexpr int rounds = 3;
    constexpr double little = 1e-4;
    for (int round = 0; round < rounds; ++round) {
        const Levels expected = levels_of(view, places);
        std::vector<Levels> parts;
        for (std::size_t i = 0; i < unknowns; ++i) {
            std::array<double, unknowns> by = {};
            by[i] = little;
            parts.push_back(difference(levels_of(moved(view, by), places), expected, 1 / little));
        }
        // Tone mapping bends the levels, and lifts whole parts of a picture.
        const auto add = [&](auto part) {
            Levels& it = parts.emplace_back();
            for (std::size_t i = 0; i < places.size(); ++i)
                it.push_back(part(expected[i], places[i]));
        };
        add([](double level, Place) { return level; });
        add([](double level, Place) { return level * level; });
        add([](double, Place at) { return at.right; });
        add([](double, Place at) { return at.down; });
        Levels missing = difference(seen, expected);
        const std::vector<double> shares = explain(missing, parts);
        view = moved(view, std::span(shares).first<unknowns>());
        view.difference =
            std::sqrt(product(missing, missing) / static_cast<double>(missing.size()));
    }
    return view;
}

} // namespace

chip::Surfaces surfaces() {
    constexpr std::uint32_t size = 1024;
    constexpr float edge = 4; // of what can be seen, in the view's units
    const auto place = [](std::uint32_t at) { return edge * (2 * (at + 0.5) / size - 1); };
    std::vector<std::byte> samples;
    for (std::uint32_t y = 0; y < size; ++y)
        for (std::uint32_t x = 0; x < size; ++x)
            samples.insert(samples.end(), 3,
                           static_cast<std::byte>(255 * brightness(place(x), place(y))));
    chip::Surfaces wall =
        chip::subjects::photograph(std::make_shared<const chip::Photograph>(size, size, samples),
                                   {-edge, -edge, edge, edge}, 3);
    // For the lens to find. In the few places that find() looks at, more of it would seem to move.
    wall[0].fine = 0.05f;
    return wall;
}

View find(const chip::PreviewStream::Picture& picture, std::span<const View> guesses) {
    const std::uint32_t cell = picture.width / cells;
    std::vector<Place> places;
    Levels seen;
    for (std::uint32_t y = cell / 2; y < picture.height; y += cell)
        for (std::uint32_t x = cell / 2; x < picture.width; x += 2 * cell) {
            places.push_back(
                {(2 * x + 1.0) / picture.width - 1, (2 * y + 1.0) / picture.height - 1});
            seen.push_back(picture.ycc(x, y)[0]);
        }
    seen = normalised(std::move(seen));
    constexpr double clear = 0.2;
    View best = {{}, 0, 0, 2};
    for (const View& guess : guesses) {
        if (best.difference < clear) break;
        const View view = find_near(seen, places, guess);
        if (view.difference < best.difference) best = view;
    }
    return best;
}

} // namespace camera::test::panorama
