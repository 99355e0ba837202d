#include "camera/drivers/FE/CGOCDrvFiske.h"

#include "camera/drivers/FE/stage_region.h"

namespace {

void put_colour(void* base, fe::goc::ByColour registers, eColorChannel channel,
                std::uint32_t value) {
    for (unsigned colour = 0; colour < COLOR_CHANNEL_ALL; ++colour)
        if (channel == colour || channel == COLOR_CHANNEL_ALL)
            fe::FieldBlock(base).put(registers[colour], registers.field, value);
}

std::uint32_t get_colour(void* base, fe::goc::ByColour registers, eColorChannel channel) {
    return registers.field.of(RegisterBlock(base).read(registers[channel]));
}

} // namespace

void CGOCDrvFiske::Enable(bool on) {
    RegisterBlock(baseAddr_).set(fe::stage::control, fe::stage::bypass, !on);
}

void CGOCDrvFiske::RegionSet(unsigned short startX, unsigned short startY, unsigned short endX,
                             unsigned short endY) {
    fe::FieldBlock(baseAddr_).put(fe::stage::region_start, startX, startY);
    fe::FieldBlock(baseAddr_).put(fe::stage::region_end, endX, endY);
}

void CGOCDrvFiske::RegionGet(sBTRect* rect) {
    fe::stage::read_region(fe::FieldBlock(baseAddr_), rect);
}

void CGOCDrvFiske::GainSet(eColorChannel channel, unsigned short gain) {
    put_colour(baseAddr_, fe::goc::gain, channel, gain);
}

void CGOCDrvFiske::OffsetsSet(eColorChannel channel, unsigned int first, unsigned int second) {
    put_colour(baseAddr_, fe::goc::first_offset, channel, first);
    put_colour(baseAddr_, fe::goc::second_offset, channel, second);
}

void CGOCDrvFiske::ClipsSet(eColorChannel channel, unsigned int low, unsigned int high) {
    put_colour(baseAddr_, fe::goc::low_clip, channel, low);
    put_colour(baseAddr_, fe::goc::high_clip, channel, high);
}

std::uint32_t CGOCDrvFiske::GetLowCount(eColorChannel channel) {
    return get_colour(baseAddr_, fe::goc::low_count, channel);
}

std::uint32_t CGOCDrvFiske::GetHighCount(eColorChannel channel) {
    return get_colour(baseAddr_, fe::goc::high_count, channel);
}
