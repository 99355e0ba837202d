/*
 * Turns the focus windows of one frame's statistics into rectangles on the sensor, and those into
 * thousandths for the results, the host and the preview's overlay. InSensor undoes the scaling of
 * the statistics for all the rest, and Window adds the check that a window exists. ComputeFocusRoi
 * leaves its regions in sensor pixels, while RecordFocusRoi takes thousandths, so they have to
 * pass through Normalised in between. The object just refers to its statistics, metadata and
 * services, which must outlive it. What lasts from frame to frame is in the caller's Regions and
 * the core.
 */
#include "camera/filters/Algorithm/3A/focus/CAFFocusRoi.h"

#include "camera/common/SysUtil.h"
#include "camera/common/services/CROIService.h"
#include "camera/records/host/sections_3a.h"

#include <cstring>

namespace af {

using aaa::quotient, aaa::saturate, aaa::s32, aaa::s64, aaa::u16, aaa::u32, aaa::u64, aaa::u8;

namespace {

constexpr u32 whole = 1000;

bool is_empty(const auto& rect) { return rect.width == 0 || rect.height == 0; }

// A side of the frame that is 0 gives 0 instead of a division by it, and so an empty rectangle.
// For 1280 of 1920 pixels, saturate gets 666.67, or 667.17 with a rounding of 0.5.
sRect16 thousandths(const sBTRect& rect, sRectSize size, double rounding = 0) {
    const auto of = [=](double pixels, u32 all) {
        return all != 0 ? saturate<u16>(pixels * whole / all + rounding) : u16{0};
    };
    return {of(rect.x, size.width), of(rect.y, size.height), of(rect.width, size.width),
            of(rect.height, size.height)};
}

} // namespace

sBTRect FocusWindows::InSensor(s32 x, s32 y, sStatSize size) const {
    const bool scaled = meta_.onTheFlyStats != 0;
    const auto axis = [scaled](u32 scale, u8 shift) {
        // Dividing by the factor undoes the reduction. With a shift of 1 and no scaling it is 0.5,
        // and a start of 100 becomes 200; with a scale of 32768 as well it is 0.25, and 100
        // becomes 400.
        const double factor = std::ldexp(scaled ? scale / 65536.0 : 1, -shift);
        // No frame is larger than 16 bits can say.
        return [=](double value) { return saturate<u16>(quotient(value, factor) + 0.5); };
    };
    const auto across = axis(stats_.scaleX, stats_.decimationX);
    const auto down = axis(stats_.scaleY, stats_.decimationY);
    return services_.map(meta_.channel, scaled ? DOMAIN_SENSOR_CROP : DOMAIN_BASE, DOMAIN_SENSOR,
                         {across(x), down(y), across(size.width), down(size.height)},
                         meta_.frameCount);
}

sBTRect FocusWindows::Window(std::size_t window) const {
    // The range is checked before the arrays are read. ComputeFocusRoi relies on this: a negative
    // window ID from the core becomes a huge index here, and gives an empty rectangle.
    if (window >= CAF_WINDOWS || !stats_.afWindowSize[window]) return {};
    return InSensor(stats_.afWindowStartX[window], stats_.afWindowStartY[window],
                    stats_.afWindowSize[window]);
}

sRect16 FocusWindows::Normalised(const sBTRect& rect) const {
    return thousandths(
        rect, services_.output_size(meta_.channel, PROC_WINDOW_SIZE_SENSOR, meta_.frameCount), 0.5);
}

/// Around the windows that are in use and have a weight.
sBTRect FocusWindows::Weighted(const aaa::focus::Weights& weights) const {
    // The edges start out crossed, so they stay that way if no window counts, and the result is
    // empty. They are 64 bits wide because a 32-bit start plus its width could overflow.
    s64 left = INT32_MAX, top = INT32_MAX, right = INT32_MIN, bottom = INT32_MIN;
    for (std::size_t window = 0; window < CAF_WINDOWS; ++window) {
        const sBTRect it = weights[window] != 0 ? Window(window) : sBTRect{};
        if (is_empty(it)) continue;
        left = std::min<s64>(left, it.x);
        top = std::min<s64>(top, it.y);
        right = std::max(right, s64{it.x} + it.width);
        bottom = std::max(bottom, s64{it.y} + it.height);
    }
    if (right < left) return {};
    return {s32(left), s32(top), u32(right - left), u32(bottom - top)};
}

void FocusWindows::ComputeFocusRoi(Regions& regions, CAFAFE& core, bool floating) const {
    const u16 designated = stats_.floatingAFWindow;
    if (stats_.faceAFWindow != FE_STATS_NO_WINDOW && stats_.faceAFWindowSize)
        return regions.rects.fill(InSensor(stats_.faceAFWindowStartX, stats_.faceAFWindowStartY,
                                           stats_.faceAFWindowSize));
    // The floating window's place is in the common arrays but its size is not, so Window can't be
    // used here. The index is checked first.
    if (floating && designated < CAF_WINDOWS && stats_.floatingAFSize)
        return regions.rects.fill(InSensor(stats_.afWindowStartX[designated],
                                           stats_.afWindowStartY[designated],
                                           stats_.floatingAFSize));
    // rects[0] still holds the region of the call before. If the weighted area has changed since,
    // the core's decision belonged to other windows and is reset before it is read below.
    const sBTRect all = Weighted(core.GetWindowWeight());
    if (std::memcmp(&all, &regions.rects[0], sizeof(all)) != 0) core.MatrixModeWindowIDReset();
    regions.rects = {all, Window(std::size_t(core.MatrixModeWindowIDGet())), {}};
}

/// Fifteen windows are the usual grid. A sixteenth that reaches past the first one's corner is a
/// tap's.
void FocusWindows::ReportKind(sAFMetaData& out) const {
    constexpr std::size_t last = CAF_WINDOWS - 1;
    const u16 floating = stats_.floatingAFWindow, face = stats_.faceAFWindow;
    std::size_t used = 0;
    for (std::size_t window = 0; window < CAF_WINDOWS; ++window)
        used += stats_.afWindowSize[window] && window != floating;
    const sStatSize size = stats_.afWindowSize[last];
    const bool overlaps =
        stats_.afWindowStartX[0] < s64{stats_.afWindowStartX[last]} + size.width &&
        stats_.afWindowStartY[0] < s64{stats_.afWindowStartY[last]} + size.height;
    // Without a face, one window short of all means the default grid, and all of them with an
    // overlap mean a tap. As a floating window isn't counted, there is no tap then while one
    // floats.
    const bool hasFace = bool(stats_.faceAFSize);
    out.defaultWindow = !hasFace && used == last;
    out.faceWindow = hasFace && face < CAF_WINDOWS;
    out.touchWindow =
        overlaps && (hasFace ? face == last && floating != last : used == CAF_WINDOWS);
}

void FocusWindows::UpdatePyrAFWin(sAFMetaData& out, sCIspMetaDataSharedAF* host,
                                  bool blurFocus) const {
    const u8 channel = meta_.channel;
    const u32 frame = meta_.frameCount;
    const sRectSize sensor = services_.output_size(channel, PROC_WINDOW_SIZE_SENSOR, frame);
    ReportKind(out);
    out.smallestWindowTop = whole;
    for (std::size_t window = 0; window < CAF_WINDOWS; ++window) {
        const sBTRect pixels = Window(window);
        const sRect16 it = thousandths(pixels, sensor);
        // The host gets the floating window too, which is left out of smallestWindowTop and the
        // blur windows below.
        if (host != nullptr) host->windows[window] = it;
        const bool floats = window == stats_.floatingAFWindow;
        if (!floats && !is_empty(it))
            out.smallestWindowTop = std::min<u32>(out.smallestWindowTop, it.y);

        sRect16 blur = {};
        if (blurFocus && !floats)
            blur = thousandths(services_.map(channel, DOMAIN_SENSOR, DOMAIN_ALGO, pixels, frame),
                               services_.output_size(channel, PROC_WINDOW_SIZE_ALGO, frame));
        if (is_empty(blur)) blur = {};
        out.windowLeft[window] = blur.x;
        out.windowTop[window] = blur.y;
        out.windowWidth[window] = blur.width;
        out.windowHeight[window] = blur.height;
    }
    // This has to follow the loop, which writes entry 0 as well. faceWindow is set just for a face
    // index within the arrays.
    if (out.faceWindow != 0)
        for (u16* const row : {out.windowLeft, out.windowTop, out.windowWidth, out.windowHeight})
            row[0] = row[stats_.faceAFWindow];
}

bool FocusWindows::RecordFocusRoi(std::span<const sRect16, 3> regions) const {
    constexpr _eColor colours[] = {8, 13, 17};
    constexpr u32 inset = 10;
    const u8 channel = meta_.channel;
    const u32 frame = meta_.frameCount;
    const sRectSize input = services_.output_size(channel, PROC_WINDOW_SIZE_SENSOR, frame);
    const sRectSize display = services_.output_size(channel, PROC_WINDOW_SIZE_BES0, frame);
    if (CROIService::instance == nullptr || is_empty(input) || is_empty(display)) return false;

    sROIDisplayNode node = {IspTimeStampGet(channel), frame, 0, {}};
    const auto pixels = [](u32 size, u16 part) { return u16((size * part + whole / 2) / whole); };
    const auto width = float(display.width), height = float(display.height);
    sBTRect last = {};
    for (std::size_t i = 0; i < regions.size(); ++i) {
        const sRect16& it = regions[i];
        sBTRect rect =
            services_.map(channel, DOMAIN_SENSOR, DOMAIN_BES0,
                          {pixels(input.width, it.x), pixels(input.height, it.y),
                           pixels(input.width, it.width), pixels(input.height, it.height)},
                          frame);
        // A region that doesn't exist shows as a box just inside the one before.
        if (is_empty(rect))
            rect = {last.x + s32{inset}, last.y + s32{inset},
                    last.width - std::min(last.width, 2 * inset),
                    last.height - std::min(last.height, 2 * inset)};
        // After a box of 100 by 80 at (50, 40), a missing region shows as 80 by 60 at (60, 50). If
        // the first region is missing, or the last box is at most 20 wide or high, nothing is left
        // to draw. Colours go by the region and not by the box, so a skipped one doesn't shift
        // them.
        if (is_empty(rect)) continue;
        last = rect;
        node.boxes[node.numBoxes++] = {{float(rect.x) / width, float(rect.y) / height,
                                        float(rect.width) / width, float(rect.height) / height},
                                       colours[i]};
    }
    CROIService::instance->DisplaySetNode(channel, eDisplayID_FocusROI, node);
    return true;
}

} // namespace af
