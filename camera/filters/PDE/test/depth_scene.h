/*
 * Draws camera frames of a simulated scene lit by a dot projector and asks what depths the filter
 * makes of them. A test calls load_all() first, which gives the filter a calibration and
 * references taken from that same scene, and then map() or near(). These send a frame whose pixels
 * the expose hook copies from still_picture, which render() fills whenever it is empty.
 */
#pragma once
// The filter on the engine's model: what it reads of a scene that the projector lights.

#include "camera/filters/PDE/test/depth_rig.h"
#include "chip/devices/calibration/depth_module.h"
#include "chip/devices/scene/shot.h"

namespace camera::test {

using chip::calibration::DotMode;

struct SteadyLight final : chip::Lamp {
    Dose dose(std::uint64_t, std::uint64_t) const override { return {12, 2300}; }
};

struct DepthOfAScene : DepthStream {
    DepthOfAScene() {
        width = 1104, height = 1312;
        buffers = 4;
        map_rows = 656;
        scene.light.lux = 50;
        scene.dots.groups[0] = &light;
        // Read through the object, so that a later change of celsius reaches the next drawing; the
        // captured pointer ties the rig to its address.
        scene.dots.celsius = [this] { return celsius; };
        expose = [this](CBuffer& image) {
            if (still_picture.empty()) render();
            std::byte* row = static_cast<std::byte*>(image.DataPointer());
            for (int y = 0; y < height; ++y, row += image.Stride())
                std::memcpy(row, &still_picture[std::size_t(y) * width], 2 * width);
            // With is_still the picture outlives the frame, so a change of mode, temperature or
            // scene doesn't show until still_picture is cleared.
            if (!is_still) still_picture.clear();
        };
    }
    // Appends row by row, so still_picture must be empty before; expose finds a pixel at y * width
    // + x.
    void render() {
        chip::SensorFrame sensor;
        sensor.camera = 3;
        sensor.start = 24'000'000;
        sensor.end = sensor.start + 100'000;
        sensor.width = sensor.array_width = width;
        sensor.height = sensor.array_height = height;
        sensor.pedestal = 64;
        sensor.exposure.seconds = 0.002;
        chip::Shot shot(scene, sensor);

        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                still_picture.push_back(shot.raw(x, y));
    }
    void load_all() {
        calibrate(chip::calibration::measured_depth_module(scene));
        for (const DotMode mode : {DotMode::sparse, DotMode::dense})
            for (const std::uint32_t index : {0, 1}) {
                const auto recorded = chip::calibration::recorded_reference(
                    scene, {.mode = mode, .index = index, .celsius = 25 + 30.0 * index});
                // Modes lie 27 types apart, so their indices can't collide; index 0 is recorded at
                // 25 degrees, index 1 at 55.
                const auto type = 0x100 + 27 * std::uint32_t(mode) + index;
                EXPECT_EQ(filter->TarsaSetRef(
                              infrared, file(type, index == 0 ? recorded
                                                              : chip::calibration::packed_reference(
                                                                    recorded))),
                          0);
            }
        configure(552, 656);
    }
    /// What a frame's dots are made into; nothing if they aren't.
    HeldBuffer map(DotMode mode = DotMode::sparse) {
        scene.dots.groups[1] = mode == DotMode::dense ? &light : nullptr;
        frame(std::uint32_t(mode), static_cast<float>(celsius));
        pellum::port::sleep(20);
        sent(*to_faces);
        const auto maps = sent(*to_sink);
        return maps.size() == 1 ? maps[0].buffers[5] : HeldBuffer();
    }
    /// The share of a frame's pixels that are within 2 % of a distance, or so many thousandths.
    double near(int millimetres, DotMode mode = DotMode::sparse, int thousandths = 20) {
        const HeldBuffer held = map(mode);
        if (!held) return -1;
        const CBuffer& map = *held.get();
        int count = 0;
        for (int y = 0; y < 656; ++y) {
            const auto* const row = reinterpret_cast<const std::uint16_t*>(
                static_cast<const std::byte*>(map.DataPointer()) + y * map.Stride());
            // Depths are eighths of a millimetre, and 8 / 1000 is 1 / 125, which keeps the test in
            // integers. At 500 mm and 20 thousandths, |eighths - 4000| * 125 <= 10000 allows 80
            // eighths, or 10 mm.
            count += static_cast<int>(std::count_if(row, row + 552, [&](int eighths) {
                return std::abs(eighths - 8 * millimetres) * 125 <= millimetres * thousandths;
            }));
        }
        return count / (656.0 * 552);
    }

    SteadyLight light;
    double celsius = 25;
    bool is_still = false; ///< the scene stays as it is, and needn't be drawn again
    std::vector<std::uint16_t> still_picture;
    chip::Scene& scene = board.scene();
};

} // namespace camera::test
