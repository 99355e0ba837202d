// chip-demo HUB CAMERA NEURAL ENCODER GPU DMA [NAME [FRAMES]]: the six images at work together.
// Leaves the recording as chip.265, and a strip of its frames as chip.png.
//
// With a name the files get it, and a judge finds the camera's own pictures and the numbers of the
// strip's frames beside them. So many more frames make the recording longer.

#include "chip/demo/chores.h"
#include "chip/demo/listener.h"
#include "chip/demo/recorder.h"
#include "chip/demo/run.h"
#include "chip/files.h"

#include <cmath>
#include <cstdio>
#include <memory>

namespace chip::demo {
namespace {

class Story {
  public:
    Story(WholeChip& chip, std::string name, bool for_judge, unsigned more)
        : chip_(chip), name_(std::move(name)), for_judge_(for_judge), more_(more) {
        recorder_.on_picture = [this](const VideoPicture& it) { see(it); };
        recorder_.camera().on_face = [this](const Previews::Face& it) { see(it); };
        recorder_.on_stream = [this](std::span<const std::uint8_t> it) {
            const HeldTime held(chip_.cores.hub);
            recorded_ += it.size();
            saved_ &= append_file((name_ + ".265").c_str(), std::as_bytes(it));
        };
    }

    bool tell() {
        return write(".265", std::string()) && (!for_judge_ || write(".yuv", std::string())) &&
               wake() && begin() && move_subject() && shake() && change_light() && linger() &&
               sleep() && end() && save();
    }

  private:
    static constexpr Light daylight = {.lux = 4000, .kelvin = 5000},
                           lamplight = {.lux = 800, .kelvin = 4200};
    static constexpr float far = 2, near = 0.3f; // metres

    bool wake() {
        std::printf("\nThe host sleeps and the hub listens\n");
        // The hub tells the camera nothing until it knows its gyroscope's bias.
        return listener_.prepare() && chip_.link_motion() && listener_.sleep_until_called(70);
    }

    bool begin() {
        std::printf("\nThe camera records; the GPU, the accelerator and DMA work beside it\n");
        scene_.light = daylight;
        scene_.surfaces = board_at(-0.11f, 0, far);
        chip_.look_ahead();
        hold_in_hand();
        return chip_.bind() && recorder_.start() && await_light() && keep("settled");
    }

    /// The hand shakes by half a degree about one axis, and less and slower about the other. It
    /// also holds the device askew: an edge along the sensor's columns would meet all their focus
    /// pixels in the same place, and a fraction of a pixel would decide where they send the lens.
    void hold_in_hand() {
        scene_.roll = static_cast<float>(2 * degree);
        chip_.hub.world.add([start = chip_.seconds()](double time) {
            constexpr double swell = 0.3, tau = 360 * degree;
            const double part = degree * ease(time, start, swell);
            return Pose{Rotation::about(x_axis, part * 0.5 * std::sin(tau * 4 * time)) *
                        Rotation::about(y_axis, part * 0.3 * std::sin(tau * 3 * time))};
        });
    }

    bool move_subject() {
        std::printf("\nThe board comes from 2 m to 30 cm, and focus goes straight there\n");
        // A step of the lens takes three frames, and a small one may just have begun. So the sixth
        // frame that shows the board there is sharp, whatever the timing.
        constexpr unsigned patience = 4; // frames
        scene_.surfaces = board_at(-0.06f, -0.03f, near);
        return keep("blurred") && pass(patience) && keep("sharp");
    }

    /// For the judge, who compares the device with the recording.
    bool shake() {
        std::printf("\nThe hand shakes all the time, and the recording is steady\n");
        constexpr unsigned frames = 10;
        recorder_.camera().set_detail(Detail::fine);
        for (unsigned frame = 0; frame < frames; ++frame) {
            if (!step()) return false;
            const Vector3 turn = turn_at(chip_, reading_).as_vector();
            turns_ += number() + ' ' + std::to_string(turn.x) + ' ' + std::to_string(turn.y) + '\n';
        }
        recorder_.camera().set_detail(Detail::coarse);
        return true;
    }

    bool change_light() {
        std::printf("\nDaylight gives way to a lamp, a fifth as bright\n");
        scene_.light = lamplight;
        // Exposure has yet to measure it: the first frame still counts as well lit.
        return keep("dark") && until("exposure doesn't notice", [this] { return !is_lit(); }) &&
               await_light() && keep("bright");
    }

    bool linger() {
        for (unsigned frame = 0; frame < more_; ++frame) {
            if (!step()) return false;
            chip_.cores.hub.be_patient();
        }
        return true;
    }

    bool sleep() {
        std::printf("\nAll but the hub lose their power, until the phrase is spoken again\n");
        return rest() && chip_.sleep([this] { return listener_.sleep_until_called(4); }) &&
               chip_.bind() && recorder_.start() && await_light() && keep("resumed");
    }

