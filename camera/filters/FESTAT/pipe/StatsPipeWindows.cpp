// The windows of focus and white balance, and what the host is told of them.

#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/filters/FESTAT/pipe/common.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"

using festat::has_area;

namespace {

/// Bytes of the host's focus section.
constexpr std::size_t host_face_window = 156, host_windows = 2844;

template <typename T>
void put_in_focus_section(const HostBlock& host, std::size_t at, const T& value) {
    const std::span section = host.bytes(CISP_META_DATA_AF);
    if (!section.empty()) std::memcpy(&section[at], &value, sizeof(value));
}

} // namespace

StatsPipe::Area StatsPipe::AdjustWindowForPreISPCrop(const sBTRect& rect) const {
    const Area it = Area::of(rect);
    if (x.cropSize == 0 || y.cropSize == 0 || (x.cropSize == x.input && y.cropSize == y.input))
        return it;
    return {x.cropped(it.x), y.cropped(it.y)};
}

StatsPipe::Area StatsPipe::PlacedForFocus(const sBTRect& rect) const {
    const Area it = AdjustWindowForPreISPCrop(rect);
    return {x.placed(it.x, festat::focus_margins_x), y.placed(it.y, festat::focus_margins_y)};
}

void StatsPipe::ConfigAFWindow(u32 id, const sBTRect& rect) {
    PELLUM_CHECK(PRE, id < FE_NUM_AF_WINDOWS);
    const auto [x0, y0, x1, y1] = PlacedForFocus(rect).region();
    engine_.AFWindowCongfig(id, x0, y0, x1, y1);
    PELLUM_MESSAGE(DbgLevelGet(), "%s: ch %zu Set AFWindow[%d], x=%d, y=%d, w=%d, h=%d.\n",
                   NameGet(), channel_, id, x0, y0, x1 - x0, y1 - y0);
}

void StatsPipe::ConfigAWBWindow(u32 id, sBTRect rect) {
    if (y.cropSize != 0) rect.height = std::min(rect.height, y.cropSize * 9 / 10);
    const Area cropped = AdjustWindowForPreISPCrop(rect);
    const auto [x0, y0, x1, y1] = Area{x.placed(cropped.x, {}), y.placed(cropped.y, {})}.region();
    if (x1 == x0 || y1 == y0) return;
    engine_.AWBAEWindowCongfig(id, x0, y0, x1, y1);
    engine_.AWBAECongfig(id, true);
    PELLUM_MESSAGE(DbgLevelGet(),
                   "AWBWindow[%d], x=%d, y=%d, w=%d, h=%d. startX %d startY %d endX %d endY %d\n",
                   id, rect.x, rect.y, rect.width, rect.height, x0, y0, x1, y1);
}

sBTRect StatsPipe::AFWindowRead(u32 id) const {
    sBTRect rect;
    engine_.AFWindowGet(id, &rect);
    return Unmapped(rect);
}

void StatsPipe::UpdateAFWindow(int id, const sBTRect& rect) {
    constexpr int first_window = 0, last_window = FE_NUM_AF_WINDOWS - 1;
    ConfigAFWindow(id, rect);
    given_.focusWindows[id] = bracket_.saved.window[id] = rect; // a bracket may be under way
    if (HasDenseTiles() && has_area(given_.regions[FESTAT_AF_TILES])) {
        const bool tapped = id == last_window && has_area(rect);
        if (id == first_window || tapped) DenseGridPlace(true);
        if (tapped) TapMap(given_.focusWindows[first_window], rect);
    }
    if (id == face_.window) {
        const bool faceless = festat::same(face_.focus, face_.focusDefault);
        face_.focusDefault = rect;
        if (faceless) face_.focus = face_.focusDefault;
    }
    if (id == floatingWindow_) floatingRect_ = rect;
}

/// A tap has all sixteen windows, in four rows. Without a first one the last is all there is.
void StatsPipe::TapMap(const sBTRect& first, const sBTRect& last) {
    const Area from = PlacedForFocus(has_area(first) ? first : last), to = PlacedForFocus(last);
    const Area tapped = {{from.x.start, to.x.end}, {from.y.start, to.y.end}};
    if (tapped.x.size() > 0 && tapped.y.size() > 0) MapAFRoi2DenseAFTileGrid(2, tapped, 4, 4);
}

// --- each frame ----------------------------------------------------------------------------------

void StatsPipe::WindowsProcess(const sMetaData& meta, const HostBlock& host) {
    if (auto* const input = host.section<sCIspMetaDataSharedInput>()) {
        input->statBinning[0] = x.shift;
        input->statBinning[1] = y.shift;
        input->statScale[0] = x.ratio;
        input->statScale[1] = y.ratio;
    }
    const bool hasFace = face_.focus.width != 0 || face_.focus.height != 0;
    const struct {
        u32 id;
        sRect16 rect;
    } faceWindow = {hasFace ? face_.window : FE_STATS_NO_WINDOW, sRect16::of(face_.focus)};
    put_in_focus_section(host, host_face_window, faceWindow);

    ConfigAFWindow4BracketCapture(meta);
    const bool inBracket = bracket_.applied;
    if (!inBracket) {
        sBTRect floating = floatingRect_;
        const sBTRect& it = meta.controlROI; // in thousandths
        if (const auto* const windows = CProcWindowService::instance; windows && has_area(it)) {
            const auto [width, height] = *windows->ProcWindowOutputSizeGet(
                meta.channel, PROC_WINDOW_SIZE_SENSOR, meta.frameCount);
            floating = {static_cast<std::int32_t>(width) * it.x / 1000,
                        static_cast<std::int32_t>(height) * it.y / 1000, width * it.width / 1000,
                        height * it.height / 1000};
        }
        ConfigAF4Floating(floating);
    }
    FacesProcess(meta, !inBracket);
    if (!inBracket) DrawAFWindows(meta);
}

