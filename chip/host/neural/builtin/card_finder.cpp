#include "chip/host/neural/builtin/card_finder.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace chip::builtin {

namespace {

/// From the card's centre, in its size.
struct Patch {
    float x, y, width, height;
};
/// One patch is at most this share as bright as the other, under any light.
struct Condition {
    Patch dark, bright;
    float share;
};
constexpr Patch card_middle{0, 0.02f, 0.16f, 0.16f};
constexpr float card_reach = 0.63f;
/// One place would do for a card alone, but fur, leaves and real portraits have many that fit.
std::vector<Condition> card_conditions() {
    constexpr float as_bright = 1.2f; // or less, for what is as bright as the other
    std::vector<Condition> all = {
        {{0, mouth_down, 0.2f, 0.18f}, card_middle, 0.88f},
        // A closed eye is only a thin line.
        {{-eye_across, eye_down, 0.14f, 0.18f}, card_middle, 0.97f},
        {{eye_across, eye_down, 0.14f, 0.18f}, card_middle, 0.97f},
        // The bridge between the eyes.
        {card_middle, {0, -0.17f, 0.08f, 0.08f}, 1.12f},
    };
    for (const float side : {-1.0f, 1.0f}) {
        // What is around it is darker, all along its edges.
        const float outside = 0.58f * side, inside = 0.42f * side;
        for (const float along : {-0.25f, 0.0f, 0.25f}) {
            all.push_back({{outside, along, 0.1f, 0.1f}, {inside, along, 0.1f, 0.1f}, 0.86f});
            all.push_back({{along, outside, 0.1f, 0.1f}, {along, inside, 0.1f, 0.1f}, 0.86f});
        }
        // Its corners and cheeks are no darker than its middle, and no brighter.
        for (const float down : {-0.37f, 0.08f, 0.37f}) {
            const Patch plain{0.37f * side, down, 0.08f, 0.08f};
            all.push_back({card_middle, plain, as_bright});
            all.push_back({plain, card_middle, as_bright});
        }
    }
    return all;
}

std::uint32_t whole(float value) { return static_cast<std::uint32_t>(std::ceil(value)); }

/// An axis along which matches lie. For each of its places a feature says whether there is a match
/// at it or beyond, and another whether at it or before. The sums of these are the last match and
/// the first, so the middle of all is linear in them.
struct Ladder {
    std::uint32_t first_feature, places;

    std::uint32_t beyond(std::uint32_t place) const { return first_feature + place; }
    std::uint32_t before(std::uint32_t place) const { return first_feature + places + place; }
    std::uint32_t end() const { return first_feature + 2 * places; }

    /// The mean of value(first match) and value(last match).
    template <typename Value>
    Filter middle(std::uint32_t features, Value value) const {
        constexpr float yes = 255;
        Filter it(1, 1, features);
        it.bias = (value(0) + value(places - 1)) / 2;
        for (std::uint32_t place = 1; place < places; ++place) {
            const float step = (value(place) - value(place - 1)) / 2 / yes;
            it.at(0, 0, beyond(place)) = step;
            it.at(0, 0, before(place - 1)) = -step;
        }
        return it;
    }
};

} // namespace

