/*
 * Builds a picture whose points are looked up at displaced places in the input. `warped` reads a
 * header through the strip channel, and its kind selects either a lens table, handled by
 * `straightened`, or a list of strip edges, between which places are interpolated. Both ways end
 * in `interpolate` with places of 16 fraction bits. The tables are copied into the returned
 * function, so it doesn't depend on the buffer afterwards.
 */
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

constexpr std::uint32_t strip_channel = 153, grid_from_core = 3, grid_cell = 32;
constexpr std::uint32_t kind_strips = 1, kind_lens = 6;

// This and the two structures below are filled by copying bytes from memory, so the order and
// width of their fields are the buffer's format.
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

/// A lens's distortion: by how much further out each point is to be looked for.
struct LensTable {
    StripHeader header;
    std::int32_t centre[2]; ///< this and the corners with 4 fraction bits
    std::uint16_t spacing;
    std::uint8_t radius_scale, shift;
    std::int16_t offsets[256]; ///< 8 fraction bits
    std::uint32_t corners[4][2];
};

/// The offsets reach to the corners of a picture of 4,080, 2,040 or 1,020 pixels' radius. The
/// buffer doesn't say which, so this model goes by the picture's size.
double offset_spacing(Point size) {
    // Half the diagonal: 1920 by 1080 has a radius of about 1101, hence a spacing of 8.
    const double radius = std::hypot(size.x, size.y) / 2;
    return radius <= 1020 ? 4 : radius <= 2040 ? 8 : 16;
}

Picture straightened(const LensTable& table, Point size, Picture input) {
    const double spacing = offset_spacing(size);
    const auto offset_at = [=](double radius) {
        // Stopping short of 255 keeps `i + 1` within the 256 offsets; points further out use
        // practically the last one.
        const double place = std::min(radius / spacing, 254.999);
        const auto i = static_cast<std::size_t>(place);
        return std::lerp(table.offsets[i], table.offsets[i + 1], place - static_cast<double>(i)) /
               256;
    };
    return [=](Point at) {
        const auto from_centre = [&](std::size_t axis, std::int32_t place, unsigned cells,
                                     std::size_t far_corner) {
            // Maps the grid's extent onto the span between two corners: corner 1 ends the
            // horizontal axis, corner 2 the vertical one. The result is in pixels from the centre.
            const double first = table.corners[0][axis], last = table.corners[far_corner][axis];
            const double part = 1.0 * place / (cells * grid_cell);
            return (std::lerp(first, last, part) - table.centre[axis]) / 16;
        };
        const double x = from_centre(0, at.x, table.header.columns, 1);
        const double y = from_centre(1, at.y, table.header.rows, 2);
        const double radius = std::hypot(x, y);
        // Scales both axes alike, which moves the point along its radius. At radius 400 an offset
        // of 2 pixels gives 1.005, so x = 300 is looked for at 301.5. The centre itself would
        // divide by zero and stays put.
        const double further = radius > 0 ? 1 + offset_at(radius) / radius : 1;
        const auto place = [&](std::size_t axis, double away) {
            return std::llround((table.centre[axis] / 16.0 + away * further) * 65536);
        };
        return interpolate(input, size, place(0, x), place(1, y));
    };
}

} // namespace

// Answers nothing if the grid mode is a different one, the strip channel is off, or the header's
// kind is neither of the two known here.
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
    const Point size = get(job.bank, back_end_scaler::scalers[0].source_size);
    if (header.kind == kind_lens) {
        LensTable table;
        fetch(0, &table, sizeof(table));
        if (header.columns == 0 || header.rows == 0)
            refuse("ISP DMA", channel, "the lens's table has no grid");
        return straightened(table, size, input);
    }
    if (header.kind != kind_strips) return {};

    // The register counts words of four bytes. A strip needs an edge above and one below; with at
    // least two edges, `edges.size() - 2` can't wrap around. A strip width of zero would become a
    // divisor.
    const std::size_t bytes = 4 * std::size_t{get(job.bank, dma::linear_size.in(channel))};
    if (bytes < sizeof(header) + 2 * sizeof(StripEdge) || header.strip_columns == 0)
        refuse("ISP DMA", channel, "the warp has no strip");
    std::vector<StripEdge> edges((bytes - sizeof(header)) / sizeof(StripEdge));
    fetch(sizeof(header), edges.data(), edges.size() * sizeof(StripEdge));

    const double width = header.strip_columns * grid_cell;
    const std::size_t height =
        header.strip_rows != 0 ? header.strip_rows * grid_cell : grid_cell / 2;
    return [=](Point at) {
        // The last strip goes on to the picture's end.
        const std::size_t strip = std::min(at.y / height, edges.size() - 2);
        // Below the last edge `down` exceeds 1 and the last strip is extrapolated. With three
        // edges and a height of 64, y = 200 falls to strip 1 with `down` = 136 / 64 = 2.125.
        const double across = at.x / width, down = (at.y - 1.0 * strip * height) / height;
        const auto value = [&](std::size_t n) {
            const auto along = [&](const StripEdge& it) {
                return it.left[n] + (1.0 * it.right[n] - it.left[n]) * across;
            };
            return along(edges[strip]) + (along(edges[strip + 1]) - along(edges[strip])) * down;
        };
        // The perspective divisor, with the 1 that was taken off put back.
        const double w = 1 + value(2) / 65536;
        // Rounds to 8 fraction bits, then widens to 16: a value of 160, or 10 pixels, with w = 1
        // gives 2560 and then 655360. A w close to zero makes the quotient huge, which the
        // saturation holds within 32 bits.
        const auto place = [&](std::size_t n) {
            return std::int64_t{arch::saturate<std::int32_t>(std::round(value(n) * 16 / w))} * 256;
        };
        return interpolate(input, size, place(0), place(1));
    };
}

} // namespace chip::isp
