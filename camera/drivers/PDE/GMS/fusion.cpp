/*
 * Fills the holes of the projector's map with the pair's values, in place and eight at a time.
 */
#include "camera/drivers/PDE/GMS/fusion.h"

#include <algorithm>
#include <cstring>

bool fuse_disparities(const DisparityMaps& maps, std::size_t width, std::size_t height) {
    using Group [[gnu::vector_size(16)]] = std::uint16_t;
    constexpr std::uint16_t invalid = 0x1FFF;
    const std::size_t groups = (width + 7) / 8, row = groups * sizeof(Group);
    if (groups == 0 || height == 0) return true;
    // The last row needs no full stride. A width of 10 takes two groups, 32 bytes.
    if (row > maps.stride ||
        (height - 1) * maps.stride + row > std::min(maps.projector.size(), maps.pair.size()))
        return false;
    for (std::size_t y = 0; y < height; ++y) {
        std::byte* to = maps.projector.data() + y * maps.stride;
        const std::byte* from = maps.pair.data() + y * maps.stride;
        for (std::size_t i = 0; i < groups; ++i, to += sizeof(Group), from += sizeof(Group)) {
            Group projector, pair;
            std::memcpy(&projector, to, sizeof(Group));
            std::memcpy(&pair, from, sizeof(Group));
            // The comparison gives a mask for each of the eight values, so each is chosen by
            // itself, without a branch.
            projector = projector == invalid ? pair : projector;
            std::memcpy(to, &projector, sizeof(Group));
        }
    }
    return true;
}