void StatsPipe::ConfigAF4Floating(const sBTRect& rect) {
    header_.floatingAFWindow = floatingWindow_;
    header_.floatingAFSize = {};
    if (floatingWindow_ == FE_STATS_NO_WINDOW) return;
    ConfigAFWindow(floatingWindow_, rect);
    // Focus takes it together with the engine's start, which the crop has moved.
    if (has_area(rect)) header_.floatingAFSize = PlacedForFocus(rect).size();
    engine_.AFCongfig(floatingWindow_, has_area(rect));
}

void StatsPipe::AFWindowsProgram(const sCFEStatAFWindowsSet& windows) {
    for (u32 id = 0; id < FE_NUM_AF_WINDOWS; ++id) {
        ConfigAFWindow(id, windows.window[id]);
        engine_.AFCongfig(id, windows.enable[id] != 0);
    }
}

/// A bracket has windows of its own, from its first frame to its last. The host may send the next
/// one's meanwhile.
void StatsPipe::ConfigAFWindow4BracketCapture(const sMetaData& meta) {
    const bool wasUnderWay = std::exchange(bracket_.underWay, meta.ae.bracketingCapture != 0);
    if (bracket_.underWay && !wasUnderWay && std::exchange(bracket_.configured, false)) {
        bracket_.wanted = std::exchange(bracket_.next, {});
        bracket_.applied = true;
    } else if (!bracket_.underWay && std::exchange(bracket_.applied, false)) {
        bracket_.restoresDue = 2;
    }
    if (bracket_.applied) return AFWindowsProgram(bracket_.wanted);
    if (bracket_.restoresDue == 0) return;
    --bracket_.restoresDue;
    AFWindowsProgram(bracket_.saved);
}

void StatsPipe::ValidateFloatingWindow() {
    const auto validate = [this](u32 count, auto isOn, auto get, auto set) {
        for (u32 id = 0; id < count; ++id) {
            if (!(engine_.*isOn)(id)) continue;
            sBTRect rect;
            (engine_.*get)(id, &rect);
            const Area was = Area::of(rect), is = {x.inside(was.x), y.inside(was.y)};
            const auto [x0, y0, x1, y1] = is.region();
            if (is.x != was.x || is.y != was.y) (engine_.*set)(id, x0, y0, x1, y1);
        }
    };
    validate(FE_NUM_AWBAE_WINDOWS, &StatsEngine::IsAWBAEWindowEnable, &StatsEngine::AWBAEWindowGet,
             &StatsEngine::AWBAEWindowCongfig);
    validate(FE_NUM_AF_WINDOWS, &StatsEngine::IsAFWindowEnable, &StatsEngine::AFWindowGet,
             &StatsEngine::AFWindowCongfig);
}

// --- for others ----------------------------------------------------------------------------------

void StatsPipe::UpdateHostMetaAFWindow(const HostBlock& host, const sBTRect& read) {
    if (!host) return;
    sBTRect windows[FE_NUM_AF_WINDOWS];
    for (u32 id = 0; id < FE_NUM_AF_WINDOWS; ++id) {
        const auto [height, width] = header_.afWindowSize[id];
        windows[id] =
            Area{
                festat::Span::of(read.x + x.unscale(header_.afWindowStartX[id]), x.unscale(width)),
                festat::Span::of(read.y + y.unscale(header_.afWindowStartY[id]), y.unscale(height))}
                .rect();
    }
    put_in_focus_section(host, host_windows, windows);
}

void StatsPipe::DrawAFWindows(const sMetaData& meta) const {
    constexpr u32 display_bit = 1u << (8 + eDisplayID_AFWindows);
    CROIService* const regions = CROIService::instance;
    if (regions == nullptr || (regions->roiDrawMask & display_bit) == 0) return;
    const CProcWindowService* const pService = CProcWindowService::instance;
    PELLUM_CHECK(ASSERT, NULL != pService);

    static constexpr std::pair<eProcWindowDomain, eProcWindowSize> outputs[] = {
        {DOMAIN_BES0, PROC_WINDOW_SIZE_BES0},
        {DOMAIN_BES1, PROC_WINDOW_SIZE_BES1},
        {DOMAIN_YCC, PROC_WINDOW_SIZE_YCC}};
    const auto [domain, output] = outputs[std::min<u8>(meta.zoom.option, 2)];
    const sRectSize size =
        *pService->ProcWindowOutputSizeGet(meta.channel, output, meta.frameCount);
    const auto share = [](std::int64_t part, u32 whole) {
        return static_cast<float>(festat::divided(part * 1000, whole)) / 1000;
    };
    sROIDisplayNode node = {meta.timestamp, meta.frameCount, FE_NUM_AF_WINDOWS, {}};
    for (u32 id = 0; id < FE_NUM_AF_WINDOWS; ++id) {
        const sBTRect window = AFWindowRead(id);
        sBTRect it = {};
        if (has_area(window))
            pService->MapAbsoluteRect(meta.channel, DOMAIN_SENSOR, domain, &window, &it,
                                      meta.frameCount, false);
        const bool faint = !engine_.IsAFWindowEnable(id) || id == face_.window;
        node.boxes[id] = {{share(it.x, size.width), share(it.y, size.height),
                           share(it.width, size.width), share(it.height, size.height)},
                          faint      ? 3u
                          : id == 0  ? 4u
                          : id == 15 ? 1u
                                     : 5u};
    }
    regions->DisplaySetNode(meta.channel, eDisplayID_AFWindows, node);
}
