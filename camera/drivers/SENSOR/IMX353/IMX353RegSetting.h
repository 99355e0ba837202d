#pragma once
// The IMX353's modes, and which register tables load them.

#include "camera/drivers/SENSOR/IMX343/IMX343RegSetting.h"

#include <algorithm>

namespace imx353 {

inline constexpr std::size_t SENSORIMX353_MAX = 10;
inline constexpr std::size_t sifr_mode = 9;

/// The IMX343's modes, and one with two exposures.
constexpr auto with_sifr(const std::array<sSensorModeConfig, sifr_mode>& others) {
    std::array<sSensorModeConfig, SENSORIMX353_MAX> modes = {};
    std::ranges::copy(others, modes.begin());
    modes[sifr_mode] = imx::make_modes(imx343::shared(0, others[0].pixClk),
                                       std::span(imx343::shapes).subspan(sifr_mode),
                                       {{0x1DFD, 768, 4128, 6396}})[0];
    modes[sifr_mode].index = sifr_mode;
    return imx::with_id(modes, 0x353);
}

inline constexpr auto IMX353_Configs = [] {
    auto modes = with_sifr(imx343::IMX343_Configs);
    modes[8].frameLength = 6028;
    return modes;
}();
inline constexpr auto IMX353_ES2_Configs = with_sifr(imx343::IMX343_ES2_Configs);
inline constexpr auto IMX353_ES2_198_Configs = [] {
    auto modes = with_sifr(imx343::IMX343_ES2_198_Configs);
    modes[6].height = 6048;
    modes[7].height = 4752;
    return modes;
}();

inline constexpr auto& IMX353_Readout_Position = imx343::readout;
inline constexpr auto es1 = IMX_MODE_TABLE(IMX353_Configs, IMX353_Readout_Position);
inline constexpr auto es2 = IMX_MODE_TABLE(IMX353_ES2_Configs, IMX353_Readout_Position);
inline constexpr auto es2_198 = IMX_MODE_TABLE(IMX353_ES2_198_Configs, IMX353_Readout_Position);

inline constexpr std::uint32_t GC_VERSION = 0x00'09'09, GD_VERSION = 0x00'09'09;
inline constexpr std::uint32_t GC_ES2_VERSION_P3 = 0x03'04'00, GC_ES2_198_VERSION_P3 = 0x03'04'02;
inline constexpr std::uint32_t GD_ES2_VERSION = 0x02'07'00, GD_ES2_198_VERSION = 0x02'07'02;
inline constexpr std::uint32_t GD_ES2_VERSION_P3 = 0x03'02'00, GD_ES2_198_VERSION_P3 = 0x03'02'02;

using imx343::Tables;

/// ES1 has no table for its last mode.
inline constexpr auto early = sSensorRegCfgPtrs::alike(es1, 549, sifr_mode, 105);
inline constexpr Tables GC = {"GC ES1 Sensor", early, GC_VERSION};
inline constexpr Tables GD = {"GD ES1 Sensor", early, GD_VERSION};

inline constexpr auto slow = sSensorRegCfgPtrs::alike(es2_198, 388, SENSORIMX353_MAX, 289);
inline constexpr auto fast = sSensorRegCfgPtrs::alike(es2, 388, SENSORIMX353_MAX, 289);

// By pixel-clock configuration. Y is fab 3, N any other; project GC always has its patch.
// clang-format off
inline constexpr Tables GCY[] = {{"GCY 198 ES2 Sensor", slow, 0, GC_ES2_198_VERSION_P3, 16},
                                 {"GCY ES2 Sensor",     fast, 0, GC_ES2_VERSION_P3,     16}};
inline constexpr Tables GCN[] = {{"GCN 198 ES2 Sensor", slow, 0, GC_ES2_198_VERSION_P3, 16},
                                 {"GCN ES2 Sensor",     fast, 0, GC_ES2_VERSION_P3,     16}};
inline constexpr Tables GDY[] = {{"GDY ES2 Sensor", slow, GD_ES2_198_VERSION, GD_ES2_198_VERSION_P3, 15},
                                 {"GDY ES2 Sensor", fast, GD_ES2_VERSION,     GD_ES2_VERSION_P3,     15}};
inline constexpr Tables GDN[] = {{"GDN ES2 Sensor", slow, GD_ES2_198_VERSION, GD_ES2_198_VERSION_P3, 15},
                                 {"GDN ES2 Sensor", fast, GD_ES2_VERSION,     GD_ES2_VERSION_P3,     15}};
inline constexpr Tables GD_PSRR[] = {{"GDY ES2 Sensor PSRR PRQ", slow, 0, GD_ES2_VERSION_P3, 15},
                                     {"GDY ES2 Sensor PSRR PRQ", fast, 0, GD_ES2_VERSION_P3, 15}};
// clang-format on

} // namespace imx353
