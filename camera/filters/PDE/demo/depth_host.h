/*
 * Builds the scene for the hosts and makes the bytes of a depth map readable. The scene has the
 * cards of cards.h before a grey wall. A DepthMap only views memory that somebody else keeps, so
 * that memory has to outlast it; save_map reads each pixel through it for a grey picture.
 */
#pragma once
// What the hosts of the depth demonstrations share: the cards, and pictures of maps.

#include "camera/filters/PDE/demo/cards.h"
#include "chip/devices/scene/scene.h"
#include "chip/files.h"
#include "chip/host/png.h"

#include <cstring>

inline chip::Surfaces depth_scene() {
    chip::Surfaces surfaces = chip::subjects::grey_card(depth_wall / 1000.0f);
    for (const DepthCard& it : depth_cards)
        surfaces.push_back({.area = chip::Area::around(it.x, it.y, card_size, card_size),
                            .metres = static_cast<float>(it.millimetres) / 1000});
    return surfaces;
}

struct DepthMap {
    std::span<const std::byte> memory;
    unsigned width = map_width, height = map_height, stride = map_stride;

    /// In millimetres; 0: unknown.
    unsigned at(unsigned x, unsigned y) const {
        // Two bytes hold eighths of a millimetre, so 2400 reads as 300. The stride is in bytes
        // already, and only x is doubled.
        std::uint16_t eighths;
        std::memcpy(&eighths, &memory[y * stride + 2 * x], sizeof(eighths));
        return eighths / 8u;
    }
};

/// From near, which is light, to far.
inline bool save_map(const char* name, const DepthMap& map) {
    const auto pixel = [&](std::uint32_t x, std::uint32_t y) {
        // A card at 300 mm gets 200 and the wall at 2000 mm gets 30; what is nearer than 235 mm
        // stays at 255. Unknown pixels become black without a division by zero.
        const unsigned millimetres = map.at(x, y),
                       nearness = millimetres != 0 ? 60'000 / millimetres : 0;
        const auto grey = static_cast<std::uint8_t>(std::min(nearness, 255u));
        return chip::Rgb8{grey, grey, grey};
    };
    return !map.memory.empty() &&
           chip::write_file(name, chip::png_of(map.width, map.height, pixel));
}
