// camera-tuning IMAGE: the host changes one setting after the other while the camera streams, and
// saves a picture after each.

#include "chip/host/camera/camera_system.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/camera/shading.h"
#include "chip/monitor/core.h"

#include <cstdio>

namespace {

using chip::PreviewStream;

constexpr std::uint16_t wide = 0;
constexpr std::uint32_t whole_sensor = 0, width = 1056, height = 756;

class Tuner {
  public:
    explicit Tuner(chip::CameraHost& camera) : camera_(camera) {
        stream_.on_picture = [this](const PreviewStream::Picture& it) { take(it); };
    }

    bool run() {
        return start() && colours() && geometry() && flash() && stills() && stream_.stop();
    }

  private:
    bool start() {
        return chip::start_shading_and_tones(camera_, wide) &&
               camera_.ask<CISP_CMD_CH_LTM_RGB_TONE_CURVE_ENABLE>(wide, {.value = 1}) &&
               stream_.configure(whole_sensor, width, height) &&
               stream_.set_output(stream_.second, 1408, 1008) &&
               enable(CISP_OUTPUT_SCALER_1, false) &&
               camera_.ask<CISP_CMD_CH_PREVIEW_SCALER_SET>(wide, {.value = 0}) &&
               stream_.set_output(stream_.still, 2 * width, 2 * height) &&
               camera_.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
                   wide, {.depth = 2, .frameSelectionType = 2}) &&
               stream_.start(6) && stream_.wait_for_pictures(6) &&
               show("as the algorithms see it", "automatic");
    }

    bool colours() {
        std::vector<std::uint16_t> negative(257);
        for (std::size_t i = 0; i < negative.size(); ++i)
            negative[i] = static_cast<std::uint16_t>(65535 * (256 - i) / 256);
        return by_hand(CISP_MANUAL_CONTROL_WB, {12288, 4096, 4096}) &&
               show("white balance by hand: much red, little blue", "white-balance") &&
               mean_[0] > 2 * mean_[2] && set_mode(CISP_MANUAL_CONTROL_WB, CONTROL_MODE_AUTO) &&
               by_hand(CISP_MANUAL_CONTROL_GTC, negative) &&
               show("a tone curve by hand: a negative", "tone-curve") && mean_[1] > 128 &&
               set_mode(CISP_MANUAL_CONTROL_GTC, CONTROL_MODE_AUTO);
    }

    /// Grey is the mean of what is left in view, so the chart's warm patches cool the picture.
    bool geometry() {
        return camera_.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = 0x800}) &&
               stream_.wait_for_pictures(2) && show("a zoom of two", "zoom") &&
               enable(CISP_OUTPUT_SCALER_1, true) && enable(CISP_OUTPUT_SCALER_0, false) &&
               show("the second scaler takes over, with another size", "size", stream_.second);
    }

    bool flash() {
        expect("a still with the flash", "flash", stream_.still);
        return camera_.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide,
                                                            {.delay = 40, .maxLoad = 0x10000}) &&
               stream_.wait_for_pictures(1, stream_.still) && saved_ &&
               stream_.wait_for_pictures(3, stream_.second);
    }

    bool stills() {
        for (const char* const name : {"still-1", "still-2"}) {
            expect("a still", name, stream_.still);
            if (!stream_.take_still() || !saved_) return false;
        }
        return true;
    }

    bool enable(eCIspOutput output, bool on) {
        return bool{camera_.ask<CISP_CMD_CH_OUTPUT_ENABLE>(wide, {{}, output, on})};
    }
    bool set_mode(eCIspManualControlType type, eControlMode mode) {
        return bool{camera_.ask<CISP_CMD_CH_ISP_MANUAL_CONTROL_ENABLE>(wide, {{}, type, mode})};
    }
    bool by_hand(eCIspManualControlType type, const std::vector<std::uint16_t>& values) {
        std::vector<std::uint16_t> command = {
            0, 0, CISP_CMD_CH_ISP_MANUAL_CONTROL_CONFIG, 0, wide, 0, std::uint16_t(type), 0};
        command.insert(command.end(), values.begin(), values.end());
        return camera_.ask(std::as_writable_bytes(std::span(command))) == CISP_STATUS_DONE &&
               set_mode(type, CONTROL_MODE_MANUAL);
    }

    void expect(const char* what, const char* name, PreviewStream::Output output) {
        what_ = what;
        path_ = std::string("tuning-") + name + ".png";
        wanted_ = output;
        saved_ = false;
    }
    /// Frames may be on their way with the old settings.
    bool show(const char* what, const char* name,
              PreviewStream::Output output = PreviewStream::preview) {
        if (!stream_.wait_for_pictures(2, output)) return false;
        expect(what, name, output);
        return stream_.wait_for_pictures(1, output) && saved_;
    }
    void take(const PreviewStream::Picture& picture) {
        constexpr std::uint32_t side = 16;
        if (picture.output != wanted_) return;
        wanted_.reset();
        mean_ = {};
        for (std::uint32_t i = 0; i < side * side; ++i) {
            const chip::Rgb8 colour =
                picture.rgb(i % side * picture.width / side, i / side * picture.height / side);
            std::ranges::transform(mean_, colour, mean_.begin(), std::plus());
        }
        for (std::uint32_t& sum : mean_)
            sum /= side * side;
        saved_ = picture.save(path_.c_str());
        std::printf("%-48s %4ux%-4u mean RGB %3u %3u %3u  build/%s\n", what_, picture.width,
                    picture.height, mean_[0], mean_[1], mean_[2], path_.c_str());
    }

    chip::CameraHost& camera_;
    PreviewStream stream_{camera_, wide};
    std::optional<PreviewStream::Output> wanted_;
    const char* what_ = "";
    std::string path_;
    bool saved_ = false;
    std::array<std::uint32_t, 3> mean_ = {};
};

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x10000000});
    if (argc < 2 || !core.load(argv[1])) return 2;
    chip::CameraSystem system(core, *chip::read_version_record(core, 0));
    std::string log;
    system.host.log().listen([&](LogKind, std::string_view line) { log += line; });
    if (system.boot() && system.camera.start(1 << wide) && Tuner(system.camera).run()) return 0;
    std::printf("%sThe firmware hasn't done that.\n", log.c_str());
    return 1;
}
