/*
 * Writes a module's identity, that is its project, maker's details, serial number and parts, in
 * the layouts of the different memories. Small helpers for the kind, the serial number and the
 * parts are placed at offsets that each layout chooses. Values that decide how other blocks are
 * read go in with set, the rest with put, which an inventor may replace. write_build and
 * write_group_build also depend on the header's revision, while the Y37 and wide layouts are
 * fixed.
 */
#include "chip/devices/calibration/blocks.h"

namespace chip::calibration {

namespace {

/// A field in the upper bits of a byte.
constexpr Code above(unsigned shift) { return scaled(u8, 1.0 / (1 << shift)); }

/// From the infrared filter on, as the oldest layouts have them.
void write_parts(const Sheet& parts, Identity& it) {
    parts.put(0, u8, it.ir_filter);
    // The oldest layouts have one byte for both; write_build's later form gives each its own.
    parts.also(0, u8, it.substrate);
    parts.put(2, u8, it.sensor);
    // Three bits are left for each, so values run to 7: a lens of 5 is stored as 160.
    parts.put(3, above(5), it.actuator, it.lens);
    parts.put(5, u8, it.driver, it.stabiliser_sensor, it.focus_sensor, it.flex, it.stiffener);
}

/// What decides how the other blocks are read is never invented.
void write_kind(const Sheet& from_version, const Identity& it) {
    from_version.set(0, u8, it.version);
    // Five bits are left, so plant 3 is stored as 24 and 31 is the largest.
    from_version.set(1, above(3), it.plant);
    from_version.set(2, u8, it.build);
    from_version.set(3, u8, it.config);
}

} // namespace

void write_serial(const Sheet& at, std::array<std::uint32_t, 3>& serial) {
    at.put(0, u32be, serial[0]);
    // Three bytes, so the middle number has to stay below 1 << 24. The whole takes 11 bytes.
    at.put(4, u24be, serial[1]);
    at.put(7, u32be, serial[2]);
}

void write_build(const Sheet& block, Module& module, const Revisions& revisions) {
    Identity& it = module.identity;
    block.set(0, u8, revisions.build);
    if (revisions.header == 1) {
        block.set(2, u8, it.project);
        write_kind(block.from(3), it);
        write_serial(block.from(7), it.serial);
        write_parts(block.from(18), it);
        return;
    }
    // The project has two bytes here, which moves the kind and the serial number one byte on from
    // the first header's places.
    block.set(2, u16, it.project);
    write_kind(block.from(4), it);
    write_serial(block.from(8), it.serial);
    // The offset grows before each use, so the ten parts stand at 20, 22 and so on to 38, each in
    // the upper four bits of its byte: 1 is stored as 16.
    for (std::size_t at = 18;
         unsigned* const part :
         {&it.ir_filter, &it.substrate, &it.sensor, &it.actuator, &it.lens, &it.driver,
          &it.stabiliser_sensor, &it.focus_sensor, &it.flex, &it.stiffener})
        block.put(at += 2, above(4), *part);
}

void write_y37_build(const Sheet& image, Identity& it) {
    image.set(1, u8, it.project);
    write_kind(image.from(2), it);
    write_parts(image.from(6), it);
    write_serial(image.from(19), it.serial);
}

void write_wide_build(const Sheet& block, Identity& it) {
    block.set(0, u8, 3);
    block.set(2, u8, it.project);
    block.set(3, u8, it.version);
    block.set(4, above(3), it.plant);
    block.set(5, u8, it.build);
    block.set(6, u8, it.config);
    write_serial(block.from(7), it.serial);
    // The upper three bits here, where write_parts gives the filter a whole byte.
    block.put(18, above(5), it.ir_filter);
    block.put(21, above(5), it.actuator, it.lens);
    block.put(23, u8, it.driver);
}

void write_group_build(const Sheet& block, Module& module, const Revisions& revisions) {
    // Indexed by the revision less one, so it must be 1 to 4: revision 3 gives 48. write_blocks
    // skips revision 0 before it gets here, and the first header uses 25 for them all.
    constexpr std::size_t later_posture[] = {37, 26, 48, 15};
    block.set(0, u8, revisions.group_build);
    block.put(revisions.header == 1 ? 25 : later_posture[revisions.group_build - 1], u8,
              module.identity.posture);
}

} // namespace chip::calibration
