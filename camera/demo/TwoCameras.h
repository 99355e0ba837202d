#pragma once
// The wide and the tele camera in step, each with a small preview and its 3A.

#include "camera/records/exposure/plans.h"
#include "camera/records/frame/source.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/camera/shading.h"

namespace camera::demo {

class TwoCameras {
  public:
    static constexpr std::uint16_t wide = 0, tele = 1;

    /// A picture, with what its metadata says.
    struct Shot {
        unsigned frame = 0;
        sSyncTag tag = {};
        unsigned microseconds = 0;
        double gain = 0;
        chip::Rgb8 colour = {}; ///< in the middle
        unsigned lensPosition = 0;
        double start = 0;     ///< in milliseconds
        double delay = 0;     ///< from then until the host has it
        unsigned covered = 0; ///< how likely a finger is on a lens, of 255, if it is looked for

        double exposure() const { return microseconds * gain; }
    };
    struct Camera {
        chip::PreviewStream stream;
        std::vector<Shot> previews = {}, stills = {};
    };

    explicit TwoCameras(chip::CameraHost& host)
        : cameras{{{host, wide}}, {{host, tele}}}, host_(host) {
        for (Camera& it : cameras)
            it.stream.on_picture = [this, &it](const auto& picture) { take(it, picture); };
    }

    /// `period`: of so many frames the camera that isn't previewed delivers one.
    bool start(std::uint32_t configuration, std::uint32_t period) {
        constexpr std::uint32_t width = 528, height = 378, in_step = 1;
        if (!host_.start(1 << wide | 1 << tele)) return false;
        for (const std::uint16_t ch : {wide, tele}) {
            chip::PreviewStream& stream = cameras[ch].stream;
            stream.still_blocks = 6;
            if (!chip::start_shading_and_tones(host_, ch) ||
                !stream.configure(configuration, width, height) ||
                !stream.set_output(stream.still, width, height) ||
                !host_.ask<CISP_CMD_VEMRA_CH_AWB_SLAVE_CAMERA_COLOR_MATCHING_MODEL_SET>(
                    ch, {.value = alike}) ||
                !host_.ask<CISP_CMD_CH_MULTI_CAM_ENABLE>(ch, {.value = 1}) ||
                !host_.ask<CISP_CMD_CH_MS_SYNC_SET>(ch, {.value = in_step}) ||
                !host_.ask<CISP_CMD_CH_FRAME_SKIPPING_RATIO>(ch, {.value = period}) ||
                !host_.ask<CISP_CMD_CH_MIN_FRAME_SKIPPING_RATIO>(ch, {.value = 1}) ||
                (history != 0 && !host_.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
                                     ch, {.depth = history, .frameSelectionType = newest})) ||
                (before_start && !before_start(ch)))
                return false;
        }
        constexpr unsigned buffers = 8; // some previews wait during a pre-flash
        return lead_with(wide) && cameras[wide].stream.start(buffers) &&
               cameras[tele].stream.start(buffers);
    }
    bool stop() { return cameras[tele].stream.stop() && cameras[wide].stream.stop(); }

    bool lead_with(std::uint16_t channel) {
        master = channel;
        return bool{host_.ask<CISP_CMD_CH_MS_SELECT_MASTER>(wide, {.value = channel})};
    }
    /// Lets so many of the master's frames pass.
    bool pass(unsigned frames) { return cameras[master].stream.wait_for_pictures(frames); }

    /// `mode`: which frame of the history.
    bool snapshot(std::uint16_t mode = newest) {
        return ask_for(1, [&] {
            return host_.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(
                master, {.header = both, .retain = 1, .mode = mode});
        });
    }
    /// One step below, at, and one above the preview's exposure, after the frame before them.
    bool bracket() {
        return ask_for(4, [&] {
            return host_.ask<CISP_CMD_CH_AE_BRACKETING_MODE_SET>(master,
                                                                 {.mode = AE_BRACKET_MODE_AUTO}) &&
                   host_.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
                       master, {.header = both, .count = 3, .values = {-256, 0, 256}});
        });
    }

    bool flash() {
        return ask_for(1, [&] {
            return host_.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(
                master, {.header = both, .delay = 40, .maxLoad = 0x10000});
        });
    }

    Camera cameras[2];
    std::uint16_t master = wide;
    std::uint16_t history = 0;                       ///< of so many frames, from the start on
    std::function<bool(std::uint16_t)> before_start; ///< for each, once it is configured
    std::function<void(std::uint16_t, const chip::PreviewStream::Picture&)> on_still;

  private:
    static constexpr std::uint16_t newest = 2;
    /// The scene's two sensors see colours alike, but for what their modules' calibration knows.
    static constexpr sCIspCmdVemraChAWBSlaveCameraColorMatchingModelSetEntry alike = {
        {0, 65536, 0}, {0, 0, 65536}, 1, {{0, 65536, 65536}}};
    static constexpr sCIspControllerCmdHdrCh both = {.dest = {.chBitMask = 0b11, .group = 1}};

    bool ask_for(std::size_t count, auto request) {
        constexpr unsigned patience = 40; // frames
        for (Camera& it : cameras)
            it.stills.clear();
        if (!request()) return false;
        for (unsigned waited = 0;
             cameras[wide].stills.size() < count || cameras[tele].stills.size() < count; ++waited)
            if (waited > patience || !pass(1)) return false;
        return true;
    }
    void take(Camera& camera, const chip::PreviewStream::Picture& picture) {
        const bool still = picture.output == camera.stream.still;
        if (still && on_still) on_still(&camera == &cameras[tele], picture);
        Shot& shot = (still ? camera.stills : camera.previews).emplace_back();
        shot.colour = picture.rgb(picture.width / 2, picture.height / 2);
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto* const input = block.section<sCIspMetaDataSharedInput>();
        const auto* const ae = block.section<sCIspMetaDataSharedAE>();
        const auto* const af = block.section<sCIspMetaDataSharedAF>();
        if (input == nullptr || ae == nullptr || af == nullptr) return;
        shot.frame = block.header()->frameCount;
        shot.tag = std::bit_cast<sSyncTag>(input->syncTag);
        shot.covered = input->fodValue;
        shot.microseconds = ae->exposureTime;
        shot.gain = ae->gainAnalog / 256.0 * ae->gainSensor / 256 * ae->gainDigi / 256;
        shot.lensPosition = af->lensPosition;
        constexpr double clocks_per_stamp = 4, stamps_per_ms = 6000;
        shot.start = static_cast<double>(block.header()->timestamp.value()) / stamps_per_ms;
        shot.delay =
            static_cast<double>(picture.arrival) / clocks_per_stamp / stamps_per_ms - shot.start;
    }

    chip::CameraHost& host_;
};

} // namespace camera::demo
