#pragma once
// The newest faces of a frame's camera, from the region service, in the form that the cores take.

#include "arch/saturate.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/records/faces/faces.h"
#include "camera/records/metadata.h"

#include <cstring>
#include <optional>

class FrameFaces {
  public:
    /// After so long they are elsewhere.
    static constexpr std::uint64_t oldest = 2000 * ISP_TIME_CODES_PER_MS;

    /// The newest that have been found for a camera. False: there are none, or they are too old for
    /// the frame, since who has found them may have stopped, or rests.
    static bool Newest(const sMetaData& meta, std::size_t channel, _sROIInfoNode& node) {
        const CROIService* const regions = CROIService::instance;
        return regions != nullptr && channel < CROIService::maxChannel &&
               regions->GetLatest(eROIIndex_Face, &node, std::uint32_t(channel)) == 0 &&
               meta.timestamp <= node.timeStamp + oldest;
    }

    /// `place` turns an sROIWindow into an optional sCIspFDRect, in a frame of the size `window`;
    /// a face without a place is left out. False: nobody looks for faces any more. The list is
    /// empty then, and makes the core forget the last faces.
    template <typename Place>
    bool Take(const sMetaData& meta, eProcWindowSize window, Place&& place) {
        descr = {};
        if (CProcWindowService::instance == nullptr || !Newest(meta, meta.channel, node_))
            return false;
        const sRectSize size = SizeOf(meta, window);
        descr.frameNo = node_.frameNo;
        std::memcpy(descr.timeStamp, &node_.timeStamp, sizeof(descr.timeStamp));
        descr.frameWidth = size.width;
        descr.frameHeight = size.height;
        descr.focusFaceIndex = FD_NO_FACE;
        float largest = 0;
        const auto found = node_.Windows();
        for (const sROIWindow& entry : found.first(std::min(found.size(), FD_FACE_COUNT_MAX))) {
            const std::optional<sCIspFDRect> rect = place(entry);
            if (!rect) continue;
            if (const float area = entry.rect.width * entry.rect.height; area > largest) {
                largest = area;
                descr.focusFaceIndex = std::int32_t(descr.faceCount);
            }
            sCIspFDProcFaceDescr& face = faces[descr.faceCount++] = {};
            face.rect = *rect;
            face.present = entry.producerFlags[0];
            face.confidence = arch::saturate<std::uint32_t>(entry.gateValue);
            face.id = entry.id;
        }
        return true;
    }

    /// What Take() has worked on.
    const _sROIInfoNode& Found() const { return node_; }

    /// From fractions of the sensor's frame to pixels of what the statistics look at, before they
    /// scale it. `half` is added to a position before it is cut to a whole number.
    static sCIspFDRect InStatistics(const sMetaData& meta, const sFloatRect& rect, float half = 0) {
        const auto cropOf = [&](eProcWindowCrop crop) {
            return *CProcWindowService::instance->ProcWindowAbsoluteCropGet(meta.channel, crop,
                                                                            meta.frameCount);
        };
        const sBTRect sensor = cropOf(PROC_WINDOW_CROP_SENSOR);
        const sBTRect base = meta.onTheFlyStats ? sBTRect{} : cropOf(PROC_WINDOW_CROP_BASE);
        const auto [width, height] = SizeOf(meta, PROC_WINDOW_SIZE_SENSOR);
        const auto place = [&](float fraction, std::uint32_t size, std::int32_t origin) {
            const std::int64_t at = arch::saturate<std::uint16_t>(fraction * float(size) + half);
            return std::int32_t(std::max<std::int64_t>(at - origin, 0));
        };
        return {place(rect.x, width, sensor.x + base.x), place(rect.y, height, sensor.y + base.y),
                arch::saturate<std::uint32_t>(rect.width * float(width)),
                arch::saturate<std::uint32_t>(rect.height * float(height))};
    }

    sCIspFDProcDescr descr = {};
    sCIspFDProcFaceDescr faces[FD_FACE_COUNT_MAX] = {};

  private:
    static sRectSize SizeOf(const sMetaData& meta, eProcWindowSize window) {
        return *CProcWindowService::instance->ProcWindowOutputSizeGet(meta.channel, window,
                                                                      meta.frameCount);
    }

    _sROIInfoNode node_ = {}; ///< too large for the smaller stacks
};
