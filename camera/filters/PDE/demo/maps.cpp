// ./run camera-depth: a projector's dots fall on four cards and a wall, and each reads its
// distance.

#include "camera/filters/PDE/demo/readings.h"

namespace {

// One new frame serves all the cards and the wall, so their readings belong to the same map. False
// also when that frame can't be measured.
bool show_cards(DepthMaps& maps, RawCamera& camera) {
    SAY("Four cards stand before a wall, and the lights are out:");
    if (!measure_next(maps, camera)) return false;
    bool good = true;
    const auto show = [&](const char* what, const DepthCard& card) {
        const MapPlace middle(card.x, card.y);
        const unsigned share = right_share(maps, card);
        // The share counts tenths of a percent: 987 is printed as 98.7 %.
        SAY("    %s at %4u mm reads %4u; %3u.%u %% of it within 2 %%", what, card.millimetres,
            maps.at(middle.x, middle.y), share / 10, share % 10);
        // A bad card doesn't end the show. The rest are still printed, and the verdict is kept for
        // the end.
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
        // settle() drops six frames first, for the new temperature reaches the records late.
        if (!settle(camera) || !measure_next(maps, camera)) return false;
        const double celsius = camera.Next()->projector.temperature;
        // The report adds 1000 times a debug property to the reference's index, so this lookup
        // needs that property to be 0.
        const double chosen = reference_celsius(static_cast<unsigned>(maps.report().reference));
        const unsigned share = right_share(maps, depth_cards[3]);
        SAY("    at %4.1f C the one of %2.0f C; %3u.%u %% of the far card are right", celsius,
            chosen, share / 10, share % 10);
        // The chosen reference may be less than 11 degrees off: for a frame at 50.5 C one of 40 C
        // passes, and one of 39 C doesn't.
        good = good && share >= good_share && std::abs(chosen - celsius) < 11;
    }
    return good;
}

bool show_both_patterns(DepthMaps& maps, RawCamera& camera) {
    SAY("");
    SAY("Sparse and dense dots by turns:");
    play(camera, {fenwa::modes[1], fenwa::modes[3]});
    bool good = true;
    // The order here needn't match the order of play, as measure_next() skips frames until one has
    // the wanted dots.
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
    // A step that fails ends the chain, and those after it don't run.
    const bool good = maps.load({sparse_references, dense_references}) && settle(*camera) &&
                      show_cards(maps, *camera) && show_warmth(maps, *camera) &&
                      show_both_patterns(maps, *camera);
    // Stop() stands first, so that the camera is stopped after a failed show too.
    return camera->Stop() == 0 && good;
}
