// chip-restarts HUB CAMERA NEURAL ENCODER GPU DMA: all six images have work, and each in turn is
// stopped in the middle of it. Its host hears its last words and starts it again. The others go on,
// and lose nothing. The camera and the accelerator are bound to each other, and meet again.

#include "chip/demo/chores.h"
#include "chip/demo/previews.h"
#include "chip/demo/run.h"

#include <cstdio>
#include <memory>

namespace chip::demo {
namespace {

/// Accelerations a hundred times a second.
class SensorChore final : public Chore {
  public:
    explicit SensorChore(HubSystem& hub) : hub_(hub.host) {
        hub_.listen([this](const hub::Report& report) {
            if (report.service.name != "accel") return;
            // By their own times. How many of the chip's samples lie between two of them also
            // depends on how soon the host's processor gets to run the chip's model.
            const std::uint64_t time = report.header.timestamp;
            is_whole_ &= samples_++ == 0 || time - last_ < 5 * interval;
            last_ = time;
        });
        is_on_ = set_interval(interval);
    }
    bool tend() override { return check(is_on_ && is_whole_, "the hub has paused"); }
    bool finish() override { return set_interval(0) && check(samples_ != 0, "the hub is numb"); }
    bool is_busy() const override { return is_on_; }
    void report() const override {
        std::printf("hub:      %u accelerations without a pause\n", samples_);
    }

  private:
    static constexpr std::uint32_t interval = 10'000; // microseconds

    bool set_interval(std::uint32_t microseconds) {
        return bool{hub_.set("accel", zeph::property::interval, microseconds)};
    }

    hub::HubHost& hub_;
    bool is_on_ = false, is_whole_ = true;
    unsigned samples_ = 0;
    std::uint64_t last_ = 0; ///< by the hub's clock
};

class PreviewChore final : public Chore {
  public:
    explicit PreviewChore(CameraSystem& camera) : previews_(camera) {
        camera.board.scene().surfaces = board_at(-0.08f, 0, 1);
        previews_.on_face = [this](const Previews::Face&) {
            ++faces_;
            last_face_ = previews_.count();
        };
        is_on_ = previews_.start();
    }
    bool tend() override {
        return is_on_ && check(previews_.missing() == 0, "the camera drops frames") &&
               check(previews_.count() - last_face_ < patience, "the camera has lost the face");
    }
    bool finish() override {
        return previews_.stop() && check(previews_.count() != 0, "the camera is blind");
    }
    bool is_busy() const override { return is_on_; }
    void report() const override {
        std::printf("camera:   %zu previews, %u missing, with a face in %u\n", previews_.count(),
                    previews_.missing(), faces_);
    }

  private:
    /// In frames. So long may a crash of the accelerator leave the camera without faces.
    static constexpr std::size_t patience = 20;

    Previews previews_;
    bool is_on_ = false;
    unsigned faces_ = 0;
    std::size_t last_face_ = 0; ///< how many previews there were then
};

/// The same film again after each start: it has to give the same stream.
class FilmChore final : public Chore {
  public:
    FilmChore(EncoderHost& host, std::vector<std::uint8_t>& first_stream)
        : host_(host), first_stream_(first_stream), is_on_(session_.open()) {}
    ~FilmChore() override {
        if (first_stream_.empty()) first_stream_ = session_.stream();
    }
    bool tend() override { return check(is_on_ && encode(), "the encoder takes no frame"); }
    bool finish() override {
        return check(session_.finish() && session_.stop() == MIREL_STATUS_SUCCESS &&
                         session_.frames().size() == frames_,
                     "the encoder has lost a frame") &&
               check(is_the_same(), "the film has changed");
    }
    bool is_busy() const override { return session_.frames_on_their_way() != 0; }
    void report() const override { std::printf("encoder:  %u frames of the same film\n", frames_); }

