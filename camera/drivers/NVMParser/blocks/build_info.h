#pragma once
// Who a module is and what it was built from, in the three layouts that factories have used.

#include "camera/drivers/NVMParser/layout/bytes.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace nvm {

enum class BuildItem : std::uint8_t {
    CameraProject,
    ProjectVersion,
    IntegratorPlantCode,
    CameraBuild,
    ConfigNumber,
    IRCF,
    Substrate,
    Sensor,
    Actuator,
    Lens,
    Driver,
    GaldrinSensor,
    APS,
    Flex,
    Stiffener,
    // The three parts of the serial number.
    PPPYWW,
    DSSSS,
    EEEERX,
    count
};

/// A big-endian number, shifted right.
struct BuildPlace {
    std::uint8_t offset, shift = 0, bytes = 1;
};

struct BuildLayout {
    std::array<BuildPlace, static_cast<std::size_t>(BuildItem::count)> places;

    constexpr const BuildPlace& operator[](BuildItem item) const {
        return places[static_cast<std::size_t>(item)];
    }
    constexpr std::uint32_t read(Bytes block, BuildItem item) const {
        const BuildPlace& place = (*this)[item];
        return static_cast<std::uint32_t>(block.big(place.offset, place.bytes) >> place.shift);
    }
    constexpr std::size_t length() const {
        std::size_t end = 0;
        for (const BuildPlace& place : places)
            end = std::max<std::size_t>(end, place.offset + place.bytes);
        return end;
    }
};

// clang-format off
inline constexpr BuildLayout header1_build_info{{{
    {2}, {3}, {4, 3}, {5}, {6},
    {18}, {18}, {20}, {21, 5}, {22, 5}, {23}, {24}, {25}, {26}, {27},
    {7, 0, 4}, {11, 0, 3}, {14, 0, 4}}}};
inline constexpr BuildLayout header2_build_info{{{
    {2}, {4}, {5, 3}, {6}, {7},
    {20, 4}, {22, 4}, {24, 4}, {26, 4}, {28, 4}, {30, 4}, {32, 4}, {34, 4}, {36, 4}, {38, 4},
    {8, 0, 4}, {12, 0, 3}, {15, 0, 4}}}};
inline constexpr BuildLayout y37_build_info{{{
    {1}, {2}, {3, 3}, {4}, {5},
    {6}, {6}, {8}, {9, 5}, {10, 5}, {11}, {12}, {13}, {14}, {15},
    {19, 0, 4}, {23, 0, 3}, {26, 0, 4}}}};
// clang-format on

/// What the decoders' rules go by. In a pattern, `any` matches every value.
struct Module {
    static constexpr int any = -1;
    int project = any, version = any, build = any, plant = any, config = any;

    constexpr bool is(const Module& pattern) const {
        const auto same = [](int wanted, int value) { return wanted == any || wanted == value; };
        return same(pattern.project, project) && same(pattern.version, version) &&
               same(pattern.build, build) && same(pattern.plant, plant) &&
               same(pattern.config, config);
    }
    constexpr bool is_of(std::initializer_list<int> projects) const {
        return std::ranges::find(projects, project) != projects.end();
    }
};

/// The row of a table whose member `project` is the module's; null if there is none.
template <typename Row, std::size_t count>
constexpr const Row* row_of(const Row (&table)[count], const Module& module) {
    const Row* const row = std::ranges::find(table, module.project, &Row::project);
    return row != table + count ? row : nullptr;
}

} // namespace nvm
