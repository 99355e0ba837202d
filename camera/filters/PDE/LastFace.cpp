/*
 * Asks CROIService for the newest face window, turns away what is too old, empty or too small, and
 * converts the rest to the infrared frame's pixels. The checks run in that order, and each refusal
 * gives back a default sCPDEFace. Callers therefore have to look at `valid` before they use the
 * place or the depth.
 */
#include "camera/filters/PDE/LastFace.h"

#include "camera/common/SysUtil.h"
#include "camera/filters/Algorithm/3A/common/FrameFaces.h"
#include "camera/records/channels.h"

sCPDEFace GetLastFace(const sMetaData& meta, bool isColor, std::uint32_t timeout, int debugLevel) {
    const auto found = [&](const sCPDEFace& face, const char* text, std::uint64_t age) {
        PELLUM_MESSAGE(debugLevel, "%s: x:%d y:%d width:%d height:%d depth:%d age:%d iscolor:%d",
                       text, face.x, face.y, face.width, face.height, face.depth,
                       static_cast<int>(age), isColor);
        return face;
    };
    // Compared before all else, so the made-up face needs neither a service nor a detector.
    if (timeout == face_timeout_for_tests)
        return found({true, 424, 528, 256, 256, 400, isColor}, "Fake Face Found", 0);

    const CROIService* const regions = CROIService::instance;
    if (regions == nullptr || CProcWindowService::instance == nullptr) {
        PELLUM_MESSAGE(debugLevel, "No CROIService!");
        return {};
    }
    // `meta` is the infrared frame's, so a colour face needs its channel named here. The bound is
    // checked before the lookup.
    const std::uint32_t channel = isColor ? RGB_CAM_CH : meta.channel;
    _sROIInfoNode node;
    if (channel >= CROIService::maxChannel ||
        regions->GetLatest(isColor ? eROIIndex_Face : eROIIndex_KVZ, &node, channel) != 0) {
        PELLUM_MESSAGE(debugLevel, "GetFaceByIndex failed rc=%d(C:%d)!", -1, isColor);
        return {};
    }
    const std::uint64_t now = IspTimeCodeGet();
    // Ticks become microseconds: five milliseconds' worth gives 5000. A stamp that isn't in the
    // past gives age 0, where an unsigned difference would wrap to a huge age.
    const std::uint64_t age =
        now > node.timeStamp ? (now - node.timeStamp) * 1000 / ISP_TIME_CODES_PER_MS : 0;
    if (age > timeout) {
        PELLUM_MESSAGE(debugLevel, "Face too old! (%d > %d)", static_cast<int>(age), timeout);
        return {};
    }
    // A detector that has looked and found no face leaves a recent node without windows, so this
    // comes before the first window is read.
    if (node.Windows().empty()) {
        PELLUM_MESSAGE(debugLevel, "No face found! (C:%d)", isColor);
        return {};
    }

    const sROIWindow& window = node.windows[0];
    float pose_and_distance[4];
    // Copied bytewise, so the producer's data needs no particular type or alignment. The last of
    // the four floats becomes the depth.
    std::memcpy(pose_and_distance, window.producerData, sizeof(pose_and_distance));
    const sCIspFDRect place = FrameFaces::InStatistics(meta, window.rect);
    const sCPDEFace face = {true,
                            static_cast<std::uint32_t>(place.x),
                            static_cast<std::uint32_t>(place.y),
                            static_cast<std::uint32_t>(place.width),
                            static_cast<std::uint32_t>(place.height),
                            arch::saturate<std::uint32_t>(pose_and_distance[3]),
                            isColor};
    constexpr std::uint32_t color_width_least = 400;
    found(face, "Face Found", age);
    // The limit applies to the converted width and to colour faces only: 399 is refused, 400 is
    // enough, and an infrared face passes at any width.
    if (!isColor || face.width >= color_width_least) return face;
    PELLUM_MESSAGE(debugLevel, "Face is too small!");
    return {};
}
