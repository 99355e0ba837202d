// The windows that follow the largest face.

#include "camera/common/services/CProcWindowService.h"
#include "camera/filters/Algorithm/3A/common/FrameFaces.h"
#include "camera/filters/FESTAT/pipe/common.h"
#include "camera/system/CSystemConfigurator.h"

#include <cmath>

using festat::half_word, festat::has_area;

namespace {

// The service instance is dereferenced unchecked. Both users of this size are reached through
// FacesProcess, which tests the instance first; a new caller must do the same.
sRectSize sensor_size_of(const sMetaData& meta) {
    return *CProcWindowService::instance->ProcWindowOutputSizeGet(
        meta.channel, PROC_WINDOW_SIZE_SENSOR, meta.frameCount);
}

/// The newest that the detector has found. Its record is large, so it doesn't stay on the stack.
[[gnu::noinline]] std::optional<sFloatRect> largest_face(const sMetaData& meta,
                                                         std::size_t channel) {
    _sROIInfoNode node;
    // The bound also covers a record without windows, since with a size of 0 no index passes.
    if (!FrameFaces::Newest(meta, channel, node) || node.primaryWindow >= node.Windows().size())
        return std::nullopt;
    return node.windows[node.primaryWindow].rect;
}

/// Between the two bounds the answer stays as it was.
bool is_large(const sBTRect& face, std::uint32_t focusMode, bool was) {
    // For modes above 2 there are no bounds, so the last answer is kept.
    if (focusMode > 2) return was;
    const float diagonal =
        std::hypot(static_cast<float>(face.width), static_cast<float>(face.height));
    // Mode 0 has its own bounds; modes 1 and 2 share the second pair. In mode 0 a face of 120 x
    // 120 has a diagonal of about 170: it stays large if it was large, but doesn't become large.
    // At exactly 164 a large face is dropped.
    const auto [small, large] = focusMode == 0 ? std::pair{164.f, 189.f} : std::pair{582.f, 614.f};
    return diagonal >= large || (was && diagonal > small);
}

} // namespace

std::size_t StatsPipe::FaceChannel(const sMetaData& meta) const {
    // A source that was set explicitly wins over the sync mask.
    if (face_.hasSource) return face_.source;
    CSystemConfigurator* const system = CSystemConfigurator::Instance();
    // The shift binds tighter than the mask, so this tests the channel's own bit. With a mask of
    // 2, channel 1 takes its faces from the master channel and channel 0 from itself.
    const bool shares =
        system != nullptr && (system->SysConfigGet()->syncChannelMask >> meta.channel & 1) != 0;
    return shares ? CSystemConfigurator::MasterChannelGet(meta.channel) : meta.channel;
}

// The first half turns detected faces into rectangles in face_, the second writes face_ to the
// engine and the header. Without the services the first half is skipped, and the rectangles of the
// last call are configured again. White balance follows the face of the stream's own channel,
// focus that of FaceChannel.
void StatsPipe::FacesProcess(const sMetaData& meta, bool withFocus) {
    if (CROIService::instance != nullptr && CProcWindowService::instance != nullptr) {
        const std::size_t source = FaceChannel(meta);
        const std::optional<sFloatRect> own = largest_face(meta, meta.channel);
        ProcessAWBFDInput(meta, own);
        // The face already fetched is reused if both channels are the same, which saves a second
        // lookup of the large record.
        if (withFocus) UpdateAFFD(meta, source == meta.channel ? own : largest_face(meta, source));
    }
    if (withFocus) ConfigAFWindow4FD();
    ConfigAWBWindow4FD();
}

// --- focus ---------------------------------------------------------------------------------------

