#pragma once
// A host that looks for a white dot of the scene, in the preview and among the key points.

#include "camera/records/faces/detection.h"
#include "chip/devices/scene/scene.h"
#include "chip/host/camera/preview_stream.h"

#include <algorithm>
#include <cmath>

namespace camera::demo {

class DotWatch {
  public:
    static constexpr std::uint16_t wide = 0;

    explicit DotWatch(chip::CameraHost& host) : host_(host) {
        stream_.on_picture = [this](const auto& picture) { take(picture); };
    }

    /// The camera is on already.
    bool watch(chip::Scene& scene, unsigned pictures) {
        constexpr std::uint32_t binned = 8;
        scene.surfaces =
            chip::subjects::grey_card(2) +
            chip::Surfaces{{chip::Area::around(0.21f, -0.13f, 0.01f, 0.01f), chip::grey(0.95f), 2}};
        return host_.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                   wide, {.section = CISP_META_DATA_KEYPOINTS, .enable = 1}) &&
               stream_.configure(binned, 1056, 756) &&
               host_.ask<CISP_CMD_CH_PDE_OUTPUT_ENABLE>(wide, {.first = 1}) &&
               host_.ask<CISP_CMD_CH_KEYPOINT_ENABLE_SET>(wide, {.value = 1}) && stream_.start(6) &&
               stream_.wait_for_pictures(pictures) && stream_.stop();
    }

    std::vector<unsigned> thresholds; ///< of the middle's tile, whenever it changed
    unsigned shown = 0;               ///< pictures with the dot: the first ones are too dark
    unsigned found = 0;               ///< of these, where a key point lies on it

  private:
    void take(const chip::PreviewStream::Picture& picture) {
        const chip::HeldTime held(host_.host().coprocessor());
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto* const how = block.section<sCIspMetaDataSharedKeypoints>();
        const auto* const list = block.section<sCIspMetaDataSharedFoundKeypoints>();
        if (how == nullptr || list == nullptr) return;
        const unsigned threshold = how->threshold[KEYPOINT_TILES / 2];
        if (thresholds.empty() || thresholds.back() != threshold) thresholds.push_back(threshold);

        double x = 0, y = 0, bright = 0;
        for (std::uint32_t i = 0; i < picture.width * picture.height; ++i)
            if (picture.ycc(i % picture.width, i / picture.width)[0] > 200) {
                x += i % picture.width + 0.5;
                y += i / picture.width + 0.5;
                ++bright;
            }
        if (bright == 0) return;
        ++shown;
        x *= how->size.width / (bright * picture.width);
        y *= how->size.height / (bright * picture.height);
        found += std::any_of(list->points, list->points + list->keyCount, [&](const auto& it) {
            return std::abs(it.x + 0.5 - x) < 4 && std::abs(it.y + 0.5 - y) < 4 && it.magnitude > 0;
        });
    }

    chip::CameraHost& host_;
    chip::PreviewStream stream_{host_, wide};
};

} // namespace camera::demo
