#include "chip/devices/isp/stages/warp.h"

#include "arch/saturate.h"
#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "camera/IspEngine/registers/channel.h"
#include "chip/devices/core/refuse.h"
#include "chip/devices/isp/stages/interpolation.h"

#include <cmath>
#include <cstring>

namespace chip::isp {

namespace {

constexpr std::uint32_t strip_channel = 153, grid_from_core = 3, kind_strips = 1, grid_cell = 32;

struct StripHeader {
    std::uint16_t kind;
    std::uint8_t columns, rows;
    std::uint8_t strip_columns, strip_rows; ///< in cells; no rows: half a cell
    std::uint8_t parameters[2];
};

/// x and y have 4 fraction bits; w has 16, and 1 taken off.
struct StripEdge {
    std::int32_t left[3], right[3];
};

} // namespace

std::optional<Picture> warped(const Job& job, Picture input) {
    if (get(job.bank, back_end_scaler::warp::grid_mode) != grid_from_core ||
        !job.is_enabled(strip_channel))
        return {};
    const std::uint32_t channel = map.channels[strip_channel].offset;
    const std::uint32_t address = get(job.bank, dma::linear_address.in(channel));
    const auto fetch = [&](std::size_t offset, void* to, std::size_t bytes) {
        const std::span from = job.coprocessor.memory(address + offset, bytes);
        if (from.empty()) refuse("ISP DMA", channel, "the channel leaves the memory that was lent");
        std::memcpy(to, from.data(), bytes);
    };
    StripHeader header;
    fetch(0, &header, sizeof(header));
    if (header.kind != kind_strips) return {};

    const std::size_t bytes = 4 * std::size_t{get(job.bank, dma::linear_size.in(channel))};
    if (bytes < sizeof(header) + 2 * sizeof(StripEdge) || header.strip_columns == 0)
        refuse("ISP DMA", channel, "the warp has no strip");
    std::vector<StripEdge> edges((bytes - sizeof(header)) / sizeof(StripEdge));
    fetch(sizeof(header), edges.data(), edges.size() * sizeof(StripEdge));

    const double width = header.strip_columns * grid_cell;
    const std::size_t height =
        header.strip_rows != 0 ? header.strip_rows * grid_cell : grid_cell / 2;
    const Point size = get(job.bank, back_end_scaler::scalers[0].source_size);
    return [=](Point at) {
        // The last strip goes on to the picture's end.
        const std::size_t strip = std::min(at.y / height, edges.size() - 2);
        const double across = at.x / width, down = (at.y - 1.0 * strip * height) / height;
        const auto value = [&](std::size_t n) {
            const auto along = [&](const StripEdge& it) {
                return it.left[n] + (1.0 * it.right[n] - it.left[n]) * across;
            };
            return along(edges[strip]) + (along(edges[strip + 1]) - along(edges[strip])) * down;
        };
        const double w = 1 + value(2) / 65536;
        const auto place = [&](std::size_t n) {
            return std::int64_t{arch::saturate<std::int32_t>(std::round(value(n) * 16 / w))} * 256;
        };
        return interpolate(input, size, place(0), place(1));
    };
}

} // namespace chip::isp
