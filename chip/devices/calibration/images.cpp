/*
 * Assembles whole memory images from the blocks that other writers fill. Under a header, tables of
 * places drive the work: for each block whose revision isn't zero, its offset is noted and its
 * writer is run on the sheet from there. The first header adds a second table of offsets, the dual
 * header, and copies at fixed places; the later one has a single table. The Y37, front and wide
 * images have no such offsets and call their writers at fixed places. The writers share one module
 * and round its values as they go.
 */
#include "chip/devices/calibration/images.h"

#include "chip/devices/calibration/blocks.h"

namespace chip::calibration {

namespace {

constexpr std::size_t image_size = 4096;

/// Where a block goes, and where that is noted.
struct Place {
    // A member of Revisions, not a number, so one table serves any set of revisions; zero there
    // means the block is absent.
    unsigned Revisions::*revision;
    BlockWriter* write;
    std::size_t pointer, at;
};

// Under header revision 1 readers also look at fixed places: the sensors' drivers at the build
// information, the colour block and the defect lists from 0xA85 on; older parsers at the dual
// header, the later stabiliser block, the extrinsic block and 0x4C8 to 0x4D6.
constexpr std::size_t dual_header = 1008;
// The override block goes by the header's own revision, which is 1 whenever this table is used, so
// it is always written.
constexpr Place first_places[] = {
    {&Revisions::build, write_build, 6, 32},
    {&Revisions::colour, write_colour, 8, 88},
    {&Revisions::header, write_first_override, 10, 160},
    {&Revisions::focus_sensor, write_focus_sensor, 24, 176},
    {&Revisions::stabiliser, write_stabiliser, 22, 1312},
    {&Revisions::focus_pixel_correction, write_focus_pixel_correction, 28, 1480},
    {&Revisions::shading, write_shading, 12, 1984},
    {&Revisions::group_build, write_group_build, dual_header + 2, 1024},
};
constexpr Place first_dual_places[] = {
    {&Revisions::later_stabiliser, write_later_stabiliser, dual_header + 6, 1240},
    {&Revisions::extrinsic, write_extrinsic, dual_header + 8, 1116},
    {&Revisions::distortion, write_distortion, dual_header + 10, 544},
};
// The colour match and the colour override take the pointers at +6 and +8, moving the other three
// four bytes on; their blocks stay where they were. The last pointer, at 1008 + 14, ends just
// before the group build block at 1024.
constexpr Place later_dual_places[] = {
    {&Revisions::colour_match, write_colour_match, dual_header + 6, 1056},
    {&Revisions::colour_override, write_colour_override, dual_header + 8, 1072},
    {&Revisions::later_stabiliser, write_later_stabiliser, dual_header + 10, 1240},
    {&Revisions::extrinsic, write_extrinsic, dual_header + 12, 1116},
    {&Revisions::distortion, write_distortion, dual_header + 14, 544},
};
constexpr Place later_places[] = {
    {&Revisions::build, write_build, 6, 64},
    {&Revisions::colour, write_colour, 8, 112},
    {&Revisions::colour_override, write_colour_override, 38, 192},
    {&Revisions::colour_match, write_colour_match, 18, 208},
    {&Revisions::group_build, write_group_build, 20, 224},
    {&Revisions::stabiliser, write_stabiliser, 14, 288},
    {&Revisions::later_stabiliser, write_later_stabiliser, 16, 512},
    {&Revisions::extrinsic, write_extrinsic, 22, 528},
    {&Revisions::focus_sensor, write_focus_sensor, 24, 608},
    {&Revisions::defects, write_defects, 34, 976},
    {&Revisions::focus_pixel_correction, write_focus_pixel_correction, 44, 1024},
    {&Revisions::distortion, write_distortion, 26, 0x826},
    {&Revisions::shading, write_shading, 10, 2560},
};

void write_blocks(const Sheet& image, std::span<const Place> places, Module& module,
                  const Revisions& revisions) {
    for (const Place& place : places) {
        // Neither pointer nor block is touched, and as images start out zeroed, the pointer of an
        // absent block reads 0.
        if (revisions.*place.revision == 0) continue;
        image.set(place.pointer, u16, static_cast<double>(place.at));
        place.write(image.from(place.at), module, revisions);
    }
}

// The order counts at the end: for some revisions the pointer at dual_header + 8 is set twice,
// first by the table to 1072 for the colour override, then to 1116 for the extrinsic block. Moved
// before write_blocks, the last step would be undone.
void write_first_header(const Sheet& image, Module& module, const Revisions& revisions) {
    // Without tables of the focus pixels, these places stay empty.
    image.set(18, u16, 1540);
    image.set(20, u16, 1760);
    if (module.focus_pixels.pairs != FocusPixelTables::none)
        write_focus_pixels(image, {3072, 18, 20, 0}, module.focus_pixels);
    image.set(26, u16, dual_header);
    image.set(dual_header, u8, revisions.dual_header);
    write_blocks(image, first_places, module, revisions);
    write_blocks(
        image, revisions.build == 1 ? std::span<const Place>(first_dual_places) : later_dual_places,
        module, revisions);
    // What this writes runs from 1224 to 1238, just short of the later stabiliser block at 1240.
    write_coil_apart(image, module, revisions);
    if (revisions.colour < 3) image.put(0x7BA, f16, module.focus.sag);
    // A second copy of the block; the pointer in the dual header goes on naming 1240.
    if (revisions.later_stabiliser == 2)
        write_later_stabiliser(image.from(1104), module, revisions);
    // The second generation looks for the extrinsic block where the first had its offset.
    if (revisions.build != 1 && revisions.distortion == 2 && revisions.extrinsic != 0)
        image.set(dual_header + 8, u16, 1116);
}

void write_later_header(const Sheet& image, Module& module, const Revisions& revisions) {
    write_blocks(image, later_places, module, revisions);
    if (module.focus_pixels.pairs != FocusPixelTables::none)
        write_focus_pixels(image, {1280, 30, 32, 2}, module.focus_pixels);
}

} // namespace

Image image_with_header(Module& module, const Revisions& revisions,
                        const Sheet::Inventor& inventor) {
    // Zeroed bytes, which the sheet below writes into, so whatever no writer reaches stays 0.
    Image bytes(image_size);
    const Sheet image(bytes, inventor);
    image.set(0, u8, 0xFF);
    image.set(2, u8, revisions.header);
    if (revisions.header == 1)
        write_first_header(image, module, revisions);
    else
        write_later_header(image, module, revisions);
    return bytes;
}

Image y37_image(Module& module, bool wide, const Sheet::Inventor& inventor) {
    Image bytes(image_size);
    const Sheet image(bytes, inventor);
    image.set(0, u8, wide ? 243 : 20);
    // The identity starts at byte 1 of the image itself, behind the byte just set, so the writer
    // gets the whole sheet and no part of it.
    write_y37_build(image, module.identity);
    write_y37_optics(image, module, wide);
    return bytes;
}

Image front_image(Module& module) {
    const Sheet::Inventor none;
    Image bytes(image_size);
    const Sheet image(bytes, none);
    image.set(0, u8, 240);
    write_y37_build(image, module.identity);
    Colours& colours = module.colours;
    // Stored as an eighth: a ratio of 16384, equal to green, goes in as 2048, high byte first. The
    // wide image has the same scale with the low byte first.
    image.put(71, scaled(u16be, 8), colours.a.red, colours.a.blue, colours.d50.red,
              colours.d50.blue);

    write_summed_shading(image.from(96), module.shading, 0);
    return bytes;
}

Image wide_image(Module& module, const Sheet::Inventor& inventor) {
    constexpr std::size_t shading = 1280;
    Image bytes(6144);
    const Sheet image(bytes, inventor);
    write_wide_build(image.from(32), module.identity);
    Colours& colours = module.colours;
    image.put(114, scaled(u16, 8), colours.a.red, colours.a.blue, colours.d50.red,
              colours.d50.blue);
    // Only the shading revision is named, as no table or header chooses the layout here.
    write_shading(image.from(shading), module, {.shading = 3});
    // The colours end at 122, and these four u16 fill the bytes up to 130, where
    // write_wide_focus_sensor goes on. The third peak has no place here.
    image.put(122, u16, module.focus.ends, some(module.focus.peaks.data(), 2));
    write_wide_focus_sensor(image, module.focus_sensor);
    return bytes;
}

} // namespace chip::calibration
