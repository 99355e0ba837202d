// ./run camera-depth: a projector's dots fall on four cards and a wall, and each reads its
// distance.

#include "camera/filters/IC/demo/projector.h"
#include "camera/filters/PDE/demo/depth_maps.h"

namespace {

enum Dots : std::uint32_t { sparse = 1, dense = 2 };

/// The next frame with such dots.
bool measure_next(DepthMaps& maps, RawCamera& camera, Dots dots = sparse) {
    ask_host(depth_detail_format, 1u);
    while (camera.Next(0)) { // those that wait are too coarse for dots
    }
    camera.Next(); // and so may be the one that was under way
    RawCamera::Frame frame = camera.Next();
    while (frame && frame->projector.evaluation != dots)
        frame = camera.Next();
    ask_host(depth_detail_format, 0u);
    return frame && maps.measure(frame.raw.get(), frame.metadata.get(), frame.info);
}

/// Where the map shows a place of the view.
struct MapPlace {
    unsigned x, y;
    MapPlace(float view_x, float view_y)
        : x(static_cast<unsigned>(view_x / pitch + DepthMaps::width / 2.0f)),
          y(static_cast<unsigned>(view_y / pitch + DepthMaps::height / 2.0f)) {}
    static constexpr float pitch = 1.5f / DepthMaps::width;
};

/// How many of a card's pixels lie within 2 % of its distance, in per mille.
unsigned right_share(const DepthMaps& maps, const DepthCard& card) {
    constexpr float reach = card_size / 2 - 0.05f; // its edges have pixels of the wall, too
    const MapPlace first(card.x - reach, card.y - reach), last(card.x + reach, card.y + reach);
    unsigned right = 0, all = 0;
    for (unsigned y = first.y; y < last.y; ++y)
        for (unsigned x = first.x; x < last.x; ++x) {
            const unsigned it = maps.at(x, y);
            right += 50 * std::max(it, card.millimetres) <= 51 * std::min(it, card.millimetres);
            ++all;
        }
    return 1000 * right / all;
}
constexpr unsigned good_share = 950;

/// The first frames have no pulse, and temperatures show late.
bool settle(RawCamera& camera) {
    for (int i = 0; i < 6; ++i)
        if (!camera.Next()) return false;
    return true;
}

bool show_cards(DepthMaps& maps, RawCamera& camera) {
    SAY("Four cards stand before a wall, and the lights are out:");
    if (!measure_next(maps, camera)) return false;
    bool good = true;
    const auto show = [&](const char* what, const DepthCard& card) {
        const MapPlace middle(card.x, card.y);
        const unsigned share = right_share(maps, card);
        SAY("    %s at %4u mm reads %4u; %3u.%u %% of it within 2 %%", what, card.millimetres,
            maps.at(middle.x, middle.y), share / 10, share % 10);
        good = good && share >= good_share;
    };
    for (const DepthCard& card : depth_cards)
        show("a card", card);
    show("the wall", {0, 0, depth_wall});
    ask_host(depth_map_format, "camera-depth.png",
             static_cast<std::size_t>(pellum::board.address_of(maps.map())), maps.width,
             maps.height, maps.stride);
    SAY("    see build/camera-depth.png");
    return good;
}

bool show_warmth(DepthMaps& maps, RawCamera& camera) {
    SAY("");
    SAY("The projector warms, and its dots spread. Each frame gets the nearest reference:");
    bool good = true;
    for (const unsigned surroundings : {20u, 50u}) {
        ask_host(raw_heat_format, surroundings);
        if (!settle(camera) || !measure_next(maps, camera)) return false;
        const double celsius = camera.Next()->projector.temperature;
        const double chosen = reference_celsius(static_cast<unsigned>(maps.report().reference));
        const unsigned share = right_share(maps, depth_cards[3]);
        SAY("    at %4.1f C the one of %2.0f C; %3u.%u %% of the far card are right", celsius,
            chosen, share / 10, share % 10);
        good = good && share >= good_share && std::abs(chosen - celsius) < 11;
    }
    return good;
}

bool show_both_patterns(DepthMaps& maps, RawCamera& camera) {
    SAY("");
    SAY("Sparse and dense dots by turns:");
    play(camera, {fenwa::modes[1], fenwa::modes[3]});
    bool good = true;
    for (const Dots dots : {dense, sparse}) {
        if (!measure_next(maps, camera, dots)) return false;
        const unsigned share = right_share(maps, depth_cards[3]);
        SAY("    %s: %3u.%u %% of the far card are right", dots == dense ? "dense " : "sparse",
            share / 10, share % 10);
        good = good && share >= good_share;
    }
    return good;
}

} // namespace

bool raw_script(CImageCaptureWrapper& cameras) {
    constexpr std::uint32_t binned = 8;
    RawCamera* const camera =
        lit_camera(cameras, {fenwa::modes[1]}, binned, {infrared_width, infrared_height});
    if (camera == nullptr) return false;
    ask_host("%s", depth_cards_line);
    auto& maps = *new (std::nothrow) DepthMaps;
    const bool good = maps.load({sparse_references, dense_references}) && settle(*camera) &&
                      show_cards(maps, *camera) && show_warmth(maps, *camera) &&
                      show_both_patterns(maps, *camera);
    return camera->Stop() == 0 && good;
}