  private:
    bool is_the_same() const {
        const std::span<const std::uint8_t> one = session_.stream(), other = first_stream_;
        const std::size_t both = std::min(one.size(), other.size());
        return both != 0 && std::ranges::equal(one.first(both), other.first(both));
    }
    bool encode() {
        VideoPicture picture;
        {
            const HeldTime held(host_.coprocessor());
            picture = numbered_picture(176, 144, frames_++);
        }
        return session_.encode(picture);
    }

    EncoderHost& host_;
    std::vector<std::uint8_t>& first_stream_;
    EncoderSession session_{host_, {.codec = MIREL_CODEC_HEVC, .width = 176, .height = 144}};
    const bool is_on_;
    unsigned frames_ = 0;
};

class Show {
  public:
    explicit Show(WholeChip& chip) : chip_(chip) {}

    bool run() {
        for (Post& post : posts_)
            post.chore = post.employ();
        return chip_.link_motion() && chip_.bind() && work() &&
               std::ranges::all_of(posts_, [this](Post& post) { return lose(post); }) && end() &&
               chip_.unbind();
    }

  private:
    struct Post {
        monitor::Core& core;
        std::function<std::unique_ptr<Chore>()> employ;
        std::unique_ptr<Chore> chore{};
    };

    bool work() {
        for (int turns = 0; turns < 10; ++turns)
            if (!turn()) return false;
        return true;
    }
    bool turn() {
        constexpr double length = 1. / 30;
        const double end = chip_.seconds() + length;
        chip_.wait([&] { return chip_.seconds() >= end; });
        return std::ranges::all_of(posts_, [](const Post& post) { return post.chore->tend(); });
    }

    static void print_start(std::string_view words) {
        for (int line = 0; line < 3 && !words.empty(); ++line) {
            const std::string_view text = words.substr(0, words.find('\n'));
            std::printf("  | %.*s\n", static_cast<int>(text.size()), text.data());
            words.remove_prefix(std::min(text.size() + 1, words.size()));
        }
        if (!words.empty())
            std::printf("  | and %td lines more\n", std::ranges::count(words, '\n'));
    }

    /// Its calls take long enough for one to be met, and leave the camera's networks their time.
    std::unique_ptr<Chore> employ_neural() {
        constexpr std::uint64_t milliseconds = 24'000; // ticks
        chip_.neural.hardware().tasks().set_td_time(milliseconds);
        return std::make_unique<NeuralChore>(chip_.neural);
    }

    bool lose(Post& post) {
        while (!post.chore->is_busy())
            if (!turn()) return false;
        std::printf("\n%s is stopped in mid-work\n", post.core.settings().name);
        const std::string words = chip_.crash(post.core);
        print_start(words);
        post.chore.reset();
        if (!check(!words.empty(), "it leaves no word") || !chip_.restart(post.core)) return false;
        post.chore = post.employ();
        return work();
    }

    bool end() {
        std::printf("\nSince its start each has done\n");
        for (const Post& post : posts_) {
            if (!post.chore->finish()) return false;
            post.chore->report();
        }
        return true;
    }

    WholeChip& chip_;
    std::vector<std::uint8_t> first_stream_;
    std::array<Post, 6> posts_{{
        {chip_.cores.hub, [this] { return std::make_unique<SensorChore>(chip_.hub); }},
        {chip_.cores.camera, [this] { return std::make_unique<PreviewChore>(chip_.camera); }},
        {chip_.cores.neural, [this] { return employ_neural(); }},
        {chip_.cores.encoder,
         [this] { return std::make_unique<FilmChore>(chip_.encoder.host, first_stream_); }},
        {chip_.cores.gpu, [this] { return std::make_unique<GpuChore>(chip_.gpu.driver); }},
        {chip_.cores.dma, [this] { return std::make_unique<SoundChore>(chip_.dma, 2); }},
    }};
};

} // namespace
} // namespace chip::demo

int main(int argc, char** argv) {
    using namespace chip::demo;
    return run(argc, argv, [](WholeChip& chip, std::span<char* const>) {
        Show& show = *new Show(chip); // for good: until all are off, some may still have work
        return show.run();
    });
}
