/*
 * Joins the sections that the block headers describe into one constexpr array and derives the list
 * of channels from it at compile time. A section's place in the array equals its number, so a
 * block with several sections is spread over it, and 38 keeps a row that sets nothing but its id.
 * all_channels walks the pieces of each section, sorts their channels by identifier and returns
 * them without gaps.
 */
#pragma once
// The whole description. Code that only needs the computed tables includes map.h, which compiles
// faster.

#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "camera/IspEngine/registers/blocks/bayer.h"
#include "camera/IspEngine/registers/blocks/colour.h"
#include "camera/IspEngine/registers/blocks/configuration.h"
#include "camera/IspEngine/registers/blocks/demosaic.h"
#include "camera/IspEngine/registers/blocks/hue_map.h"
#include "camera/IspEngine/registers/blocks/multi_scale.h"
#include "camera/IspEngine/registers/blocks/noise.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/IspEngine/registers/blocks/sensor_interface.h"
#include "camera/IspEngine/registers/blocks/statistics.h"
#include "camera/IspEngine/registers/blocks/vision.h"

namespace isp {

/// In the order of their numbers.
// clang-format off
inline constexpr Section all_sections[] = {
    configuration::section,
    sensor_interface::section(0), sensor_interface::side_band(0),
    sensor_interface::section(1), sensor_interface::side_band(1),
    sensor_interface::section(2), sensor_interface::side_band(2),
    sensor_interface::section(3), sensor_interface::side_band(3),
    sensor_interface::inputs[0], sensor_interface::inputs[1], sensor_interface::inputs[2],
    sensor_interface::inputs[3], sensor_interface::inputs[4], sensor_interface::inputs[5],
    raw_scaler::section(0), raw_scaler::section(1), raw_scaler::merge,
    statistics::front(0), statistics::front(1),
    bayer::section, demosaic::section, noise::section, multi_scale::split, multi_scale::merge,
    colour::section,
    back_end_scaler::main, back_end_scaler::auxiliary, back_end_scaler::interface,
    vision::pipe(0), vision::pipe(1), vision::key_points, vision::patches, vision::matching,
    vision::cv_pipe(0), vision::cv_pipe(1), vision::look_up,
    hue_map::section,
    {.id = 38},
    statistics::back(0), statistics::back(1),
    back_end_scaler::auxiliary_inputs,
};
// clang-format on

/// The channels proper, without the blocks behind them, in the order of their identifiers.
consteval List<Channel, 208> all_channels() {
    // Slots that no piece fills are recognised below by their id, so a default Channel has to
    // carry no_channel there.
    std::array<Channel, 208> by_id;
    // Of two pieces with the same identifier the later one would win. An identifier of 208 or more
    // would not compile, because a constant expression can't index outside the array.
    for (const Section& section : all_sections)
        for (const Piece& piece : section.pieces)
            if (piece.channel.id != no_channel) by_id[piece.channel.id] = piece.channel;
    List<Channel, 208> channels;
    for (const Channel& it : by_id)
        if (it.id != no_channel) channels.push_back(it);
    return channels;
}

} // namespace isp
