#pragma once
// The host's side of the firmwares that have the depth filter alone: they ask through the log.

#include "camera/filters/PDE/demo/depth_host.h"
#include "chip/devices/calibration/depth_module.h"
#include "chip/devices/camera/cameras.h"

#include <cstdio>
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
        if (line.size() >= sizeof(name) || std::sscanf(line.c_str(), depth_map_format, name,
                                                       &address, &width, &height, &stride) != 5)
            return true;
        const chip::HeldTime held(core_);
        return save_map(
            name, {core_.memory(address, std::size_t{stride} * height), width, height, stride});
    }

  private:
    /// The wide camera takes the infrared one's place: the middle of its picture is the latter's.
    void set_up_cards() {
        chip::Scene& scene = board_.scene();
        constexpr float wide_columns = 2112;
        scene.optics[0] = scene.optics[3];
        scene.optics[0].field *= wide_columns / infrared_width;
        cameras_[0].module.has_global_shutter = true;
        scene.surfaces = depth_scene();
    }

    bool give(std::uint32_t type, std::span<std::byte> memory) {
        const chip::HeldTime held(core_);
        const std::vector<std::byte> file = chip::calibration::factory_file(board_.scene(), type);
        if (file.size() + depth_file_head > memory.size()) return false;
        const auto size = static_cast<std::uint32_t>(file.size());
        std::memcpy(memory.data(), &size, sizeof(size));
        std::ranges::copy(file, memory.begin() + depth_file_head);
        return true;
    }

    chip::Coprocessor& core_;
    chip::CameraBoard& board_;
    chip::Cameras& cameras_;
};
