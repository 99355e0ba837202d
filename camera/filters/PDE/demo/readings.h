#pragma once
// Measures the frames of a lit camera, and reads the maps.

#include "camera/filters/IC/demo/projector.h"
#include "camera/filters/PDE/demo/depth_maps.h"

enum Dots : std::uint32_t { sparse = 1, dense = 2, weak = 3 };

/// The next frame with such dots.
inline bool measure_next(DepthMaps& maps, RawCamera& camera, Dots dots = sparse) {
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
inline unsigned right_share(const DepthMaps& maps, const DepthCard& card) {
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
inline constexpr unsigned good_share = 950;

/// The first frames have no pulse, and temperatures show late.
inline bool settle(RawCamera& camera) {
    for (int i = 0; i < 6; ++i)
        if (!camera.Next()) return false;
    return true;
}
