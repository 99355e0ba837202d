/*
 * Programs the phase-pixel stage by writing an already computed configuration into registers at
 * baseAddr_. Bypass and black level can be changed on their own. The full setup writes levels,
 * control, grid and patterns first and the gain table last, and leaves that table out when the
 * configuration bypasses the stage.
 */
#include "camera/drivers/PDP/CPDPDrvFiske.h"

#include "camera/IspEngine/registers/blocks/phase_pixels.h"
#include "camera/IspEngine/registers/map.h"
#include "camera/drivers/RegisterBlock.h"
#include "pellum/check.h"

void CPDPDrvFiske::PDPBypass(bool on) {
    set(RegisterBlock(baseAddr_), isp::phase_pixels::bypass(on));
}

void CPDPDrvFiske::PDPSetParams(const PDAF::ISP::PDP& config, std::int32_t offsetX,
                                std::int32_t offsetY) {
    using namespace isp::phase_pixels;
    PELLUM_CHECK(PRE, (offsetX % 2) == 0);
    PELLUM_CHECK(PRE, (offsetY % 2) == 0);
    const RegisterBlock registers(baseAddr_);
    registers.write(black_level_in.offset, config.blackLevelIn);
    registers.write(black_level_out.offset, config.blackLevelOut);
    set(registers, control(config.control), aux_offset(config.auxOffset), aux_max(config.auxMax),
        aux_limit(config.auxLimit), aux_pair(config.auxPair), grid_step_x(config.gridStepX),
        grid_step_y(config.gridStepY), grid_start(config.gridStart));
    for (std::uint32_t i = 0; i < pattern_count; ++i) {
        // The start packs x and y in one word, so they are taken apart, moved and packed again;
        // adding an offset to the word itself could carry from one into the other.
        const std::uint32_t start = config.patternStart[i];
        set(registers, pattern_config[i](config.patternConfig[i]),
            whole(pattern_start[i](pattern_start.x.of(start) + offsetX,
                                   pattern_start.y.of(start) + offsetY)),
            pattern_size[i](config.patternCount[i]));
    }

    // The table is more than half of all that the statistics write between two frames.
    if (bypass.of(config.control)) return;
    constexpr isp::Table table = gain_table(0, 0);
    constexpr std::uint32_t page = 1024;
    for (std::uint32_t i = 0; i < table.entries; ++i) {
        // The port takes the page address once per page, and the data port the entries that
        // follow. At i = 2 * page_entries the value written is 2 * 1024 = 2048.
        if (i % table.page_entries == 0) registers.write(table.port, i / table.page_entries * page);
        registers.write(table.port + isp::port::data, config.gainTable[i]);
    }
}

// The level is widened to int before it is negated, so 64 goes in as -64 and out as 64.
void CPDPDrvFiske::PDPSetBlackLevel(std::uint16_t level) {
    set(RegisterBlock(baseAddr_), isp::phase_pixels::black_level_in(-level),
        isp::phase_pixels::black_level_out(level));
}
