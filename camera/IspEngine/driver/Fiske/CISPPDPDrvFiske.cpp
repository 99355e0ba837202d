#include "camera/IspEngine/driver/Fiske/CISPPDPDrvFiske.h"

#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/phase_pixels.h"

namespace phase_pixels = isp::phase_pixels;

int CISPPDPDrvFiske::Standby(bool) { return 0; }

void CISPPDPDrvFiske::PDPBypass(bool bypass) { set(regs_, phase_pixels::bypass(bypass)); }

bool CISPPDPDrvFiske::IsPDPBypass() { return get(regs_, phase_pixels::bypass); }

int CISPPDPDrvFiske::PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) {
    pdp.Gen(sensor, input);
    return PDPSetParams(pdp, 0, 0);
}

int CISPPDPDrvFiske::PDPSetParams(const PDAF::ISP::PDP& params, std::int32_t offsetX, std::int32_t offsetY) {
    using namespace phase_pixels;
    PELLUM_CHECK(PRE, (offsetX % 2) == 0);
    PELLUM_CHECK(PRE, (offsetY % 2) == 0);
    set(regs_, control(params.control));
    for (std::uint32_t i = 0; i < pattern_count; ++i) {
        const std::uint32_t start = params.patternStart[i];
        set(regs_, pattern_config[i](params.patternConfig[i]),
            pattern_start[i](pattern_start.x.of(start) + static_cast<std::uint32_t>(offsetX), pattern_start.y.of(start) + static_cast<std::uint32_t>(offsetY)),
            pattern_size[i](params.patternCount[i]));
    }
    regs_.WriteReg(black_level_in.offset, params.blackLevelIn);
    regs_.WriteReg(black_level_out.offset, params.blackLevelOut);
    set(regs_, aux_offset(params.auxOffset), aux_max(params.auxMax), aux_limit(params.auxLimit), aux_pair(params.auxPair),
        grid_step_x(params.gridStepX), grid_step_y(params.gridStepY), grid_start(params.gridStart));

    const int table = isp::map.table_at(gain_table(0, regs_.Offset()).port);
    PELLUM_CHECK_TEXT(ASSERT, "0", table >= 0 && isp::map.tables[table].pageEntries != 0);
    return blocks::write_table(regs_, table, params.gainTable);
}

void CISPPDPDrvFiske::PDPSetBlackLevel(std::int16_t level) { set(regs_, phase_pixels::black_level_in(-level), phase_pixels::black_level_out(level)); }
