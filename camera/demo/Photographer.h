#pragma once
// A small preview, and the stills that a host can ask for beside it.

#include "camera/records/exposure/plans.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_pipeline.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/camera/shading.h"

namespace camera::demo {

class Photographer {
  public:
    /// A picture, with what its metadata says.
    struct Shot {
        bool still = false, metered = false;
        unsigned frame = 0, microseconds = 0;
        double gain = 0;
        unsigned luma = 0;        ///< in the middle
        double level = 0;         ///< of the raw frame there, above black; if it comes, too
        unsigned flashPhase = 0;  ///< 0 without a flash
        unsigned flashOutput = 0; ///< 1 or 2 for the stills of a flash
        unsigned bracketIndex = 0, lensPosition = 0;
        sRect16 focusWindow = {}; ///< the first one, in thousandths
        unsigned toneLux = 0;     ///< the scene's light, as tone mapping counts it

        double exposure() const { return microseconds * gain; }
    };

    Photographer(chip::CameraHost& camera, std::uint16_t channel)
        : stream(camera, channel), camera_(camera), channel_(channel) {
        stream.on_picture = [this](const chip::PreviewStream::Picture& it) { take(it); };
    }

    bool start(std::uint32_t configuration, std::uint32_t width, std::uint32_t height) {
        // Previews wait until a pre-flash has ended. There must be buffers for the frames after
        // them, too: a still is told of in its frame's metadata.
        constexpr unsigned buffers = 14;
        // A flash's still waits for a tone map of its own.
        return chip::start_shading_and_tones(camera_, channel_) &&
               stream.configure(configuration, width, height) &&
               stream.set_output(stream.still, width, height) && stream.start(buffers);
    }
    /// The tone map brings its own curve then, which saves a flash one pass.
    bool use_local_tones() {
        return bool(camera_.ask<CISP_CMD_CH_LTM_RGB_TONE_CURVE_ENABLE>(channel_, {.value = 1}));
    }
    /// Two steps below, at, and two above the preview's exposure. The frame before them comes
    /// as a still, too.
    bool bracket() {
        return ask_for(4, [&] {
            return camera_.ask<CISP_CMD_CH_AE_BRACKETING_MODE_SET>(
                       channel_, {.mode = AE_BRACKET_MODE_AUTO}) &&
                   camera_.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
                       channel_, {.count = 3, .values = {-2 * 256, 0, 2 * 256}});
        });
    }
    bool flash(bool focus = false, bool redEye = false) {
        return ask_for(redEye ? 2 : 1, [&] {
            return camera_.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(
                channel_,
                {.autofocus = focus, .delay = 40, .maxLoad = 0x10000, .auxFrameType = redEye});
        });
    }

    chip::PreviewStream stream;
    std::vector<Shot> shots; ///< since the last request
    std::vector<Shot> stills() const {
        std::vector<Shot> found;
        std::ranges::copy_if(shots, std::back_inserter(found), &Shot::still);
        return found;
    }

  private:
    bool ask_for(std::size_t count, auto request) {
        constexpr unsigned patience = 100; // frames
        shots.clear();
        if (!request()) return false;
        while (stills().size() < count)
            if (shots.size() > patience || !stream.wait_for_pictures(1)) return false;
        return true;
    }
    /// The level of the darkest colour, which is the last to reach white, in the sensor's own bits.
    static double level_of(const chip::RawFrame& raw, const sCIspMetaDataSharedInput& input) {
        constexpr std::uint32_t side = 64, colours = 4;
        const unsigned bits = 8 + 2 * input.pixelFormat; // FE_PIXEL_FORMAT_RAW8 to RAW14
        std::array<double, colours> sums = {};
        for (std::uint32_t y = 0; y < side; ++y)
            for (std::uint32_t x = 0; x < side; ++x)
                sums[y % 2 * 2 + x % 2] +=
                    raw.at((raw.width - side) / 2 + x, (raw.height - side) / 2 + y);
        return std::ranges::min(sums) * colours / (side * side) /
                   (1u << (bits - input.bitsPerPixel)) -
               input.blackLevel;
    }
    void take(const chip::PreviewStream::Picture& picture) {
        Shot& shot = shots.emplace_back();
        shot.still = picture.output == stream.still;
        shot.luma = picture.ycc(picture.width / 2, picture.height / 2)[0];
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto* const input = block.section<sCIspMetaDataSharedInput>();
        const auto* const ae = block.section<sCIspMetaDataSharedAE>();
        if (input == nullptr || ae == nullptr) return;
        if (!picture.raw.memory.empty()) shot.level = level_of(picture.raw, *input);
        shot.frame = block.header()->frameCount;
        shot.metered = ae->aeValid != 0;
        shot.microseconds = ae->exposureTime;
        shot.gain = ae->gainAnalog / 256.0 * ae->gainSensor / 256 * ae->gainDigi / 256;
        shot.flashPhase = input->strobeRequest;
        shot.flashOutput = shot.still ? ae->flashOutput : 0;
        shot.bracketIndex = ae->bracketIndex;
        if (const auto* const tones = block.section<sCIspMetaDataSharedLTMRegion>())
            shot.toneLux = tones->sceneBrightness;
        if (const auto* const af = block.section<sCIspMetaDataSharedAF>()) {
            shot.lensPosition = af->lensPosition;
            shot.focusWindow = af->windows[0];
        }
    }

    chip::CameraHost& camera_;
    const std::uint16_t channel_;
};

} // namespace camera::demo
