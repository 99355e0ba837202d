#pragma once
// What the hosts of the depth demonstrations share: the cards, the factory's files, and pictures of
// maps.

#include "camera/filters/PDE/demo/cards.h"
#include "chip/devices/calibration/depth_module.h"
#include "chip/files.h"
#include "chip/host/png.h"

#include <cstring>
#include <memory>

inline chip::Surfaces depth_scene() {
    chip::Surfaces surfaces = chip::subjects::grey_card(depth_wall / 1000.0f);
    for (const DepthCard& it : depth_cards)
        surfaces.push_back({.area = chip::Area::around(it.x, it.y, card_size, card_size),
                            .metres = static_cast<float>(it.millimetres) / 1000});
    return surfaces;
}

/// For the scene's infrared camera and projector as they are now.
inline std::vector<std::byte> factory_file(const chip::Scene& scene, std::uint32_t type) {
    using namespace chip::calibration;
    if (type == calibration_file) {
        const auto record =
            std::make_unique<sCIspCmdChTarsaCalibration>(measured_depth_module(scene));
        const auto bytes = std::as_bytes(std::span(record.get(), 1));
        return {bytes.begin(), bytes.end()};
    }
    const DotMode mode = type >= dense_references  ? DotMode::dense
                         : type >= weak_references ? DotMode::sparse_low_power
                                                   : DotMode::sparse;
    const unsigned number = type % (weak_references - sparse_references);
    return packed_reference(recorded_reference(scene, {mode, number, reference_celsius(number)}));
}

/// From near, which is light, to far.
inline bool save_map(const char* name, std::span<const std::byte> memory, unsigned width,
                     unsigned height, unsigned stride) {
    const auto pixel = [&](std::uint32_t x, std::uint32_t y) {
        std::uint16_t millimetres;
        std::memcpy(&millimetres, &memory[y * stride + 2 * x], sizeof(millimetres));
        const unsigned nearness = millimetres != 0 ? 60'000 / millimetres : 0;
        const auto grey = static_cast<std::uint8_t>(std::min(nearness, 255u));
        return chip::Rgb8{grey, grey, grey};
    };
    return !memory.empty() && chip::write_file(name, chip::png_of(width, height, pixel));
}
