#pragma once
// The host's side of the depth demonstration: the cards, the factory's files, and pictures of maps.

#include "camera/filters/PDE/demo/cards.h"
#include "chip/devices/calibration/depth_module.h"
#include "chip/devices/camera/cameras.h"
#include "chip/files.h"
#include "chip/host/png.h"

#include <cstdio>
#include <memory>
#include <string>

class FactoryDesk {
  public:
    FactoryDesk(chip::Coprocessor& core, chip::CameraBoard& board, chip::Cameras& cameras)
        : core_(core), board_(board), cameras_(cameras) {}

    /// A line of the firmware's log. False: it has asked for something that can't be done.
    bool hear(const std::string& line) {
        unsigned number, width, height, stride;
        std::size_t address;
        char name[64];
        if (line == depth_cards_line) set_up_cards();
        if (std::sscanf(line.c_str(), depth_detail_format, &number) == 1)
            board_.front_end().set_detail(number != 0 ? chip::Detail::exact : chip::Detail::coarse);
        if (int x, z; std::sscanf(line.c_str(), depth_knock_format, &x, &z) == 2)
            board_.scene().dots.turn = chip::Rotation::about(chip::x_axis, 0.001 * x) *
                                       chip::Rotation::about(chip::z_axis, 0.001 * z);
        if (std::sscanf(line.c_str(), depth_file_format, &number, &address) == 2)
            return give(number, core_.memory(address, depth_file_room));
        if (line.size() < sizeof(name) && std::sscanf(line.c_str(), depth_map_format, name,
                                                      &address, &width, &height, &stride) == 5)
            return save(name, core_.memory(address, std::size_t{stride} * height), width, height,
                        stride);
        return true;
    }

  private:
    /// The wide camera takes the infrared one's place: the middle of its picture is the latter's.
    void set_up_cards() {
        chip::Scene& scene = board_.scene();
        constexpr float wide_columns = 2112;
        scene.optics[0] = scene.optics[3];
        scene.optics[0].field *= wide_columns / infrared_width;
        cameras_[0].module.has_global_shutter = true;
        scene.surfaces = chip::subjects::grey_card(depth_wall / 1000.0f);
        for (const DepthCard& it : depth_cards)
            scene.surfaces.push_back({.area = chip::Area::around(it.x, it.y, card_size, card_size),
                                      .metres = static_cast<float>(it.millimetres) / 1000});
    }

    bool give(std::uint32_t type, std::span<std::byte> memory) {
        using namespace chip::calibration;
        const chip::HeldTime held(core_);
        std::vector<std::byte> file;
        if (type == calibration_file) {
            const auto record =
                std::make_unique<sCIspCmdChTarsaCalibration>(measured_depth_module(board_.scene()));
            const auto bytes = std::as_bytes(std::span(record.get(), 1));
            file.assign(bytes.begin(), bytes.end());
        } else {
            const DotMode mode = type >= dense_references  ? DotMode::dense
                                 : type >= weak_references ? DotMode::sparse_low_power
                                                           : DotMode::sparse;
            const unsigned number = type % (weak_references - sparse_references);
            file = packed_reference(
                recorded_reference(board_.scene(), {mode, number, reference_celsius(number)}));
        }
        if (file.size() + depth_file_head > memory.size()) return false;
        const auto size = static_cast<std::uint32_t>(file.size());
        std::memcpy(memory.data(), &size, sizeof(size));
        std::ranges::copy(file, memory.begin() + depth_file_head);
        return true;
    }

    /// From near, which is light, to far.
    bool save(const char* name, std::span<const std::byte> memory, unsigned width, unsigned height,
              unsigned stride) {
        const chip::HeldTime held(core_);
        const auto pixel = [&](std::uint32_t x, std::uint32_t y) {
            std::uint16_t millimetres;
            std::memcpy(&millimetres, &memory[y * stride + 2 * x], sizeof(millimetres));
            const unsigned nearness = millimetres != 0 ? 60'000 / millimetres : 0;
            const auto grey = static_cast<std::uint8_t>(std::min(nearness, 255u));
            return chip::Rgb8{grey, grey, grey};
        };
        return !memory.empty() && chip::write_file(name, chip::png_of(width, height, pixel));
    }

    chip::Coprocessor& core_;
    chip::CameraBoard& board_;
    chip::Cameras& cameras_;
};