    bool end() {
        std::printf("\nWhat has been done\n");
        if (!rest()) return false;
        std::printf("camera:   %zu frames of %ux%u, none dropped\n", recorder_.camera().count(),
                    Previews::width, Previews::height);
        std::printf("encoder:  all of them in %zu bytes of H.265\n", recorded_);
        chores_.report();
        const auto faces = std::ranges::count(strip_, true, &Still::has_face);
        std::printf("host:     draws the face's frame into %td of the %zu that it keeps\n", faces,
                    strip_.size());
        // The detector may miss it once, just when the board has moved.
        return check(faces + 1 >= std::ssize(strip_), "the camera loses the face");
    }

    // --- frame by frame ---

    bool step() { return recorder_.next() && chores_.tend(); }
    bool pass(unsigned frames) {
        while (frames > 0 && step())
            --frames;
        return frames == 0;
    }
    /// The last frame's face comes with the next one.
    bool rest() { return step() && recorder_.stop() && chores_.finish() && chip_.unbind(); }

    bool until(const char* fault, auto condition) {
        constexpr unsigned patience = 2 * Previews::frame_rate;
        for (unsigned frames = 0; !condition(); ++frames)
            if (!check(frames < patience, fault) || !step()) return false;
        return true;
    }
    bool is_lit() const {
        constexpr int aim = 200;
        return std::abs(static_cast<int>(reading_.exposure.sceneBrightness) - aim) < aim / 10 &&
               std::abs(reading_.balance.cct / scene_.light.kelvin - 1) < 0.15;
    }
    bool await_light() {
        // The tone curve follows exposure, and needs some frames more.
        constexpr unsigned enough = 6;
        unsigned settled = 0;
        return until("exposure and white balance don't follow", [&] {
            settled = is_lit() ? settled + 1 : 0;
            return settled == enough;
        });
    }

    /// One frame for the strip. Such frames take the models long, so the others are coarse.
    bool keep(const char* label) {
        recorder_.camera().set_detail(Detail::fine);
        if (!step()) return false;
        recorder_.camera().set_detail(Detail::coarse);
        strip_.push_back({newest_, reading_.frame});
        labels_ += label + (' ' + number()) + '\n';
        say(label);
        return true;
    }
    /// The host hears of a frame's faces later than it gets its picture.
    void see(const Previews::Face& face) {
        for (Still& it : strip_)
            if (it.frame == face.frame && !std::exchange(it.has_face, true))
                frame(it.picture, face);
    }
    /// Which frame of the recording the newest is.
    std::string number() const { return std::to_string(recorder_.camera().count() - 1); }
    void say(const char* label) const {
        std::printf("camera:   frame %3s, %-8s brightness %3u at %5u us, %4u K, lens at %3u\n",
                    number().c_str(), label, reading_.exposure.sceneBrightness,
                    reading_.exposure.exposureTime, reading_.balance.cct,
                    reading_.focus.lensPosition);
    }

    // --- files ---

    void see(const VideoPicture& picture) {
        newest_ = picture;
        if (!for_judge_) return;
        const HeldTime held(chip_.cores.hub);
        saved_ &= append_file((name_ + ".yuv").c_str(), std::as_bytes(std::span(picture.samples)));
    }
    bool write(const char* ending, const auto& content) {
        const HeldTime held(chip_.cores.hub);
        return write_file((name_ + ending).c_str(), std::as_bytes(std::span(content)));
    }
    std::vector<std::byte> strip() const {
        std::vector<VideoPicture> pictures;
        std::ranges::transform(strip_, std::back_inserter(pictures), &Still::picture);
        return strip_of(pictures);
    }
    bool save() {
        std::printf("host:     saves build/%s.265 and build/%s.png\n", name_.c_str(),
                    name_.c_str());
        return write(".png", strip()) &&
               (!for_judge_ || (write(".txt", labels_) && write(".turns", turns_))) && saved_;
    }

    WholeChip& chip_;
    const std::string name_;
    const bool for_judge_;
    const unsigned more_; ///< frames
    Scene& scene_ = chip_.camera.board.scene();
    Listener listener_{chip_.hub};
    Recorder recorder_{chip_};
    const Previews::Reading& reading_ = recorder_.camera().reading();
    Chores chores_{chip_};

    VideoPicture newest_{Previews::width, Previews::height};
    std::size_t recorded_ = 0; ///< bytes
    bool saved_ = true;        ///< what has come so far
    struct Still {
        VideoPicture picture;
        std::uint32_t frame; ///< by the firmware's count, which begins anew after a sleep
        bool has_face = false;
    };
    std::vector<Still> strip_;
    std::string labels_; ///< a line for each frame of the strip
    std::string turns_;  ///< frames while the device shook, and how it had turned about x and y
};

} // namespace
} // namespace chip::demo

int main(int argc, char** argv) {
    using namespace chip::demo;
    return run(argc, argv, [](WholeChip& chip, std::span<char* const> words) {
        const bool for_judge = !words.empty();
        const int more = words.size() > 1 ? std::atoi(words[1]) : 0;
        return std::make_unique<Story>(chip, for_judge ? words[0] : "chip", for_judge,
                                       static_cast<unsigned>(std::max(more, 0)))
            ->tell();
    });
}
