/*
 * Turns a frame's metadata, and the knowledge of which planes came with it, into one description
 * of the input: its state, its mode, the first plane's place in the message and the geometry.
 * There is one function for each kind of input, and all of them return a default Collected, whose
 * state is NOTHING, if there is nothing to work with. They keep no state and don't touch the
 * planes, so the caller must check the state before it uses the rest.
 */
#include "camera/filters/Algorithm/PDAF/filter/collected.h"

#include "camera/filters/Algorithm/PDAF/isp/border.h"

namespace PDAF {
namespace {

Rect rect_of(const sBTRect& it) {
    return {{it.x, it.y},
            {static_cast<std::int32_t>(it.width), static_cast<std::int32_t>(it.height)}};
}

/// What could have been collected: the windows, without the border that the front end needs.
Rect maximum_of(const sMetaData& meta) {
    Rect all = {};
    for (const sBTRect& window : meta.pdcOutRect[1]) {
        const Rect rect = rect_of(window);
        // Empty windows are left out, as they would stretch the union to their own position.
        if (!rect.isEmpty()) all = all.isEmpty() ? rect : all.unifyWithRect(rect);
    }
    constexpr int border = ISP::border;
    return {{all.start.x + border, all.start.y + border},
            {all.size.x - 2 * border, all.size.y - 2 * border}};
}

} // namespace

Collected planes_of(const sMetaData& meta, bool hasFirst, bool hasSecond) {
    constexpr std::size_t first_pair = 1, second_pair = 3;
    Collected it;
    auto& [rects, verticalMode, processing, maximum] = it.afe;
    for (int i = 0; i < 2; ++i) {
        rects[i] = rect_of(meta.pdcOutRect[0][i]);
        it.fpc.rects[i] = rect_of(meta.rawPdpRect[i]);
    }
    const bool first = !rects[0].isEmpty(), second = !rects[1].isEmpty();
    // Without a region or without any plane there is nothing to measure. One pair of two is still
    // reported, as INCOMPLETE.
    if ((!first && !second) || (!hasFirst && !hasSecond)) return {};
    // A pair is missing only if its region is in use: with an empty second region, hasSecond
    // doesn't matter.
    const bool complete = (!first || hasFirst) && (!second || hasSecond);
    it.state = complete ? Collected::READY : Collected::INCOMPLETE;
    // Buffer 0 of the message is the metadata, 1 and 2 are the first scaler's pair, 3 and 4 the
    // second's.
    it.firstPlane = first ? first_pair : second_pair;
    it.mode = first && second ? PixelEngine::FPC_AFE_DUAL : PixelEngine::FPC_AFE;
    // A second scaler that works alone moves to place 0, in both lists, so that a single region is
    // found there whichever scaler it came from.
    if (!first) {
        rects[0] = std::exchange(rects[1], {});
        it.fpc.rects[0] = std::exchange(it.fpc.rects[1], {});
    }
    verticalMode = meta.pdcOutFlag;
    processing = first && second ? rects[0].unifyWithRect(rects[1]) : rects[0];
    maximum = maximum_of(meta);
    return it;
}

Collected cells_of(const sMetaData& meta, bool hasPlane) {
    const auto& [regions, windows] = meta.pdcOutRect;
    const Rect region = rect_of(regions[0]);
    // This mode has one region and one window; if the second of either is in use, the frame is
    // refused rather than measured in part.
    if (!hasPlane || region.isEmpty() || !rect_of(regions[1]).isEmpty() ||
        !rect_of(windows[1]).isEmpty())
        return {};
    Collected it;
    it.state = Collected::READY;
    it.mode = PixelEngine::AFE;
    it.firstPlane = 1;
    it.afe = {{region, {}}, meta.pdcOutFlag, region, maximum_of(meta)};
    return it;
}

Collected shift_map_of(const sMetaData& meta, bool hasMap) {
    const sShiftMapMeta& map = meta.spd.pceMeta;
    // An empty or reversed area is refused here, before a rectangle is made of it.
    if (!hasMap || map.endX <= map.startX || map.endY <= map.startY) return {};
    Collected it;
    it.state = Collected::READY;
    it.mode = PixelEngine::SHIFTMAP;
    // The last two fields are the halves of one word, the lower first: 0x00020001 gives 1 and then
    // 2.
    it.shiftMap = {map.offsets[2],
                   0,
                   Rect::between({map.startX, map.startY}, {map.endX, map.endY}),
                   map.offsets[0],
                   map.offsets[1],
                   static_cast<std::uint16_t>(map.word5228),
                   static_cast<std::uint16_t>(map.word5228 >> 16)};
    return it;
}

} // namespace PDAF
