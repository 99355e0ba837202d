#include "camera/IspEngine/driver/Fiske/CISPGOCDrvFiske.h"

#include "camera/IspEngine/registers/stage_access.h"

void CISPGOCDrvFiske::ForColours(eColorChannel channel, auto change) const {
    for (std::uint32_t colour = 0; colour < stage_.colours; ++colour)
        if (channel == colour || channel == COLOR_CHANNEL_ALL) change(colour);
}

void CISPGOCDrvFiske::Enable(bool on) { set(regs_, stage_.bypass(!on)); }

void CISPGOCDrvFiske::RegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX, std::uint16_t endY) { set_region(regs_, stage_.region, startX, startY, endX, endY); }

void CISPGOCDrvFiske::RegionGet(sBTRect* rect) { PELLUM_CHECK(PRE, rect != 0); *rect = get_region(regs_, stage_.region); }

void CISPGOCDrvFiske::GainSet(eColorChannel channel, std::uint16_t gain) { ForColours(channel, [&](std::uint32_t it) { set(regs_, whole(stage_.gain[it](gain))); }); }

void CISPGOCDrvFiske::GainShiftSet(eColorChannel channel, std::uint16_t shift) { ForColours(channel, [&](std::uint32_t it) { set(regs_, stage_.shift[it](shift)); }); }

void CISPGOCDrvFiske::GainGet(std::uint16_t* gains) { get_row(regs_, stage_.gain, gains, stage_.colours); }

void CISPGOCDrvFiske::OffsetsSet(eColorChannel channel, std::uint32_t first, std::uint32_t second) {
    ForColours(channel, [&](std::uint32_t it) {
        set(regs_, whole(stage_.first_offset[it](static_cast<std::int32_t>(first))), whole(stage_.second_offset[it](static_cast<std::int32_t>(second))));
    });
}

void CISPGOCDrvFiske::ClipsSet(eColorChannel channel, std::uint32_t low, std::uint32_t high) {
    ForColours(channel, [&](std::uint32_t it) {
        set(regs_, whole(stage_.clip_min[it](static_cast<std::int32_t>(low))), whole(stage_.clip_max[it](high)));
    });
}

std::uint32_t CISPGOCDrvFiske::GetLowCount(eColorChannel channel) { return get(regs_, stage_.low_count[channel]); }

std::uint32_t CISPGOCDrvFiske::GetHighCount(eColorChannel channel) { return get(regs_, stage_.high_count[channel]); }