void StatsPipe::UpdateAFFD(const sMetaData& meta, std::optional<sFloatRect> face) {
    // Starting from the default means that each early return below leaves the focus window there,
    // with an empty normalised rectangle.
    face_.focus = face_.focusDefault;
    face_.normalised = {};
    if (!face) {
        // Losing the face also resets the hysteresis: the next one has to reach the upper bound.
        face_.largeEnough = false;
        return;
    }
    // Written as part > 0 so that a NaN becomes 0 like a negative value; 0.25 gives 250, and
    // values above 1 stop at 1000.
    const auto thousandths = [](float part) {
        return static_cast<u16>(part > 0 ? std::min(part, 1.0f) * 1000 : 0);
    };
    const sCIspRectNormalized found = {thousandths(face->x), thousandths(face->y),
                                       thousandths(face->width), thousandths(face->height)};
    sCIspRectNormalized it = found;
    // The sum is 1 only for channels 0 and 1 together, so the face is remapped just when it comes
    // from the other one of that pair. A ratio of 0 or 1 leaves it as found.
    if (const std::size_t source = FaceChannel(meta); source + meta.channel == 1) {
        const float ratio = meta.msFovRatio[meta.channel];
        if (ratio > 0 && ratio != 1) CProcWindowService::MapRawNormalizedRect(ratio, &found, &it);
    }
    const auto [width, height] = sensor_size_of(meta);
    // Multiplying before dividing keeps the precision, and the mask then rounds down to a multiple
    // of 4: 333 thousandths of 4032 are 1342, which becomes 1340.
    const auto pixels = [](u32 size, u32 part) { return size * part / 1000 & ~3u; };
    const sBTRect rect = {static_cast<std::int32_t>(pixels(width, it.x)),
                          static_cast<std::int32_t>(pixels(height, it.y)),
                          std::max(pixels(width, it.width), 4u),
                          std::max(pixels(height, it.height), 4u)};

    // A crop size of 0 counts as no crop, so nothing is outside it. Merely touching an edge is
    // outside: with a crop from 100 of size 200, a span that starts at 300 is out. The sum is
    // taken in 64 bits so that it can't overflow.
    const auto outside = [](const festat::Axis& axis, festat::Span span) {
        return axis.cropSize != 0 && (span.end <= axis.cropStart ||
                                      span.start >= std::int64_t{axis.cropStart} + axis.cropSize);
    };
    const Area area = Area::of(rect);
    // The stored flag is both input and result. A face that leaves the crop therefore clears it,
    // and has to reach the upper bound again after it returns.
    face_.largeEnough = is_large(rect, meta.af.lensMode, face_.largeEnough) &&
                        PlacedForFocus(rect).size().area() != 0 && !outside(x, area.x) &&
                        !outside(y, area.y);
    // The flag above is updated even if the window can't follow. The two rectangles below are set
    // together or not at all.
    if (face_.window == FE_STATS_NO_WINDOW || !zoomConfigured_ || !face_.enable ||
        !face_.largeEnough)
        return;
    face_.normalised = it;
    face_.focus = rect;
}

// Reads what UpdateAFFD left in face_. The header is filled in even without a focus window, so
// that no values of an earlier frame remain in it.
void StatsPipe::ConfigAFWindow4FD() {
    const sCIspRectNormalized& it = face_.normalised;
    const bool on = face_.window != FE_STATS_NO_WINDOW;
    const Area placed = on ? PlacedForFocus(face_.focus) : Area{};
    header_.faceAFWindow = face_.window;
    // The thousandths are shifted like pixels: with a shift of 1, a width of 250 is reported as
    // 125.
    header_.faceAFSize = {half_word(it.height >> y.shift), half_word(it.width >> x.shift)};
    header_.faceAFStartX = half_word(it.x >> x.shift);
    header_.faceAFStartY = half_word(it.y >> y.shift);
    header_.faceAFWindowStartX = half_word(placed.x.start);
    header_.faceAFWindowStartY = half_word(placed.y.start);
    header_.faceAFWindowSize = header_.faceAFSize ? placed.size() : sStatSize{};
    if (!on) return;
    ConfigAFWindow(face_.window, face_.focus);

    // Following is recognised by the rectangle differing from the default, so a face that equals
    // the default counts as none.
    const bool follows = !festat::same(face_.focus, face_.focusDefault);
    // Without a face the window goes back to its saved enable state.
    engine_.AFCongfig(face_.window, follows || bracket_.saved.enable[face_.window]);
    // Without a face the grid needs placing again only if region 1 is still enabled from an
    // earlier one; DenseGridPlace clears that flag.
    if (!HasDenseTiles() || (!follows && header_.afRoiEnable[1] == 0)) return;
    const u32 width = given_.regions[FESTAT_AF_TILES].width;
    PELLUM_CHECK(ASSERT, width != 0);
    // This has to come before the mapping, which reads the new grid from the header and sets the
    // flag that is cleared here.
    DenseGridPlace(true);
    if (follows) MapAFRoi2DenseAFTileGrid(1, placed, 4, 4);
}

