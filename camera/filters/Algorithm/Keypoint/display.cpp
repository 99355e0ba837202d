// What is shown of a frame's key points: a report, and boxes in the picture.

#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/filters/Algorithm/Keypoint/CKeypointFiske.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "camera/wire/general_process.h"

#include <algorithm>
#include <cstring>

namespace {

// Prints nothing when the service or one of the two windows for this frame is absent.
void print_window(const char* name, const sMetaData& meta, eProcWindowCrop crop,
                  eProcWindowSize size) {
    const CProcWindowService* const windows = CProcWindowService::instance;
    if (windows == nullptr) return;
    const auto* const from =
        windows->ProcWindowAbsoluteCropGet(meta.channel, crop, meta.frameCount);
    const auto* const to = windows->ProcWindowOutputSizeGet(meta.channel, size, meta.frameCount);
    if (from != nullptr && to != nullptr)
        CLogger::Print("%s %4d %4d %4d %4d  %4d %4d\n", name, from->x, from->y, from->width,
                       from->height, to->width, to->height);
}

void print_search(const sMetaData& meta) {
    print_window("Keypoint Rect ", meta, PROC_WINDOW_CROP_VISION2, PROC_WINDOW_SIZE_VISION2);
    print_window("VisPipe0Res Rect", meta, PROC_WINDOW_CROP_VISION1, PROC_WINDOW_SIZE_VISION1);
}

} // namespace

// Adapt must have filled pSetting: the thresholds printed are the new ones, not those the frame
// was searched with. The record's own keyCount is printed, which can be larger than the number of
// points read.
void CKeypointFiske::Print(const sMetaData& meta, const Found& found, u32 maxMag) const {
    constexpr std::size_t shown = 25, side = 5;
    constexpr u32 largest = 511;
    const auto& [it, points] = found;
    print_search(meta);
    print_window("sensor crop Rect", meta, PROC_WINDOW_CROP_SENSOR, PROC_WINDOW_SIZE_SENSOR);
    CLogger::Print("CKeypointFiske::%s keyCount = %d clipCount = %d keyOut %p keyOutOffset %d "
                   "maxMag %d\n",
                   __func__, it.keyCount, it.clipCount, static_cast<const void*>(points.data()),
                   it.keyOutOffset, maxMag);
    CLogger::Print("responseShift %d keyOutShift %d startX %d startY %d blkX %d blkY %d\n",
                   it.responseShift, it.keyOutShift, it.startX, it.startY, it.blkX, it.blkY);
    CLogger::Print("keyCountTotal = %d dmaCount = %d\n", 0, it.keyCount);
    // Tiles are numbered in rows of five: number 7 is printed as [1 2].
    for (std::size_t i = 0; i < KEYPOINT_TILES; ++i)
        CLogger::Print("thresh[%2d %2d] = %d\n", int(i / side), int(i % side),
                       pSetting->threshold[i]);
    for (std::size_t i = 0; i < std::min(shown, points.size()); ++i) {
        u32 word;
        // Copies the raw bits, so that the packed word can be printed beside its fields.
        std::memcpy(&word, &points[i], sizeof(word));
        CLogger::Print("%5d %08x (%5d, %5d) = %8d sign = %1d\n", int(i), word, points[i].x,
                       points[i].y, points[i].magnitude, points[i].negative);
    }
    // Counts among the points read, though the lines below set it against the record's keyCount.
    const auto count = [&](u32 magnitude) {
        return int(std::ranges::count_if(
            points, [=](sKeyPointWord point) { return point.magnitude == magnitude; }));
    };
    CLogger::Print("mag zero count %d out of %d\n", count(0), it.keyCount);
    CLogger::Print("mag max  count %d out of %d\n", count(largest), it.keyCount);
}

/// The strongest ones, as boxes in the output that is shown.
void CKeypointFiske::UpdateKeyROI(const sMetaData& meta, const Found& found,
                                  const sFrameExtraInfo* extra) const {
    constexpr _eColor colour = 5;
    CROIService* const pService = CROIService::instance;
    PELLUM_CHECK(ASSERT, NULL != pService);
    sROIDisplayNode node = {};
    node.timeStamp = meta.timestamp;
    node.frameNo = meta.frameCount;
    // Set even with the display off; the boxes then stay zero.
    node.numBoxes = std::min(found.points.size(), std::size(node.boxes));

    const CProcWindowService* const windows = CProcWindowService::instance;
    // The remainder keeps the index inside the array for any channel in the metadata.
    const sKeypointState& state = keypointState[meta.channel % CKEYPOINT_CHANNEL_TOT];
    if (state.displayEnable && windows != nullptr) {
        if (state.printOnce != 0) {
            print_window("Preview Rect", meta, PROC_WINDOW_CROP_BES0, PROC_WINDOW_SIZE_BES0);
            print_search(meta);
        }
        const auto magnitude = [](sKeyPointWord it) -> u32 { return it.magnitude; };
        sKeyPointWord strongest[std::size(node.boxes)];
        // Puts the strongest first and fills as many entries as there are points, up to the number
        // of boxes. That is just numBoxes, so the loop below reads no unset entry.
        std::ranges::partial_sort_copy(found.points, strongest, std::ranges::greater(), magnitude,
                                       magnitude);
        // Stills and alternate frames go to the other output, so both the domain and the size must
        // be that output's.
        const bool second =
            meta.alternateOutput != 0 || (extra != nullptr && extra->kind == FRAME_KIND_STILL);
        const auto domain = second ? DOMAIN_AUX0 : DOMAIN_BES0;
        const auto* const size = windows->ProcWindowOutputSizeGet(
            meta.channel, second ? PROC_WINDOW_SIZE_AUX0 : PROC_WINDOW_SIZE_BES0, meta.frameCount);
        for (std::size_t i = 0; i < node.numBoxes; ++i) {
            // Boxes get smaller as boxShift grows: 0 gives 16, 1 gives 8, and 5 or more gives 0.
            // The limit of 31 is there because a shift by 32 or more is undefined.
            const u32 side = 16u >> std::min<u32>(found.record.boxShift, 31);
            const float half = float(side) / 2;
            // The point is the box's middle. At the left or top edge the box is moved, not cut:
            // with side 8, x = 3 would start at -1 but starts at 0, still 8 wide.
            const sBTRect box = {int(std::max(float(strongest[i].x) - half, 0.0f)),
                                 int(std::max(float(strongest[i].y) - half, 0.0f)), side, side};
            sBTRect mapped = {};
            windows->MapAbsoluteRect(meta.channel, DOMAIN_VISION2, domain, &box, &mapped,
                                     meta.frameCount, false);
            node.boxes[i].color = colour;
            // Such a box keeps its zero rectangle but still counts in numBoxes.
            if (size == nullptr || mapped.width == 0 || mapped.height == 0) continue;
            const float width = float(size->width), height = float(size->height);
            // Fractions of the output's size, so 320 of 640 is 0.5.
            node.boxes[i].rect = {float(mapped.x) / width, float(mapped.y) / height,
                                  float(mapped.width) / width, float(mapped.height) / height};
        }
    }
    pService->DisplaySetNode(meta.channel, eDisplayID_Keypoints, node);
}
