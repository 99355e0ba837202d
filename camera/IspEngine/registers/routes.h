#pragma once
// Which sections a job occupies: those through which its source enters, and those of its
// destinations.

#include "camera/IspEngine/registers/description.h"
#include "camera/drivers/FE/routing.h"

namespace isp {

using SectionPair = List<std::uint8_t, 2>;

inline constexpr std::uint32_t source_count = DATA_SOURCE_VELMO_TOTAL - DATA_SOURCE_VELMO_START;
inline constexpr std::uint32_t destination_count = DATA_DST_VELMO_END + 1 - DATA_DST_VELMO_START;

struct SourceRoute {
    SectionPair sections;
    std::uint8_t input = no_channel; ///< the channel that brings its pixels from memory
};

// clang-format off
inline constexpr SourceRoute source_routes[source_count] = {
    /* 14 */ {{1}}, {{3}}, {{5}}, {{7}},
    /* 18 */ {{9}, 20}, {{10}, 22}, {{11}, 24}, {{12}, 25}, {{13, 14}, 26}, {{9, 10}, 20},
    /* 24 */ {}, {}, {{34}, 195}, {{35}, 198}, {{29}, 176}, {{30}, 179}, {{31}, 182}, {{32}, 188},
    /* 32 */ {{21}, 79}, {{23}, 98}, {{24}, 99}, {{22}, 87}, {{25}, 132},
    /* 37 */ {{}, 151}, {{26}, 147}, {{41}, 160}, {{36}, 201}, {}, {{37}, 203},
};
inline constexpr SectionPair destination_routes[destination_count] = {
    /* 0x230 */ {2}, {4}, {6}, {8}, {18}, {19}, {39}, {40},
    /* 0x238 */ {34}, {35}, {29}, {30}, {}, {}, {31}, {32},
    /* 0x240 */ {15, 17}, {16, 17}, {20}, {21}, {23}, {24}, {22}, {25},
    /* 0x248 */ {26}, {27}, {36}, {}, {37}, {28},
};
// clang-format on

// Both take only values that exist.
constexpr const SourceRoute& route_of(eDataSource source) {
    return source_routes[source - DATA_SOURCE_VELMO_START];
}
constexpr const SectionPair& sections_of(eDataDestination destination) {
    return destination_routes[destination - DATA_DST_VELMO_START];
}

/// The destination that leads into a section, or DATA_DST_NONE.
constexpr eDataDestination destination_of(std::uint32_t section) {
    for (std::uint32_t index = 0; index < destination_count; ++index)
        if (!destination_routes[index].empty() && destination_routes[index][0] == section)
            return eDataDestination{DATA_DST_VELMO_START + index};
    return DATA_DST_NONE;
}

inline constexpr std::uint8_t face_detection_section = 28;

/// The sections that lose power while none of them is in use.
inline constexpr std::array<std::uint32_t, 8> back_end_sections = {21, 22, 23, 24, 25, 26, 27, 28};
constexpr bool is_back_end(std::uint32_t section) {
    return section >= back_end_sections.front() && section <= back_end_sections.back();
}

} // namespace isp