Tensor match_cards(Builder& net, const Grid& grid, const std::vector<float>& sizes, std::uint32_t x,
                   std::uint32_t y, std::uint32_t width, std::uint32_t height) {
    constexpr float least_contrast = 2; // or black would be a card
    const std::uint32_t reach_x = whole(card_reach * sizes.back() / grid.pixel_width - 0.5f);
    const std::uint32_t reach_y = whole(card_reach * sizes.back() / grid.pixel_height - 0.5f);
    const std::vector conditions_of_card = card_conditions();
    Filters shortfalls;
    for (const float size : sizes) {
        const auto add = [&](const Patch& it, float weight) {
            const float across = size / grid.pixel_width, down = size / grid.pixel_height;
            const float left = static_cast<float>(reach_x) + 0.5f + (it.x - it.width / 2) * across;
            const float top = static_cast<float>(reach_y) + 0.5f + (it.y - it.height / 2) * down;
            shortfalls.back().add_mean(left, top, left + it.width * across, top + it.height * down,
                                       weight);
        };
        for (const Condition& condition : conditions_of_card) {
            shortfalls.emplace_back(2 * reach_x + 1, 2 * reach_y + 1, 1).bias = least_contrast;
            add(condition.dark, 1);
            add(condition.bright, -condition.share);
        }
    }
    // The output's clamp at 0 keeps one condition from making up for another.
    const auto count = static_cast<std::uint32_t>(sizes.size());
    const auto conditions = static_cast<std::uint32_t>(conditions_of_card.size());
    const Tensor short_by =
        net.convolve(grid.brightness, shortfalls, {.left = reach_x - x, .top = reach_y - y},
                     net.scratch(width, height, count * conditions));

    Filter all_hold(1, 1, conditions);
    all_hold.bias = full_match;
    for (std::uint32_t condition = 0; condition < conditions; ++condition)
        all_hold.at(0, 0, condition) = -1;
    return net.convolve(short_by, Filters(count, all_hold), {}, net.scratch(width, height, count));
}

Cells find_cards(Builder& net, const Grid& grid, const std::vector<float>& sizes,
                 const Anchors& columns, const Anchors& rows) {
    // A cell has the grid's pixels whose centres lie in it.
    const auto first_pixel = [](const Anchors& it, float pixel) {
        return whole(std::max((it.first - it.stride / 2) / pixel - 0.5f, 0.0f));
    };
    const std::uint32_t x = first_pixel(columns, grid.pixel_width);
    const std::uint32_t y = first_pixel(rows, grid.pixel_height);
    const Ladder across{1, whole(columns.stride / grid.pixel_width)};
    const Ladder down{across.end(), whole(rows.stride / grid.pixel_height)};
    const Ladder larger{down.end(), static_cast<std::uint32_t>(sizes.size())};
    const std::uint32_t features = larger.end();
    const Tensor matches = match_cards(net, grid, sizes, x, y, columns.count * across.places,
                                       rows.count * down.places);

    Filters filters(features, Filter(across.places, down.places, larger.places));
    const auto count_in = [&](const std::array<std::uint32_t, 3>& at) {
        constexpr float saturating = 255;
        filters[0].at(at[0], at[1], at[2]) = 2;
        for (std::size_t axis = 0; const Ladder& it : {across, down, larger}) {
            for (std::uint32_t place = 0; place < it.places; ++place) {
                filters[it.beyond(place)].at(at[0], at[1], at[2]) =
                    saturating * (at[axis] >= place);
                filters[it.before(place)].at(at[0], at[1], at[2]) =
                    saturating * (at[axis] <= place);
            }
            ++axis;
        }
    };
    for (std::uint32_t column = 0; column < across.places; ++column)
        for (std::uint32_t row = 0; row < down.places; ++row)
            for (std::uint32_t size = 0; size < larger.places; ++size)
                count_in({column, row, size});

    const auto from_anchor = [](std::uint32_t first, float pixel, const Anchors& it) {
        return [=](std::uint32_t place) {
            return (static_cast<float>(first + place) + 0.5f) * pixel - it.first;
        };
    };
    Filter strength(1, 1, features);
    strength.at(0, 0, 0) = 1;
    return {net.convolve(matches, filters, {across.places, down.places},
                         net.scratch(columns.count, rows.count, features)),
            strength,
            across.middle(features, from_anchor(x, grid.pixel_width, columns)),
            down.middle(features, from_anchor(y, grid.pixel_height, rows)),
            larger.middle(features, [&](std::uint32_t n) { return sizes[n]; }),
            larger.middle(features, [&](std::uint32_t n) { return std::log(sizes[n]); })};
}

} // namespace chip::builtin
