// From the region service's objects to regions on the sensor, and back to boxes in the preview.

#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/filters/Algorithm/PDAF/clock.h"
#include "camera/filters/Algorithm/PDAF/filter/Cameras.h"
#include "camera/system/CSystemConfigurator.h"

#include <optional>

namespace PDAF {
namespace {

/// What an object's rectangle is a part of.
std::optional<eProcWindowSize> size_of(std::uint32_t domain) {
    // An unknown domain has no size, and fetchObjects then drops all objects, since their
    // rectangles couldn't be scaled.
    switch (domain) {
    case DOMAIN_SENSOR:
        return PROC_WINDOW_SIZE_SENSOR;
    case DOMAIN_BES0:
        return PROC_WINDOW_SIZE_BES0;
    case DOMAIN_AUX1:
        return PROC_WINDOW_SIZE_AUX1;
    case DOMAIN_ALGO:
        return PROC_WINDOW_SIZE_ALGO;
    case DOMAIN_VISION0:
        return PROC_WINDOW_SIZE_VISION0;
    case DOMAIN_DEPTH:
        return PROC_WINDOW_SIZE_DEPTH;
    default:
        return {};
    }
}

// Rounds to the nearest pixel: 667 thousandths of 1920 are 1280.64 and give 1281. The product is
// made in 64 bits, so that a large size can't overflow it.
sBTRect pixels_of(const Rect& thousandths, const sRectSize& size) {
    const auto pixels = [](int part, std::uint32_t of) {
        return (std::int64_t{part} * of + 500) / 1000;
    };
    return {static_cast<std::int32_t>(pixels(thousandths.start.x, size.width)),
            static_cast<std::int32_t>(pixels(thousandths.start.y, size.height)),
            static_cast<std::uint32_t>(pixels(thousandths.size.x, size.width)),
            static_cast<std::uint32_t>(pixels(thousandths.size.y, size.height))};
}

/// One camera's view, which may be another's than the one that is asked for.
struct View {
    // It also selects the object list and the geometry that are asked of the services.
    std::uint8_t camera;
    float scale; ///< of the own camera's view in this one's
};

/// Where an object lies in the raw frame of its own camera.
sBTRect in_raw(const _sROIInfoNode& node, const sFloatRect& rect, const sRectSize& size,
               std::uint8_t camera) {
    // Adds a half to round, and saturates to 16 bits, so that a wild value from the detector ends
    // at the limit instead of wrapping.
    const auto pixels = [](float part, std::uint32_t of) {
        return std::int32_t{arch::saturate<std::int16_t>(part * static_cast<float>(of) + 0.5f)};
    };
    // The sizes are unsigned, so negative ones become 0 first; a cast alone would make them huge.
    const sBTRect there = {
        pixels(rect.x, size.width), pixels(rect.y, size.height),
        static_cast<std::uint32_t>(std::max(pixels(rect.width, size.width), 0)),
        static_cast<std::uint32_t>(std::max(pixels(rect.height, size.height), 0))};
    sBTRect raw = {};
    // Mapped with the frame in which the object was found, not the current one, as the object's
    // position belongs to that frame.
    CProcWindowService::instance->MapAbsoluteRect(camera,
                                                  static_cast<eProcWindowDomain>(node.roiType),
                                                  DOMAIN_SENSOR, &there, &raw, node.frameNo, false);
    return raw;
}

/// The same in the raw frame of the camera beside it.
sBTRect in_partner(const View& from, const sBTRect& raw, std::uint32_t frame,
                   const sRectSize& size) {
    // 0.25 becomes 250. Negative parts end at 0, because the type is unsigned.
    const auto thousandths = [](float part) { return arch::saturate<std::uint16_t>(part * 1000); };
    sFloatRect parts;
    // Goes in three steps: to parts of the other camera's raw frame, by the ratio of the views to
    // parts of this one's, and from there to this one's pixels.
    CProcWindowService::instance->NormalizeRawRect(from.camera, &raw, &parts, frame);
    const sCIspRectNormalized there = {thousandths(parts.x), thousandths(parts.y),
                                       thousandths(parts.width), thousandths(parts.height)};
    sCIspRectNormalized here = {};
    CProcWindowService::MapRawNormalizedRect(from.scale, &there, &here);
    return pixels_of({{here.x, here.y}, {here.width, here.height}}, size);
}

/// From pixels of the raw frame to those of the sensor, as far as it is read out.
Rect on_sensor(const Sensor& sensor, const sBTRect& raw) {
    // With binning 2 and a window that starts at 100, x = 50 and a width of 30 in the raw frame
    // become 200 and 60 on the sensor. What lies outside the window is cut off.
    const auto& [window, binningX, binningY] = sensor.config;
    return Rect{{window.start.x + binningX * raw.x, window.start.y + binningY * raw.y},
                {binningX * static_cast<std::int32_t>(raw.width),
                 binningY * static_cast<std::int32_t>(raw.height)}}
        .intersected(window);
}

} // namespace

// Looks for a fresh list of faces, first the camera's own and then its partner's, and converts
// each face to the sensor's pixels. The channel must exist, since its sensor is needed for that.
void Cameras::fetchObjects(std::size_t ch, const sMetaData& meta) {
    constexpr std::uint64_t patience = 500; // ms
    ROIManager& manager = roiManagers[ch];
    const CROIService* const pROIService = CROIService::instance;
    const CProcWindowService* const geometry = CProcWindowService::instance;
    // Each way out without objects goes through here, so that the regions of an earlier frame
    // don't stay.
    const auto none = [&] {
        manager.miniMap.clear(false);
        manager.setObjects({});
    };
    if (pROIService == nullptr || geometry == nullptr) return none();

    const auto own = static_cast<std::uint8_t>(ch);
    // The own view comes first and has the scale 1; the search below takes the first that fits, so
    // the partner is asked only if the own list is missing or too old.
    View views[2] = {{own, 1}};
    std::size_t viewCount = 1;
    CSystemConfigurator* const system = CSystemConfigurator::Instance();
    // The partner joins only if this camera's bit is set in multiCamMask. The subtraction swaps
    // the pair: if TELE_CAM_CH is 1, 0 gives 1 and 1 gives 0.
    if (ch <= TELE_CAM_CH && system != nullptr &&
        (system->SysConfigGet()->multiCamMask >> ch & 1) != 0)
        views[viewCount++] = {static_cast<std::uint8_t>(TELE_CAM_CH - ch), meta.msFovRatio[ch]};

    const std::uint64_t now = milliseconds();
    // The order of the conditions matters: the index is needed to fetch the node, and the node for
    // its time. Each try may overwrite found_, which after a success holds the list of the view
    // that was chosen.
    const View* const view = std::find_if(views, views + viewCount, [&](const View& it) {
        std::uint64_t index, next;
        bool predicted = false;
        return pROIService->GetIndexByTs(eROIIndex_Face, 0, index, next, predicted, it.camera) ==
                   0 &&
               pROIService->GetByIndex(eROIIndex_Face, index, &found_, it.camera, false) == 0 &&
               time_of(found_.timeStamp) + patience >= now;
    });
    if (view == views + viewCount) return none();
    const auto domain = size_of(found_.roiType);
    if (!domain) return none();

    // Two sizes of two frames: the own raw frame as of now, for the result, and the picture in
    // which the faces were found, for the input.
    const sRectSize raw = *geometry->ProcWindowOutputSizeGet(own, PROC_WINDOW_SIZE_SENSOR,
                                                             meta.frameCount),
                    size =
                        *geometry->ProcWindowOutputSizeGet(view->camera, *domain, found_.frameNo);
    ROIManager::Roi rois[ROIManager::objectsMax];
    const auto windows = found_.Windows();
    // Faces beyond objectsMax are left out, in the order of the list.
    const std::size_t used = std::min(windows.size(), std::size(rois));
    for (std::size_t i = 0; i < used; ++i) {
        const sROIWindow& object = windows[i];
        sBTRect rect = in_raw(found_, object.rect, size, view->camera);
        // Only a face from the partner takes this detour; an own one is already in the right raw
        // frame.
        if (view->camera != own) rect = in_partner(*view, rect, found_.frameNo, raw);
        rois[i] = {RoiType::HUMAN_FACE, on_sensor(at(ch)->sensor(), rect), object.gateValue,
                   object.producerFlags[0] != 0};
    }
    manager.miniMap.clear(false);
    manager.setObjects(std::span(rois, used));
}

// Sends up to three boxes to the display: the region, what is in focus in it, and the spare one.
// They are mapped from raw pixels to the preview and given as parts of its size.
void Cameras::showRegions(std::size_t ch, const Output& output) const {
    constexpr _eColor colors[] = {40, 27, 29};
    constexpr int inset = 10; // of a region without a place of its own
    CROIService* const regions = CROIService::instance;
    const CProcWindowService* const geometry = CProcWindowService::instance;
    // recordedROIs turns it on at all; its lowest bit decides whether there are boxes.
    if (recordedROIs == 0 || regions == nullptr || geometry == nullptr) return;
    const auto pipe = static_cast<std::uint8_t>(ch);
    const std::uint32_t frame = output.frameInfo.frameNumber.low;
    sROIDisplayNode node = {};
    node.timeStamp = IspTimeStampGet(ch);
    node.frameNo = frame;
    if ((recordedROIs & 1) != 0) {
        const sRectSize raw =
            *geometry->ProcWindowOutputSizeGet(pipe, PROC_WINDOW_SIZE_SENSOR, frame);
        const sRectSize shown = *geometry->ProcWindowOutputSizeGet(pipe, PROC_WINDOW_SIZE_BES0, 0);
        // At least 1, as the boxes are divided by it and the size may be 0.
        const auto width = static_cast<float>(std::max(shown.width, 1u)),
                   height = static_cast<float>(std::max(shown.height, 1u));
        const InFocusRoi& roi = output.inFocusRoi;
        sBTRect before = {};
        const _eColor* color = colors;
        for (const Rect* const it : {&roi.roi, &roi.inFocus, &roi.spare}) {
            const sBTRect from = pixels_of(*it, raw);
            sBTRect to = {};
            geometry->MapAbsoluteRect(pipe, DOMAIN_SENSOR, DOMAIN_BES0, &from, &to, frame, false);
            // A region that maps to nothing is drawn inside the box before it: after 100 x 60 at
            // (20, 20) comes 80 x 40 at (30, 30). The sizes are unsigned, so no more is taken off
            // than there is; a box up to 20 wide leaves nothing and is skipped below.
            if (to.width == 0 || to.height == 0)
                to = {before.x + inset, before.y + inset,
                      before.width - std::min(before.width, 2u * inset),
                      before.height - std::min(before.height, 2u * inset)};
            // The colour is taken before the skip, so that each region keeps its own even if one
            // before it isn't drawn.
            const _eColor own = *color++;
            if (to.width == 0 || to.height == 0) continue;
            before = to;
            node.boxes[node.numBoxes++] = {
                {static_cast<float>(to.x) / width, static_cast<float>(to.y) / height,
                 static_cast<float>(to.width) / width, static_cast<float>(to.height) / height},
                own};
        }
    }
    // Sent even without boxes, with the time and the frame number alone.
    regions->DisplaySetNode(ch, eDisplayID_PDAF, node);
}

} // namespace PDAF
