// camera-tuning IMAGE: the host changes one setting after the other while the camera streams, and
// saves a picture after each. Then it takes a still with the flash, and one with both rear cameras.

#include "camera/demo/TwoCameras.h"
#include "camera/demo/run.h"
#include "chip/host/camera/camera_system.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/camera/shading.h"

#include <cstdio>

namespace {

using chip::PreviewStream;

constexpr std::uint16_t wide = 0;
constexpr std::uint32_t whole_sensor = 0, width = 1056, height = 756;

// Changes settings and checks what arrives. The stream hands each picture to take(), which notes
// the frame number and the red of the wall, and saves the picture if expect() has asked for one of
// that output. The steps send a command, wait for pictures and then read those members, so the
// members mean something only after a wait.
class Tuner {
  public:
    explicit Tuner(chip::CameraHost& camera) : camera_(camera) {
        // The handler holds this object's address, so a Tuner must stay where it was made.
        stream_.on_picture = [this](const PreviewStream::Picture& it) { take(it); };
    }

    // red_gain() uses a stream of its own and stops it; start() then configures the one that the
    // remaining steps share. geometry() leaves the second output running in place of the first,
    // and flash() counts on that.
    bool run() {
        return red_gain() && start() && colours() && geometry() && flash() && stream_.stop();
    }

  private:
    /// Without local tone mapping, and with straight curves, a picture is as bright as the light.
    bool red_gain() {
        std::vector<std::uint16_t> straight(257);
        // Runs from 0 to 65535 in 257 points; point 128 is 32767.
        for (std::size_t i = 0; i < straight.size(); ++i)
            straight[i] = static_cast<std::uint16_t>(65535 * i / 256);
        // A matrix that leaves each colour to itself.
        const std::vector<std::uint16_t> alike = {4096, 0, 0, 0, 4096, 0, 0, 0, 4096};
        if (!stream_.configure(whole_sensor, width, height) || !stream_.start() ||
            !by_hand(CISP_MANUAL_CONTROL_GTC, straight) ||
            !by_hand(CISP_MANUAL_CONTROL_CCM, alike) ||
            !by_hand(CISP_MANUAL_CONTROL_WB, {4096, 4096, 4096}) || !stream_.wait_for_pictures(12))
            return false;
        const unsigned asked = frame_;
        // Twelve pictures have passed with the manual settings, so this is the level before the
        // change. With straight curves twice the gain gives twice the sum.
        const double before = wall_;
        if (!by_hand(CISP_MANUAL_CONTROL_WB, {8192, 4096, 4096})) return false;
        // Waits until the sum is past the midpoint between the old level and twice that, for at
        // most some ten frames. A black wall leaves the loop at once, but its ratio is not a
        // number and fails the test below.
        while (wall_ < 1.5 * before)
            if (frame_ > asked + 10 || !stream_.wait_for_pictures(1)) return false;
        std::printf("The host doubles the red gain after frame %u: from frame %u on the wall has "
                    "%.2f times the red.\n",
                    asked, frame_, wall_ / before);
        // The change must show within four frames and be a factor between 1.95 and 2.05. Then the
        // three controls go back to automatic, which the pictures after start() rely on.
        return frame_ <= asked + frames_under_way && std::abs(wall_ / before - 2) < 0.05 &&
               set_mode(CISP_MANUAL_CONTROL_GTC, CONTROL_MODE_AUTO) &&
               set_mode(CISP_MANUAL_CONTROL_CCM, CONTROL_MODE_AUTO) &&
               set_mode(CISP_MANUAL_CONTROL_WB, CONTROL_MODE_AUTO) && stream_.stop();
    }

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
        // The straight curve turned round: point 0 is 65535, point 256 is 0.
        for (std::size_t i = 0; i < negative.size(); ++i)
            negative[i] = static_cast<std::uint16_t>(65535 * (256 - i) / 256);
        // Red gets three times the gain of blue, and its mean must be more than twice as high.
        // Each control returns to automatic before the next is tried, so that one picture shows
        // one change.
        return by_hand(CISP_MANUAL_CONTROL_WB, {12288, 4096, 4096}) &&
               show("white balance by hand: much red, little blue", "white-balance") &&
               mean_[0] > 2 * mean_[2] && set_mode(CISP_MANUAL_CONTROL_WB, CONTROL_MODE_AUTO) &&
               by_hand(CISP_MANUAL_CONTROL_GTC, negative) &&
               show("a tone curve by hand: a negative", "tone-curve") && mean_[1] > 128 &&
               set_mode(CISP_MANUAL_CONTROL_GTC, CONTROL_MODE_AUTO);
    }

