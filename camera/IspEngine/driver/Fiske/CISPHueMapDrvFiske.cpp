#include "camera/IspEngine/driver/Fiske/CISPHueMapDrvFiske.h"

#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/hue_map.h"

namespace hue_map = isp::hue_map;

int CISPHueMapDrvFiske::Reset() { return 0; }

void CISPHueMapDrvFiske::Enable(bool on) { set(regs_, hue_map::on(on)); }

void CISPHueMapDrvFiske::SetSrcSize(std::uint32_t width, std::uint32_t height) {
    // A size that stops the firmware is traced at any level.
    PELLUM_TRACE(width < 32 || width > 1536 ? 200 : debugLevel_, " width=%d", width);
    PELLUM_TRACE(height < 16 || height > 1024 ? 200 : debugLevel_, " height=%d", height);
    PELLUM_CHECK(PRE, width <= 1536 && width >= 32);
    PELLUM_CHECK(PRE, height <= 1024 && height >= 16);
    PELLUM_CHECK(PRE, !(width & 1));
    set(regs_, hue_map::source_size(width, height));
}

void CISPHueMapDrvFiske::Config(float ratio, const float* clips, std::int32_t offset, std::int32_t gain, std::int32_t firstPixel) {
    using blocks::rounded;
    set(regs_, hue_map::options, hue_map::first_pixel(static_cast<std::uint32_t>(firstPixel)), hue_map::components_on(7),
        hue_map::offset(offset), hue_map::gain(gain));
    for (std::uint32_t i = 0; i < 3; ++i)
        set(regs_, hue_map::reciprocal_clips[i](static_cast<std::uint32_t>(rounded<std::int32_t>(1024.0 / clips[i]))),
            hue_map::clips[i](static_cast<std::uint32_t>(rounded<std::int32_t>(clips[i] * 16384.0))));
    set(regs_, hue_map::ratio(static_cast<std::uint32_t>(rounded<std::int32_t>(ratio * 1024.0))));
}

void CISPHueMapDrvFiske::MCConfig(bool on) {
    static constexpr isp::Setting tuning[] = {
        {0x50, 0xFFFF, 0x0490}, {0x54, 0x7FFF7FFF, 0x0CCD0021}, {0x58, 0x1F00FFFF, 0x040050CF}, {0x5C, 0xFFFF, 0x8000},
        {0x60, 0xFF, 0x40}, {0x64, 0x1F00FFFF, 0x4001}, {0x68, 0x7FF, 0x482}, {0x6C, 0xFFFF, 0x39B5}};
    set(regs_, hue_map::motion_on(on ? 0xF : 0), hue_map::motion_range_x(7), hue_map::motion_range_y(7));
    for (const isp::Setting& setting : tuning)
        set(regs_, setting);
}
