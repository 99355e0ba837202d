#pragma once
// A small preview, and what the host and the sensor's model can tell of its exposure.

#include "camera/records/host/metadata.h"
#include "camera/records/host/sections_3a.h"
#include "chip/host/camera/camera_system.h"
#include "chip/host/camera/preview_stream.h"

#include <utility>

namespace camera::demo {

class ExposureWatch {
  public:
    /// What one frame's metadata say.
    struct Reading {
        unsigned brightness = 0; ///< 200 is the target
        unsigned microseconds = 0;
        double gain = 0;
        unsigned lux = 0, flickerHertz = 0;
        bool stable = false, locked = false, inBracket = false;
        unsigned luma = 0;    ///< in the middle of the picture
        bool metered = false; ///< otherwise only time, gain and luma are this frame's
        unsigned kelvin = 0;
        double red = 0, blue = 0; ///< the gains of white balance
        double headroom = 1; ///< bright scenes are taken that much darker, for their highlights

        double exposure() const { return microseconds * gain; }
        double eit() const { return exposure() * headroom; }
    };

    ExposureWatch(chip::CameraSystem& system, std::uint16_t channel)
        : stream(system.camera, channel) {
        stream.on_picture = [this](const chip::PreviewStream::Picture& it) { take(it); };
    }

    bool configure(std::uint32_t configuration) {
        return stream.configure(configuration, 528, 378);
    }
    /// Reads the frames to come, until `enough` says so of one, or `most` have passed. Empty when
    /// the stream has ended.
    std::vector<Reading> watch(unsigned most, bool (*enough)(const Reading&) = nullptr) {
        readings_.clear();
        do
            if (!stream.wait_for_pictures(1)) return {};
        while (readings_.size() < most && (enough == nullptr || !enough(last)));
        return readings_;
    }
    static bool is_level(const Reading& it) { return it.brightness >= 192 && it.brightness <= 208; }

    chip::PreviewStream stream;
    Reading last;
    const char* save_next_as = nullptr;

  private:
    void take(const chip::PreviewStream::Picture& picture) {
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto* const it = block.section<sCIspMetaDataSharedAE>();
        if (it == nullptr) return;
        last = {it->sceneBrightness,
                it->exposureTime,
                it->gainAnalog / 256.0 * it->gainSensor / 256 * it->gainDigi / 256,
                it->luxLevel,
                it->flickerFreq >> 16,
                it->aeStable != 0,
                it->aeSuspended != 0,
                it->bracketingCapture != 0,
                picture.ycc(picture.width / 2, picture.height / 2)[0],
                it->aeValid != 0};
        last.headroom = it->ev0Ratio / 256.0;
        if (const auto* const awb = block.section<sCIspMetaDataSharedAWB>()) {
            last.kelvin = awb->cct;
            last.red = awb->wbGain[0] / 4096.0;
            last.blue = awb->wbGain[2] / 4096.0;
        }
        if (const char* const path = std::exchange(save_next_as, nullptr)) picture.save(path);
        readings_.push_back(last);
    }

    std::vector<Reading> readings_;
};

} // namespace camera::demo
