// chip-demo HUB CAMERA NEURAL ENCODER GPU DMA [NAME [FRAMES]]: the six images at work together.
// Leaves the recording as chip.265, and a strip of its frames as chip.png.
//
// With a name the files get it, and a judge finds the camera's own pictures and the numbers of the
// strip's frames beside them. So many more frames make the recording longer.

#include "camera/records/focus_states.h"
#include "chip/demo/chores.h"
#include "chip/demo/listener.h"
#include "chip/demo/recorder.h"
#include "chip/demo/run.h"
#include "chip/files.h"

#include <cstdio>
#include <memory>

namespace chip::demo {
namespace {

/// A textured card with a colour chart and a face on it. They lie up and to the left, in the part
/// of the view that the preview shows.
Surfaces subject_at(float metres) {
    constexpr float scale = 0.7f, x = -0.4f, y = -0.12f;
    Surfaces chart = subjects::colour_chart(metres);
    for (Surface& it : chart) {
        const auto [left, top, right, bottom] = it.area;
        it.area = {x + scale * left, y + scale * top, x + scale * right, y + scale * bottom};
    }
    return subjects::textured_card(Area{}, metres) + chart +
           subjects::face_card(0.03f, y, 0.26f, metres);
}

class Story {
  public:
    Story(WholeChip& chip, std::string name, bool for_judge, unsigned more)
        : chip_(chip), name_(std::move(name)), for_judge_(for_judge), more_(more) {
        recorder_.on_picture = [this](const VideoPicture& it) { see(it); };
        recorder_.on_stream = [this](std::span<const std::uint8_t> it) {
            const HeldTime held(chip_.cores.hub);
            recorded_ += it.size();
            saved_ &= append_file((name_ + ".265").c_str(), std::as_bytes(it));
        };
    }

    bool tell() {
        return write(".265", std::string()) && (!for_judge_ || write(".yuv", std::string())) &&
               wake() && begin() && change_light() && move_subject() && linger() && sleep() &&
               end() && save();
    }

  private:
    static constexpr Light daylight = {.lux = 2000, .kelvin = 5000},
                           lamplight = {.lux = 400, .kelvin = 3200};
    static constexpr float far = 5, near = 0.18f; // metres

    bool wake() {
        std::printf("\nThe host sleeps and the hub listens\n");
        return listener_.prepare() && listener_.sleep_until_called(70);
    }

    bool begin() {
        std::printf("\nThe camera records; the GPU, the accelerator and DMA work beside it\n");
        scene_.light = daylight;
        scene_.surfaces = subject_at(far);
        chip_.look_ahead();
        return chip_.bind() && recorder_.start() && recorder_.camera().focus_continuously() &&
               await_light() && keep("settled");
    }

    bool change_light() {
        std::printf("\nDaylight gives way to a lamp, a fifth as bright\n");
        scene_.light = lamplight;
        // Exposure has yet to measure it: the first frame still counts as well lit.
        return keep("dark") && until("exposure doesn't notice", [this] { return !is_lit(); }) &&
               await_light() && keep("bright");
    }

    bool move_subject() {
        std::printf("\nThe subject comes from 5 m to 18 cm, and focus follows\n");
        scene_.surfaces = subject_at(near);
        return keep("blurred") && await_focus() && keep("sharp");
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
        const auto lens = static_cast<std::uint8_t>(reading_.focus.lensPosition);
        return rest() && chip_.sleep([this] { return listener_.sleep_until_called(10); }) &&
               chip_.bind() && recorder_.start() && step() && recorder_.camera().place_lens(lens) &&
               await_light() && keep("resumed");
    }

    bool end() {
        std::printf("\nWhat has been done\n");
        if (!rest()) return false;
        std::printf("camera:   %zu frames of %ux%u, none dropped\n", recorder_.camera().count(),
                    Previews::width, Previews::height);
        std::printf("encoder:  all of them in %zu bytes of H.265\n", recorded_);
        chores_.report();
        return true;
    }

    // --- frame by frame ---

    bool step() { return recorder_.next() && chores_.tend(); }
    bool rest() { return recorder_.stop() && chores_.finish() && chip_.unbind(); }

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
    bool await_focus() {
        const auto searches = [this] { return reading_.focus.focusStatus != AF_STATUS_IDLE; };
        return until("focus doesn't search", searches) &&
               until("focus doesn't settle", [&] { return !searches(); });
    }

    /// One frame for the strip. Such frames take the models long, so the others are coarse. Only
    /// exact ones are filtered before they are scaled: people would see moiré in fine textures.
    bool keep(const char* label) {
        recorder_.camera().set_detail(for_judge_ ? Detail::fine : Detail::exact);
        if (!step()) return false;
        recorder_.camera().set_detail(Detail::coarse);
        strip_.push_back(newest_);
        labels_ += label + (' ' + std::to_string(recorder_.camera().count() - 1)) + '\n';
        say(label);
        return true;
    }
    void say(const char* label) const {
        std::printf("camera:   frame %3zu, %-8s brightness %3u at %5u us, %4u K, lens at %3u\n",
                    recorder_.camera().count() - 1, label, reading_.exposure.sceneBrightness,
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
    bool save() {
        std::printf("host:     saves build/%s.265 and build/%s.png\n", name_.c_str(),
                    name_.c_str());
        return write(".png", strip_of(strip_)) && (!for_judge_ || write(".txt", labels_)) && saved_;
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
    std::vector<VideoPicture> strip_;
    std::string labels_; ///< a line for each frame of the strip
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
