#pragma once
// The statistics filter's commands as algorithm control takes them for one of the engine's two
// pipes: by numbers of its own, with a channel in front, and with the pipe among the arguments.

#include "camera/filters/AlgoControl/CAlgoControlCommands.h"

namespace algo_command {

struct StatRow {
    std::uint8_t opcode, filtersOpcode; ///< the second is a festat_command
    bool asks;                          ///< one of the two answers; a setting reaches both
    std::uint8_t size, pipe;            ///< of the record, and the pipe's place in it
    struct Argument {
        std::uint8_t size, place, filtersPlace;
    } arguments[8] = {};

    void FromFilters(std::byte* record, const std::byte* filtersRecord) const {
        for (const auto& [bytes, here, there] : arguments)
            std::memcpy(record + here, filtersRecord + there, bytes);
    }
    void ToFilters(const std::byte* record, std::byte* filtersRecord) const {
        for (const auto& [bytes, here, there] : arguments)
            std::memcpy(filtersRecord + there, record + here, bytes);
    }
};

namespace detail {

template <bool asks, bool pipeFirst, typename... Arguments>
constexpr StatRow row(std::uint8_t opcode, const festat_command::Command<Arguments...>& filters) {
    using There = festat_command::Command<Arguments...>;
    using Here = std::conditional_t<pipeFirst, Command<std::uint8_t, Arguments...>,
                                    Command<Arguments..., std::uint8_t>>;
    constexpr std::size_t count = sizeof...(Arguments);
    constexpr std::array<std::size_t, count> sizes = {sizeof(camera::detail::Value<Arguments>)...};
    const auto byte = [](std::size_t value) { return static_cast<std::uint8_t>(value); };
    StatRow row = {opcode, byte(std::size_t(filters.opcode)), asks, byte(Here::size),
                   byte(Here::layout.place[pipeFirst ? 0 : count])};
    for (std::size_t i = 0; i < count; ++i)
        row.arguments[i] = {byte(sizes[i]), byte(Here::layout.place[i + pipeFirst]),
                            byte(There::layout.place[i])};
    return row;
}

constexpr auto rows() {
    namespace from = festat_command;
    const auto set = [](auto opcode, const auto& it) { return row<false, false>(opcode, it); };
    const auto ask = [](auto opcode, const auto& it) { return row<true, false>(opcode, it); };
    const auto with_pipe_first = [](auto opcode, const auto& it) {
        return row<false, true>(opcode, it);
    };
    return std::array{
        set(103, from::AEWindowSet),
        ask(104, from::AEWindowGet),
        set(105, from::AEWindowEnable),
        set(106, from::AEPixelThresholdSet),
        set(107, from::AFWindowSet),
        ask(108, from::AFWindowGet),
        set(109, from::AFWindowEnable),
        set(110, from::AFWindowsSet),
        set(111, from::AFPixelThresholdSet),
        set(112, from::AWBWindowSet),
        ask(113, from::AWBWindowGet),
        set(114, from::AWBWindowEnable),
        set(115, from::DPRConfig),
        set(116, from::ComponentEnable),
        set(117, from::ComponentRegionSet),
        ask(118, from::ComponentRegionGet),
        set(119, from::AWBAEPixelFilterSel),
        set(120, from::TilePixelFilterSel),
        set(121, from::TileIntervalSet),
        ask(122, from::ConfigGet),
        set(123, from::LSCConfig),
        set(124, from::PixelFilterConfig),
        set(125, from::BLCConfig),
        set(126, from::IBLCConfig),
        set(127, from::AFIBLCConfig),
        set(128, from::CSCConfigSet),
        ask(129, from::CSCConfigGet),
        set(130, from::CSC2ConfigSet),
        ask(131, from::CSC2ConfigGet),
        set(132, from::ColorHistConfigSet),
        ask(133, from::ColorHistConfigGet),
        set(134, from::CSCGammaSet),
        set(135, from::Hist0ConfigSet),
        ask(136, from::Hist0ConfigGet),
        set(137, from::Hist1ConfigSet),
        ask(138, from::Hist1ConfigGet),
        set(139, from::StatPixelOutputConfig),
        set(140, from::InputSizeConfig),
        set(141, from::ColorHistCapture),
        set(142, from::AF4FDWindowSet),
        set(143, from::CropScaleWindowSet),
        set(144, from::AF2DFilterCoefSet),
        ask(145, from::AF2DFilterCoefGet),
        set(146, from::ThumbnailConfigSet),
        set(147, from::ThumbnailDownsampleSet),
        set(148, from::LocalhistConfigSet),
        set(149, from::AFHorzFiltCoefSet),
        set(150, from::AFHorzFiltEnableSet),
        set(151, from::AFHorzFiltSumModeSet),
        set(152, from::AFHorzFiltThdSet),
        set(153, from::AFWindow4BracketCaptureSet),
        set(154, from::FPNSConfigSet),
        set(155, from::FPNSSizeSet),
        set(156, from::LocalHistMetaDataEnable),
        set(157, from::SlinMemSet),
        set(158, from::AFFloatingWindowSet),
        set(159, from::OutputStatsConfig),
        set(160, from::DecimationConfig),
        set(161, from::AF4FDEnableSet),
        set(162, from::DecimationClipPreserveSet),
        set(163, from::AFBayerYSumModeSet),
        set(164, from::AFSumEnableSet),
        set(165, from::AFSum2EnableSet),
        set(166, from::AFCountValidPixEnableSet),
        set(167, from::AFCamYSumModeSet),
        set(168, from::AFCamYOutputFunctionSet),
        set(169, from::AFBayerYOutputFunctionSet),
        set(170, from::AFWindow4BracketCaptureConfigured),
        set(171, from::PDPInfoSet),
        with_pipe_first(173, from::StatZoomUpdate),
        set(174, from::RawAvgModeEnable),
        with_pipe_first(175, from::TileSetup),
        with_pipe_first(176, from::AFTileSetup),
        set(194, from::AF4FDSourceSet),
        set(195, from::AF4FDSourceGet),
    };
}

} // namespace detail

inline constexpr auto stat_rows = detail::rows();

/// Null: only the statistics filter has that command.
constexpr const StatRow* stat_row_of(std::int32_t filtersOpcode) {
    const auto row = std::ranges::find(stat_rows, filtersOpcode, &StatRow::filtersOpcode);
    return row != stat_rows.end() ? &*row : nullptr;
}

} // namespace algo_command
