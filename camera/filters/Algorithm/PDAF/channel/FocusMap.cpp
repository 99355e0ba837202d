/*
 * Turns the measured tiles of an update into compact entries and writes them into a map that spans
 * the whole frame. Entries from earlier updates stay, but are first corrected for the lens travel
 * since then, so that old and new tiles refer to one lens position. The correction needs the
 * previous focusPosition, so it has to come before the fields are overwritten.
 */
#include "camera/filters/Algorithm/PDAF/channel/FocusMap.h"

#include "camera/filters/Algorithm/PDAF/debug/words.h"
#include "camera/filters/Algorithm/PDAF/region/tiling.h"

#include <cstring>

namespace PDAF {
namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;

FocusMap::Window window_in(const Rect& whole, const Rect& it) {
    const auto u16_of = Debug::limited<u16>;
    return {u16_of(it.start.x - whole.start.x), u16_of(it.start.y - whole.start.y),
            u16_of(it.size.x), u16_of(it.size.y)};
}

FocusMap::Entry entry_of(const PixelEngine::Measure& tile, float scale) {
    // Confidence and count are rounded up, so that a small value above zero doesn't turn into
    // zero: a confidence of 65 gives 2, a count of 1 gives 1.
    return {Debug::nearest<std::int16_t>(tile.defocus * scale),
            Debug::limited<u8>((std::int64_t{tile.confidence} + 63) / 64),
            Debug::limited<u8>((std::int64_t{tile.count} + 7) / 8),
            (tile.flags & PixelEngine::VALID) != 0,
            (tile.flags & PixelEngine::NOT_MEASURED) != 0,
            u8(tile.flags >> 6),
            arch::saturate<u8>(tile.gainError * 800 + 0.5f)};
}

} // namespace

// Zeroes the padding bytes as well, which assigning member by member needn't do.
void FocusMap::clear() { std::memset(static_cast<void*>(this), 0, sizeof(*this)); }

void FocusMap::update(const Sensor& sensor, const Update& update) {
    const FrameInfo& frame = update.frameInfo;
    const PixelEngine::Context& context = update.context;
    // A defocusScale of 2 makes it 128, so a defocus of 3 is stored as 384, which is 1.5. Zero
    // counts as 1.
    const float scale = 256 / (context.defocusScale != 0 ? context.defocusScale : 1);
    const int tiles = update.tileCount.x * update.tileCount.y;
    if (valid != 0) {
        // Tiles beyond the new count would otherwise linger from a larger tiling.
        std::fill(entries + std::clamp(tiles, 0, tilesMax), std::end(entries), Entry{});
        // With a scale of 256, a lens going from 100 to 104 gives 1024, and an old entry of 1536
        // (6.0) becomes 512 (2.0).
        const auto moved = Debug::nearest<std::int32_t>(
            static_cast<float>(frame.focusPosition - focusPosition) * scale);
        for (Entry& entry : entries)
            entry.defocus = Debug::limited<std::int16_t>(std::int64_t{entry.defocus} - moved);
    } else {
        clear();
    }

    Rect src, dst;
    GetValidUpdateSubset(update, update.tileCount, src, dst);
    const Rect& whole = sensor.config.rect;
    valid = 1;
    frameIndex = frame.frameIndex;
    focusPosition = frame.focusPosition;
    sensorWidth = Debug::limited<u16>(whole.size.x);
    sensorHeight = Debug::limited<u16>(whole.size.y);
    crop = window_in(whole, frame.crop);
    tiling = window_in(whole, update.sensorRect);
    tileWidth = Debug::limited<u16>(update.tileSize.x);
    tileHeight = Debug::limited<u16>(update.tileSize.y);
    columns = Debug::limited<u8>(update.tileCount.x);
    rows = Debug::limited<u8>(update.tileCount.y);
    subsetX = Debug::limited<u8>(dst.start.x);
    subsetY = Debug::limited<u8>(dst.start.y);
    subsetWidth = Debug::limited<u8>(dst.size.x);
    subsetHeight = Debug::limited<u8>(dst.size.y);
    shiftGain = context.shiftGain;
    defocusScale = context.defocusScale;
    for (int row = 0; row < src.size.y; ++row)
        for (int column = 0; column < src.size.x; ++column) {
            // Both indexes go row by row, but over different widths. From (1, 1) in a subset 4
            // wide to (3, 3) in a map 10 wide is from 5 to 33.
            const int from =
                          src.start.x + column + (src.start.y + row) * update.subsetTileRect.size.x,
                      to = dst.start.x + column + (dst.start.y + row) * update.tileCount.x;
            PELLUM_CHECK_TEXT(ASSERT, "both are tiles",
                              from < PixelEngine::NTILES && to < tilesMax);
            entries[to] = entry_of(context.output.tiles[from].measures[0], scale);
        }
}

} // namespace PDAF
