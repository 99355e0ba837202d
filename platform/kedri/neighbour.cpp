/*
 * Maps the page around another processor's register as device memory, with equal physical and
 * virtual addresses.
 */
#include "platform/kedri/neighbour.h"

#include "pellum/hardware/CMMU.h"

bool kedri::neighbour::map_doorbell(std::uint32_t address) {
    constexpr std::uint32_t window = 0xf0000000, window_size = 0x0ff00000;
    // An offset such as 0x1000 becomes 0xf0001000, while a full address stays as it is. The
    // subtraction below then can't wrap.
    address |= window;
    if (address - window >= window_size || address % sizeof(std::uint32_t) != 0) return false;
    const std::size_t size = CMMU::WiringPageSize();
    const std::uint64_t page = address / size * size;
    return MMUReconfigure({.physical = page,
                           .virtualBase = page,
                           .length = size,
                           .executable = false,
                           .blockMappable = false,
                           .attributes = ARM_MEMORY_DEVICE}) == 0;
}
