// The rear cameras' pair. Its registers are a list: only where the depth map lies is computed.
#include "camera/drivers/PDE/RegsUpdate.h"

#include "camera/drivers/PDE/engine_registers.h"
#include "camera/drivers/PDE/register_settings.h"

#include <algorithm>

namespace {

// clang-format off

// STAND-IN: the vendor's list has four thousand registers. Here are those whose values are known; the
// others get 0, or what they have after a reset and the chip's defaults.
constexpr TarsaSetting pair_registers[] = {
    {0x00000, 0}, {0x0003C, 0, 2}, {0x00074, 1, 2}, {0x000B0, 0x01E00280}, {0x000C4, 0x01E002A0},

    {0x01000, 0x40000001, 2, 0x1000}, {0x01024, 0x000EF800, 2, 0x1000},
    {0x01038, 0x40000000, 2, 0x1000}, {0x01048, 0x40000000, 2, 0x1000},
    {0x0100C, 0x000EFA7F}, {0x0200C, 0x000EFA9F}, {0x01010, 0x001DF27F}, {0x02010, 0x001DF29F},
    {0x04000, 0, 10, 0x800},

    {0x09040, 0x26011C01}, {0x090B0, 0x01380000}, {0x090B4, 0x00E80000}, {0x090B8, 0x00EF013F},
    {0x090C4, 0x01DF0000}, {0x09268, 0x00EF0000}, {0x091C0, 0x00000032, 16}, {0x09200, 0, 16},

    {0x10000, 1}, {0x10008, 0x0001E000, 2, 0x18}, {0x10010, 0x001DE000, 2, 0x18},
    {0x10018, 0x00022000, 2, 0x18}, {0x10034, 0x00000400, 4}, {0x10054, 0x03F7FFC0, 2},
    {0x15020, 0x012C0014, 2, 8}, {0x15024, 0x00DC0014, 2, 8},

    {0x17008, 0x00EF013F}, {0x18000, 0x010C0804}, {0x18004, 0x1C181410},
    {0x19000, 0x00007023}, {0x19008, 0x00EF013F}, {0x1903C, 0x0074009C}, {0x19040, 0x076C0744},
    {0x19044, 0x009400BC}, {0x19048, 0x00000400, 2}, {0x19058, 0x00003C00}, {0x19060, 0x0007B400},
    {0x19068, 0x00004C00}, {0x1906C, 0x00000400, 2},

    {0x1A000, 0x00000725}, {0x1A028, 2}, {0x1A07C, 0x00000725}, {0x1A080, 0, 2}, {0x1A0AC, 2},
    {0x1A164, 0x01001F40},
    {0x1B00C, 0x00000021}, {0x1B01C, 0x2201FF7C}, {0x1B02C, 0x00000030}, {0x1B038, 0x012CB1D1},

    {0x1E000, 1}, {0x1E004, 0x00000036}, {0x1E040, 1, 2, 0x28}, {0x1E04C, 0x00000100, 2, 0x28},
    {0x1E050, 0x00A00000}, {0x1E078, 0x01400000}, {0x1E054, 0x00000380, 2, 0x28},
    {0x1E05C, 0x01E00280}, {0x1E084, 0x01E002A0},

    // Channels 1, 2, 5, 8, 9 and 10.
    {0x1F070, 1, 2, 0x30}, {0x1F130, 1}, {0x1F1C0, 1, 3, 0x30}, {0x1F22C, 1},
    {0x1F084, 0x02800000}, {0x1F0B4, 0x04600000}, {0x1F144, 0x03C00000}, {0x1F1D4, 0x01E00000},
    {0x1F204, 0x05000000}, {0x1F234, 0x05A00000},
    {0x1F088, 0x00000280}, {0x1F0B8, 0x00000140}, {0x1F148, 0x0000FA00},
    {0x1F1D8, 0x00000280, 2, 0x30}, {0x1F238, 0x00000140},
    {0x1F090, 0x00F00140}, {0x1F0C0, 0x00F000A0}, {0x1F150, 0x00011F40},
    {0x1F1E0, 0x00F00140, 2, 0x30}, {0x1F240, 0x00F000A0},
};

/// For pictures that are wider than 3:2.
constexpr TarsaSetting wide_pair_registers[] = {
    {0x000B0, 0x01680280}, {0x000C4, 0x016802A0},
    {0x0100C, 0x000B3A7F}, {0x01010, 0x0016727F}, {0x01024, 0x000B3800},
    {0x0200C, 0x000B3A9F}, {0x02010, 0x0016729F}, {0x02024, 0x000B3800},
    {0x09040, 0x26011401}, {0x090B4, 0x00AC0000}, {0x090B8, 0x00B3013F}, {0x090C4, 0x01670000},
    {0x09268, 0x00B30000},
    {0x10008, 0x00016800, 2, 0x18}, {0x10010, 0x001E5800, 2, 0x18}, {0x10018, 0x0001A800, 2, 0x18},
    {0x15024, 0x00A00014, 2, 8},
    {0x17008, 0x00B3013F}, {0x19040, 0x078A0744}, {0x19044, 0x007600BC}, {0x19060, 0x0007C300},
    {0x19068, 0x00003D00},
    {0x1E05C, 0x01680280}, {0x1E084, 0x016802A0},
    {0x1F090, 0x00B40140}, {0x1F1E0, 0x00B40140, 2, 0x30}, {0x1F0C0, 0x00B400A0},
    {0x1F240, 0x00B400A0},
};

// STAND-INS, too: what the lists for tone maps have beside the one above.
constexpr TarsaWord matching_registers[] = {
    {0x1F300, 0x00F000A0},
};
/// The pictures aren't read again, but three planes that the first pass has written.
constexpr TarsaWord refining_registers[] = {
    {0x00080, 0x0000000F},
    {0x000EC, 0x00F00140}, {0x00100, 0x00F00140}, {0x00114, 0x00F000A0},
    {0x01010, 0x002FF3FF},
    {0x1E040, 0}, {0x1E068, 0},
    {0x1E0B8, 1}, {0x1E0E0, 1}, {0x1E108, 1},
    {0x1E0D4, 0x00F00140}, {0x1E0FC, 0x00F00140}, {0x1E124, 0x00F000A0},
    {0x1F300, 0x00F000A0},
};

// clang-format on

/// STAND-IN, like the list: how the pictures relate when the cameras are aligned. What is far away
/// has the same place in both. The nearer a surface is, the further right the wide one shows it.
void relate_pictures(tarsaRegs_t* image) {
    constexpr double first = -56, farthest = -40, nearest = 55; // columns to the right
    constexpr double infinity = 58.95;                          // as a normalised disparity
    constexpr std::uint32_t rows = 8;                           // to each side
    image->put({{TARSA_SHIFT, {0, 12}, fixed(first)},
                {TARSA_SHIFT, {16, 11}, 0},
                {TARSA_RG + tarsa::match::prediction_use, {27, 2}, 3},
                {TARSA_PREDICTION + 0x10, {8, 8}, rows}});
    for (const auto& [map, columns] : {std::pair(tarsa::prediction::planes[0], nearest),
                                       {tarsa::prediction::planes[1], farthest}})
        image->put({{map + 0x00, whole_word, fixed(1, 19)},
                    {map + 0x08, {0, 22}, fixed(columns - first, 8)},
                    {map + 0x10, whole_word, fixed(1, 19)},
                    {map + 0x20, {0, 24}, fixed(1, 22)}},
                   TARSA_PREDICTION);
    image->put({{TARSA_DXC + tarsa::disparity::secondary_corner, {0, 20}, fixed(first - 0.5, 8)},
                {TARSA_DXC + tarsa::disparity::primary_corner, {0, 20}, 0},
                {TARSA_DXC + tarsa::disparity::most, {0, 21}, fixed(infinity, 10)},
                {TARSA_RGS_0, {0}, 0}}); // the map shows what the tele camera sees
    image->at(TARSA_S2D + tarsa::distance::offset) = fixed(0.02, 29);
    for (const std::uint32_t again : {0x0B8, 0x114})
        image->put({again, {0, 24}, fixed(1, 22)}, TARSA_RGS_1);
}

void RegsUpdate_RearSdofQ5x(tarsaRegs_t* image) {
    // The list leaves nothing of what a build for the projector has computed.
    tarsaResetValues(image);
    PresetVelmo(image);
    apply(*image, pair_registers);
    for (std::uint32_t table = 0x09300; table < 0x09400; table += 0x40)
        for (std::uint32_t i = 0; i < 16; ++i)
            image->at(table + 4 * i) = (2 * i + 1) * 0x100;
    relate_pictures(image);
}

/// Shows the part that is matched as large as it must be to fill the depth map.
void RegsUpdate_RearSdofScaleRgs(const PCEDepthConfig& config, tarsaRegs_t* image) {
    constexpr arch::Field first = {0, 10}, last = {16, 10};
    const double sizes[] = {config.depthWidth, config.depthHeight};
    const double colors[] = {double(config.colorWidth), double(config.colorHeight)};
    std::int32_t begin[2], count[2];
    double scales[2];
    for (std::uint32_t axis = 0; axis < 2; ++axis) {
        const std::uint32_t window = image->at(TARSA_RG_ROI_X + 4 * axis);
        begin[axis] = first.signed_of(window);
        count[axis] = 8 - begin[axis] + last.signed_of(window);
        scales[axis] = sizes[axis] / count[axis];
    }
    const double scale = std::max(scales[0], scales[1]);
    double offsets[2];
    for (int axis = 0; axis < 2; ++axis) {
        const double shown = scales[axis] < scale ? scale * count[axis] : sizes[axis];
        offsets[axis] = (colors[axis] - shown) / 2 + (3.5 - begin[axis]) * scale;
    }

    for (const std::uint32_t again : {0x098, 0x0F4})
        image->put({{0x00, {0, 26}, fixed(scale, 24)},
                    {0x08, {0, 25}, fixed(offsets[0], 12)},
                    {0x10, {0, 26}, fixed(scale, 24)},
                    {0x14, {0, 25}, fixed(offsets[1], 12)}},
                   TARSA_RGS_1 + again);
    const std::uint32_t centre[] = {fixed(count[0] / 2), fixed(count[1] / 2)};
    for (std::uint32_t word = 0x02C; word <= 0x038; word += 4)
        image->put({{word, {0, 11}, centre[0]}, {word, {16, 11}, centre[1]}}, TARSA_RGS_1);
    for (std::uint32_t group = 0; group < 8; ++group)
        image->put({0x214 + 0x20 * group, {0, 23}, fixed(scale, 17)}, TARSA_RGS_1);
    const std::uint32_t width = config.colorWidth, height = config.colorHeight;
    image->put({{0x000, {0, 3}, 3},
                {0x008, {0, 10}, width - 1},
                {0x008, {16, 10}, height - 1},
                {0x03C, {0, 10}, centre[0]},
                {0x03C, {16, 10}, centre[1]},
                {0x054, {0, 18}, width / 2},
                {0x058, {0, 18}, height / 2},
                {0x090, {0, 11}, 0x7F6},
                {0x090, {16, 11}, width + 9}},
               TARSA_RGS_1);
}

} // namespace

void RegsUpdate::ProduceRearSDoFConfig() {
    RegsUpdate_RearSdofQ5x(&regs_);
    if (config_->depthPreset == 15) apply(regs_, wide_pair_registers);
    RegsUpdate_RearSdofScaleRgs(*config_, &regs_);
}

std::span<const TarsaWord> RegsUpdate::CreateToneRegisters(bool refines) {
    RegsUpdate_RearSdofQ5x(&regs_);
    if (refines) return refining_registers;
    return matching_registers;
}
