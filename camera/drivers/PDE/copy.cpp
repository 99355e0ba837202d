/*
 * Carries a prepared register image into the window, block by block as two tables list them: one
 * for the whole engine, one for a change of the crop alone. Within a block the words go over in
 * ascending order, and the data cache over it is written back before the next block begins. Words
 * outside the listed blocks keep what the window holds.
 */
#include "camera/drivers/PDE/tarsa_registers.h"

#include "camera/drivers/RegisterBlock.h"
#include "rtxc/arm.h"

#include <span>

namespace {

struct Unit {
    std::uint32_t offset, size;
    // Repeated blocks begin `stride` bytes apart: {TARSA_UNITS, 112, 10, 0x800} copies 112 bytes
    // at 0, 0x800 and so on up to 0x4800, and skips the gaps between.
    std::uint32_t count = 1, stride = 0;
    bool channel = false; ///< keeps two words
};

constexpr Unit whole_image[] = {
    {TARSA_SCALER_0, 608},
    {TARSA_FILTER_0, 588},
    {TARSA_SCALER_1, 608},
    {TARSA_FILTER_1, 588},
    {TARSA_RG, 1024},
    {TARSA_DSC, 12336},
    {TARSA_DXC, 128},
    {TARSA_RGS_0, 2224},
    {TARSA_RGS_1, 2224},
    {TARSA_GMS, 68},
    {TARSA_UNITS, 112, 10, 0x800},
    {0x1B000, 92},
    {0x18000, 8},
    {TARSA_PREDICTION, 1280},
    {0x00000, 144},
    {TARSA_READ_SIZE_0, 20},
    {TARSA_READ_SIZE_1, 20},
    {0x0013C, 36},
    {0x00160, 36},
    {0x1A000, 396},
    {0x1C000, 48, 3, 0x800},
    {0x1E000, 16},
    {TARSA_READ_CHANNELS, 40, 2, 40, true},
    {TARSA_WRITE_CHANNELS, 48, 12, 48, true},
};
constexpr Unit crop[] = {{TARSA_RGS_1, 2224}, {TARSA_PSB, 112}};

void copy(const RegisterBlock& window, const tarsaRegs_t& image, std::uint32_t begin,
          std::uint32_t size, bool is_channel) {
    // The loop below overwrites the whole block, these two words included, so the window's own
    // values have to be read before it and put back after it.
    const std::uint32_t kept[] = {begin + 4, begin + 8};
    std::uint32_t words[] = {0, 0};
    if (is_channel)
        for (unsigned i = 0; i < 2; ++i)
            words[i] = window.read(kept[i]);
    for (std::uint32_t at = begin; at < begin + size; at += 4)
        window.write(at, image.at(at));
    if (is_channel)
        for (unsigned i = 0; i < 2; ++i)
            window.write(kept[i], words[i]);
}

} // namespace

void tarsaRegs_memcpy(tarsaRegs_t* window, const tarsaRegs_t* image, bool cropOnly) {
    for (const Unit& unit : cropOnly ? std::span<const Unit>(crop) : whole_image)
        for (std::uint32_t i = 0; i < unit.count; ++i) {
            const std::uint32_t begin = unit.offset + i * unit.stride;
            copy(RegisterBlock(window), *image, begin, unit.size, unit.channel);
            WriteBackDataCacheRange(&window->at(begin), unit.size);
        }
}
