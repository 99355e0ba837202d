/*
 * Fills the face detector's input maps from the developed picture when finish() is called. For
 * each map pixel it works out one position in that picture and keeps the upper byte of one
 * component there, so nothing is averaged. Addresses and strides come from the core registers, the
 * sizes and the part to show from the map registers, both of the job's own bank.
 */
#include "chip/devices/isp/stages/face_maps.h"

#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "camera/IspEngine/registers/face_detector.h"
#include "chip/devices/core/refuse.h"

namespace chip::isp {

namespace {

/// Registers by the offsets that their fields have.
struct FaceWindow {
    std::uint32_t read(std::uint32_t offset) const {
        return static_cast<std::uint32_t>(memory.read(first + offset, 4));
    }
    Point both(Pair it) const {
        return {static_cast<std::int32_t>(get(*this, it.x)),
                static_cast<std::int32_t>(get(*this, it.y))};
    }
    RegisterMemory& memory;
    std::uint64_t first;
};

} // namespace

void FaceMaps::finish(const Job& job, std::uint32_t) {
    namespace block = face_detector;
    if (pipeline_.detail == Detail::none) return;
    const unsigned bank = job.bank.number();
    const FaceWindow outputs = {core_, block::outputs(bank) - block::core};
    // The offsets of the levels' fields count from first_of_maps, so it is taken off to land
    // within maps_.
    const FaceWindow settings = {maps_,
                                 block::maps(bank) - block::maps(0) - block::pre::first_of_maps};

    // Side by side, the detector sees the picture before it is made twice as large.
    const Picture picture = pipeline_.developed(job);
    const Point source = get(job.bank, back_end_scaler::interface_source_size);
    const Point whole = get(job.bank, back_end_scaler::scalers[0].source_size);
    // place() divides by both sides of this size.
    if (source.x == 0 || source.y == 0) refuse("face detector", 0, "its source has no size");

    const auto write = [&](const block::pre::Level& level, std::size_t component,
                           std::uint32_t address, std::uint32_t stride) {
        const Point columns = settings.both(level.columns), rows = settings.both(level.rows);
        const Point full = settings.both(level.size);
        // U and V have half the columns and rows, rounded down, but cover the same range of the
        // picture.
        const Point size = component == 0 ? full : Point{full.x / 2, full.y / 2};
        // The middle of output pixel `at` within a range whose ends are both included. From 0 to
        // 639 on 320 pixels, pixel 1 lies at 3 * 640 / 640 = 3. Where `large` is twice `small`,
        // that becomes 6.
        const auto place = [](Point range, int at, int count, int large, int small) {
            return (range.x + (2 * at + 1) * (range.y + 1 - range.x) / (2 * count)) * large / small;
        };
        for (int y = 0; y < size.y; ++y) {
            const auto row = job.coprocessor.memory(address + y * stride, size.x);
            if (row.size() != std::size_t(size.x))
                refuse("face detector", address, "a map leaves the memory");
            for (int x = 0; x < size.x; ++x)
                row[x] =
                    std::byte(picture({place(columns, x, size.x, whole.x, source.x),
                                       place(rows, y, size.y, whole.y, source.y)})[component] >>
                              8);
        }
    };
    for (std::uint32_t map = 0; map < block::map_count; ++map)
        write(block::pre::levels[0], map, get(outputs, block::map_address[map]),
              get(outputs, block::map_stride[map]));
    const block::pre::Level& large = block::pre::levels[1];
    const Point size = settings.both(large.size);
    // Level 1 gets Y alone, and only while it is on. Its width is its stride, so its rows follow
    // each other without a gap.
    if (get(settings, large.on)) write(large, 0, get(outputs, block::result_address[3]), size.x);
}

} // namespace chip::isp