// --- white balance -------------------------------------------------------------------------------

void StatsPipe::ProcessAWBFDInput(const sMetaData& meta, std::optional<sFloatRect> face) {
    // Cleared first, so that a return below makes ConfigAWBWindow4FD disable its windows.
    face_.whiteBalance = {};
    if (!face || !zoomConfigured_) return;
    const auto [left, top, width, height] = *face;
    // The condition is a negated conjunction so that a NaN fails it too.
    if (!(left <= 1 && top <= 1 && width <= 1 && height <= 1)) {
        PELLUM_ERROR(DbgLevelGet(), "Invalid window from ROI service x %f y %f w %f h %f",
                     double{left}, double{top}, double{width}, double{height});
        PELLUM_CHECK(ASSERT, 0);
    }
    const auto enlarged = [this](float start, float size, u32 whole) {
        const auto pixels = [whole](float part) {
            return static_cast<std::int64_t>(std::max(part, 0.0f) * static_cast<float>(whole));
        };
        // The scale has 12 fractional bits, so 4096 leaves the size as it is. With a side of 4000,
        // start 0.5, size 0.1 and scale 6144, 400 pixels become 600, and the span of 2000 to 2400
        // becomes 1900 to 2500.
        const std::int64_t wanted = pixels(size) * face_.scale >> 12;
        const std::int64_t first =
            std::max<std::int64_t>(pixels(start) - (wanted - pixels(size)) / 2, 0);
        // Where the start was held at 0 the full size is kept, so the window moves inwards. At the
        // far edge it is cut off, and the outer maximum keeps the end from falling before the
        // start.
        return festat::Span{first, std::max(first, std::min<std::int64_t>(first + wanted, whole))};
    };
    const sRectSize size = sensor_size_of(meta);
    face_.whiteBalance =
        Area{enlarged(left, width, size.width), enlarged(top, height, size.height)}.rect();
}

void StatsPipe::ConfigAWBWindow4FD() {
    const Area face = Area::of(face_.whiteBalance);
    // Window 2 covers 40 percent of the enlarged face in each direction and window 3 covers 60.
    for (const auto& [id, tenths] : {std::pair{2u, 4}, std::pair{3u, 6}}) {
        // Without a face the windows are disabled and put at a fixed place, so that they don't
        // keep the last face's position.
        if (!has_area(face_.whiteBalance)) {
            engine_.AWBAECongfig(id, false);
            engine_.AWBAEWindowCongfig(id, 0, 0, 100, 100);
            continue;
        }
        const auto middle = [tenths](festat::Span it) {
            const std::int64_t size = it.size() * tenths / 10;
            // Both windows share the face's centre. For a span of 1900 to 2500 and 4 tenths, the
            // size is 240 and the window runs from 2080 to 2320.
            return festat::Span::of(it.start + it.size() / 2 - size / 2, size);
        };
        ConfigAWBWindow(id, Area{middle(face.x), middle(face.y)}.rect());
    }
}