    bool geometry() {
        // Two pictures pass here and two more in show(), so the fifth after the command is saved.
        return camera_.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = 0x800}) &&
               stream_.wait_for_pictures(2) && show("a zoom of two", "zoom") && take_over() &&
               show("the second scaler takes over, with another size", "size", stream_.second);
    }

    /// The answer to a change comes with the first frame that has it; at once, if no frame is on
    /// its way then. The next one has been begun without it.
    bool take_over() {
        const unsigned before = frame_;
        if (!enable(CISP_OUTPUT_SCALER_1, true)) return false;
        // Pictures can arrive while the command waits for its answer, and take() moves frame_ on
        // meanwhile; hence a second reading.
        const unsigned answered = frame_;
        if (!stream_.wait_for_pictures(1, stream_.second)) return false;
        std::printf("The second output is asked for after frame %u, answered after %u, and there "
                    "from %u on.\n",
                    before, answered, frame_);
        // The first output is given up only once the second has delivered. From here on waits must
        // name the second output or the still.
        return frame_ <= answered + 2 && enable(CISP_OUTPUT_SCALER_0, false);
    }

    bool flash() {
        // Asked for before the command goes out, since the still could arrive before the command
        // has been answered.
        expect("a still with the flash", "flash", stream_.still);
        return camera_.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(wide,
                                                            {.delay = 40, .maxLoad = 0x10000}) &&
               stream_.wait_for_pictures(1, stream_.still) && saved_ &&
               stream_.wait_for_pictures(3, stream_.second);
    }

    bool enable(eCIspOutput output, bool on) {
        return bool{camera_.ask<CISP_CMD_CH_OUTPUT_ENABLE>(wide, {{}, output, on})};
    }
    bool set_mode(eCIspManualControlType type, eControlMode mode) {
        return bool{camera_.ask<CISP_CMD_CH_ISP_MANUAL_CONTROL_ENABLE>(wide, {{}, type, mode})};
    }
    bool by_hand(eCIspManualControlType type, const std::vector<std::uint16_t>& values) {
        // The command is laid out in 16-bit words: eight for the head, with the command in word 2,
        // the channel in 4 and the type in 6, then the values. Three gains make 11 words, or 22
        // bytes.
        std::vector<std::uint16_t> command = {
            0, 0, CISP_CMD_CH_ISP_MANUAL_CONTROL_CONFIG, 0, wide, 0, std::uint16_t(type), 0};
        command.insert(command.end(), values.begin(), values.end());
        // The values go first, so that the manual mode finds them; if they are refused, the mode
        // stays as it is.
        return camera_.ask(std::as_writable_bytes(std::span(command))) == CISP_STATUS_DONE &&
               set_mode(type, CONTROL_MODE_MANUAL);
    }

    void expect(const char* what, const char* name, PreviewStream::Output output) {
        // The text is not copied, so it must outlive the picture; callers pass literals.
        what_ = what;
        path_ = std::string("tuning-") + name + ".png";
        wanted_ = output;
        // Cleared, or the success of an earlier picture would pass for this one's.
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
        // A picture without metadata leaves the frame number of the one before.
        if (!picture.metadata.empty())
            frame_ =
                HostBlock(picture.metadata.data(), picture.metadata.size()).header()->frameCount;
        wall_ = 0;
        // Sums the red of one row, an eighth of the way down: row 94 of 756. The sum grows with
        // the width, so it compares pictures of one size.
        for (std::uint32_t x = 0; x < picture.width; ++x)
            wall_ += picture.rgb(x, picture.height / 8)[0];
        if (picture.output != wanted_) return;
        // The request is used up by the first picture that fits, so later ones of that output
        // don't overwrite the file.
        wanted_.reset();
        mean_ = {};
        // Samples a grid of 16 by 16. At 1056 by 756, sample 17 is column 1, row 1, and reads
        // pixel (66, 47); multiplying before dividing keeps the grid spread over the whole
        // picture.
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
    // Built from camera_, which must therefore be declared before it.
    PreviewStream stream_{camera_, wide};
    std::optional<PreviewStream::Output> wanted_;
    const char* what_ = "";
    std::string path_;
    bool saved_ = false;
    std::array<std::uint32_t, 3> mean_ = {};
    unsigned frame_ = 0; ///< of the newest picture
    double wall_ = 0;    ///< the sum of its red above the chart

    static constexpr unsigned frames_under_way = 4;
};

/// The same moment, seen by two cameras.
bool take_pair(chip::CameraSystem& system) {
    constexpr std::uint32_t binned = 8, period = 3;
    camera::demo::TwoCameras pair(system.camera);
    bool saved = true;
    pair.on_still = [&](std::uint16_t channel, const PreviewStream::Picture& picture) {
        const char* const path = channel == pair.wide ? "tuning-wide.png" : "tuning-tele.png";
        // save() stands first, so the second still is written even if the first failed, and one
        // failure is remembered.
        saved = picture.save(path) && saved;
        std::printf("a still of the %s camera's  build/%s\n",
                    channel == pair.wide ? "wide" : "tele", path);
    };
    // The stills count as the same moment if both carry the same tag. The tags are compared after
    // the snapshot has succeeded.
    return pair.start(binned, period) && pair.pass(20) && pair.snapshot() && saved &&
           pair.cameras[0].stills[0].tag.tag == pair.cameras[1].stills[0].tag.tag && pair.stop();
}

} // namespace

int main(int argc, char** argv) {
    return camera::demo::run(argc, argv, [](chip::CameraSystem& system) {
        // The camera is stopped between the two parts, because the pair starts streams of its own.
        return system.camera.start(1 << wide) && Tuner(system.camera).run() &&
               system.camera.stop() && take_pair(system);
    });
}
