// The memories of sensors that can be read only once they have booted.

#include "chip/devices/calibration/blocks.h"
#include "chip/devices/calibration/images.h"

#include <algorithm>
#include <cmath>

namespace chip::calibration {

namespace {

constexpr Code top_bits = scaled(u8, 1.0 / 32);

/// 24 bits each, with the array's border counted in.
void write_lone_defects(const Sheet& image, std::size_t count_at, std::size_t lone_at,
                        std::span<const StuckPixel> defects) {
    // An entry has x above its low 12 bits: x 100 and y 50 become 108 << 12 | 66, or 0x06C042. So
    // y + 16 must stay below 4096 or it would spill into x.
    image.set(count_at, u16be, static_cast<double>(defects.size()));
    for (const StuckPixel& it : defects) {
        // Entries follow each other without a gap. Behind 3595 an image of 5120 bytes has room for
        // 508 of them, behind 3851 for 423.
        image.set(lone_at, u24be, (it.x + 8) << 12 | (it.y + 16));
        lone_at += 3;
    }
}

/// Nobody can measure a picture's very corners: what stands for them was measured further inside.
/// With 11 rows that is nearly a whole column.
double measured_corner(const Shading& shading, bool below, bool right) {
    constexpr double column = 0.1238, row = 0.099; // from one point to the next
    const int rows = shading.rows, columns = shading.columns;
    // Counts rows and columns inwards from the chosen corner, so that the same weights serve all
    // four.
    const auto at = [&](int fromEdge, int fromSide) -> double {
        const int y = below ? rows - 1 - fromEdge : fromEdge,
                  x = right ? columns - 1 - fromSide : fromSide;
        return shading.grid[static_cast<std::size_t>(y * columns + x)];
    };
    // On a square grid one fraction does for both directions: 0.104 / 0.1238 takes 84 % of the
    // corner point and 16 % of its diagonal neighbour.
    if (rows == columns) return std::lerp(at(1, 1), at(0, 0), 0.104 / column);
    constexpr double aside = 0.0248 / column;
    // Both rows are first blended a fifth of the way towards the side, then the results four
    // fifths of the way towards the edge. The corner point itself thus counts 0.2 * 0.8 = 16 %,
    // and its neighbour along the edge 64 %.
    return std::lerp(std::lerp(at(1, 1), at(1, 0), aside), std::lerp(at(0, 1), at(0, 0), aside),
                     0.0792 / row);
}

} // namespace

Image infrared_image(Module& module) {
    constexpr std::size_t size = 1024, unique_id = 0x0D4, marker = 0x3F7;
    const Shading& shading = module.shading;
    // The number of rows alone tells the early kind, which changes the byte at 0x1C0 below.
    const bool is_early = shading.rows == 11;
    const Sheet::Inventor none;
    Image bytes(size);
    const Sheet image(bytes, none);
    Identity& it = module.identity;
    for (std::size_t i = 0; i < 8; ++i)
        image.set(unique_id + i, u8, static_cast<double>(0x51 + i));
    image.set(0x19C, u8, 10);
    image.set(0x1C0, u8, is_early ? 1 : 2);
    image.put(0x19F, scaled(u8, 0.25), it.plant);
    image.set(0x1A0, u8, it.build);
    image.put(0x1A2, top_bits, it.ir_filter);
    image.put(0x1A4, scaled(u8, 0.25), it.sensor);
    image.put(0x1A6, top_bits, it.lens);
    write_serial(image.from(0x1AF), it.serial);

    // One plane serves all colours.
    const std::size_t points = std::size_t{shading.columns} * shading.rows;
    // The grid is placed by its end, so the complement behind it stays at 0x236 whatever the
    // grid's size. 81 points would begin at 0x1E5; more than 117 would overwrite the byte at
    // 0x1C0.
    const std::size_t end = 0x236, first = end - points;
    std::copy_n(shading.grid.begin(), points, bytes.begin() + static_cast<std::ptrdiff_t>(first));
    // The corners replace copied points in the image only. measured_corner() reads the module's
    // grid, which stays as it was.
    for (const bool below : {false, true})
        for (const bool right : {false, true})
            image.set(first + (below ? points - shading.columns : 0) +
                          (right ? shading.columns - 1u : 0u),
                      u8, measured_corner(shading, below, right));
    // Has to come after the corners, as it sums the bytes that are in the image by then.
    write_complement(image.from(first), points);
    for (std::size_t i = 0; i < 4; ++i)
        image.set(marker + i, u8, 1);
    return bytes;
}

Image imx414_image(Module& module, std::span<const StuckPixel> defects) {
    constexpr std::size_t size = 5120;
    const Sheet::Inventor none;
    Image bytes(size);
    const Sheet image(bytes, none);
    Identity& it = module.identity;
    image.set(512, u8, 0xF3);
    image.put(515, scaled(u8, 1.0 / 8), it.plant);
    image.set(516, u8, it.build);
    image.set(517, u8, it.config);
    image.put(518, top_bits, it.ir_filter);
    image.put(522, top_bits, it.lens);
    write_serial(image.from(531), it.serial);
    image.put(583, scaled(u16be, 8), module.colours.a.red, module.colours.a.blue,
              module.colours.d50.red, module.colours.d50.blue);

    // Revision 6 makes the first byte 6 << 2 | 3 = 27. The grid follows at 611 and its complement
    // right behind it.
    write_summed_shading(image.from(608), module.shading, 6);
    write_lone_defects(image, 3589, 3595, defects);
    return bytes;
}

/// A directory leads to its fields.
Image imx514_image(Module& module, std::span<const StuckPixel> defects) {
    constexpr std::size_t size = 5120, general = 1024, a = 1200, b = 1300, shading = 1536;
    const Sheet::Inventor none;
    Image bytes(size);
    const Sheet image(bytes, none);
    // The entries and the writes below use the same constants, so a section moves together with
    // its directory entry.
    for (const auto& [at, place] : {std::pair{774, general}, {776, a}, {778, b}, {780, shading}})
        image.set(static_cast<std::size_t>(at), u16, static_cast<double>(place));
    Identity& it = module.identity;
    image.put(general + 5, scaled(u8, 1.0 / 8), it.plant);
    image.set(general + 6, u8, it.build);
    image.set(general + 7, u8, it.config);
    write_serial(image.from(general + 8), it.serial);
    image.put(general + 21, top_bits, it.ir_filter);
    image.put(general + 25, top_bits, it.lens);
    image.put(a + 2, scaled(u16be, 8), module.colours.a.red, module.colours.a.blue,
              module.colours.d50.red, module.colours.d50.blue);

    image.set(shading, u8, 6 << 2 | 3);
    image.put(shading + 4, u8, module.shading.grid);
    // The 2 stands for bytes 2 and 3, which lie between the checksum and the grid and are covered
    // too. The grid must be in place before this.
    seal(image.from(shading), module.shading.grid.size() + 2);
    write_lone_defects(image, 3845, 3851, defects);
    return bytes;
}

} // namespace chip::calibration
