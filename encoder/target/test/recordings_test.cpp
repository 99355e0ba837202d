// Whatever is filmed and whatever the host does meanwhile, a recording is whole: ffmpeg finds each
// picture as it was coded, key frames are where they were asked for, and the bitrate is kept.
// WORLD_STORIES and WORLD_SEED choose the stories, WORLD_STORY tells one again, as a failure has
// printed it.

#include "chip/native/events.h"
#include "encoder/target/test/firmware.h"

#include <set>

namespace {

/// What there is to see. The landscape drifts by.
struct Scene {
    double speed = 1, noise = 0, contrast = 1;
    unsigned clip = 0;
};

class Studio : public EncoderFirmware {
  public:
    Studio() { SetUp(); }
    void TestBody() override {}

    chip::SessionSettings settings = {.width = 96,
                                      .height = 64,
                                      .rate_control = MIREL_RC_ON,
                                      .bitrate = 300'000}; ///< of the next take
    unsigned between_losses = 1000; ///< pictures, until the camera leaves one out

    void film(double seconds, const Scene& scene) {
        if (!take_) begin();
        scene_ = scene, shown_ = 0;
        const auto pictures = static_cast<unsigned>(seconds * settings.frame_rate) + 1;
        if (!take_->encodeNext(pictures)) complain("it is stuck");
        due_ += (1 + 1.0 / between_losses) * bitrate_ * pictures / settings.frame_rate;
    }
    void ask_for_a_key_frame() {
        if (take_) keys_.insert(static_cast<unsigned>(take_->sources.size()));
    }
    /// Time stamps go on meanwhile.
    void pause(double seconds) {
        paused_ += seconds;
        if (take_) due_ += std::min(seconds, 2 * patience()) * bitrate_; // made up for behind it
    }
    void change_bitrate(double share) {
        bitrate_ = static_cast<std::uint32_t>(share * settings.bitrate);
    }
    /// Whatever is on its way is lost, with its key frames.
    void flush() {
        if (take_ && take_->flush() != MIREL_STATUS_SUCCESS) complain("it can't be flushed");
        flushed_ = true;
        keys_.clear();
    }
    void initialise_again() {
        if (take_ && take_->initialise() != MIREL_STATUS_SUCCESS) complain("it has no second INIT");
    }
    /// B frames up to this one needn't wait for another.
    void complete(unsigned back) {
        if (!take_ || take_->sources.size() <= back) return;
        const auto last = static_cast<std::uint32_t>(take_->sources.size() - 1);
        sCMirelCmdComplete command{take_->header(CMIREL_CMD_COMPLETE), last - back, 0};
        host.send(command);
    }
    void start_rate_control_again() { restarts_ = take_ != nullptr; }
    void look_away(double seconds) {
        host.read_notifications(false);
        machine.run_until(static_cast<std::uint64_t>(seconds * 24e6), [] { return false; });
        host.read_notifications(true);
    }
    void film_beside(unsigned pictures) {
        Recording other(system, small(2));
        if (!other.record(pictures) || !other.fault(28).empty()) complain("another one beside it");
        other.stop();
    }

    /// The take is over, and somebody plays it.
    void play() {
        constexpr int coarse = 40; // as a quantiser parameter
        if (!take_) return;
        if (!take_->finish()) complain("it has no end");
        if (!flushed_ || !take_->stream().empty()) // a flush may leave nothing to play
            if (const std::string fault = take_->fault(coarse); !fault.empty()) complain(fault);
        double bits = 0;
        std::set<unsigned> keys; // with the frames that a B frame may put off
        for (const auto& frame : take_->frames()) {
            bits += 8.0 * static_cast<double>(frame.bytes);
            for (unsigned n = 0; frame.type == FRAME_TYPE_IDR && n <= settings.b_frames; ++n)
                keys.insert(frame.number - n);
        }
        for (const unsigned asked : keys_)
            if (asked + settings.b_frames < take_->sources.size() && !keys.contains(asked))
                complain("a key frame is missing");
        if (bits > due_ + patience() * settings.bitrate) complain("it is too large");
        take_->stop();
        former_.push_back(std::move(take_));
        keys_.clear();
        paused_ = due_ = 0;
        flushed_ = false;
    }
    void tell(chip::Sight& sight) const {
        for (const std::string& complaint : complaints_)
            sight.note(complaint, "");
    }

  private:
    void complain(const std::string& text) { complaints_.insert(text); }
    /// Seconds of bits that the take may be ahead before rate control is strict. With H.264 they
    /// grow with it.
    double patience() const {
        const double lasted = paused_ + 1.0 * take_->sources.size() / settings.frame_rate;
        return settings.is_hevc() ? 1 : std::sqrt(std::max(lasted, 1.0));
    }
    void begin() {
        bitrate_ = settings.bitrate;
        settings.adjust_encode = [this](uCMirelCmd& encode) {
            MIREL_PICMGMT_PARAMS& picture = chip::picture_of(encode);
            auto& frame = picture.sFrameInfo;
            frame.timeStamp +=
                static_cast<std::uint64_t>(paused_ * static_cast<double>(frame.timeScale));
            frame.timeStamp +=
                frame.frameNumber / between_losses * frame.timeScale / settings.frame_rate;
            if (keys_.contains(frame.frameNumber)) picture.keyRequest = KEY_REQUEST_IDR;
            picture.requestedBitrate = bitrate_;
            picture.bFirstFrame = std::exchange(restarts_, false);
        };
        take_ = std::make_unique<Recording>(system, settings);
        take_->clip = [this](unsigned number) { return picture(number); };
        if (!take_->open()) complain("it doesn't begin");
    }
    chip::VideoPicture picture(unsigned number) {
        chip::VideoPicture it =
            chip::numbered_picture(settings.width, settings.height,
                                   static_cast<unsigned>(scene_.speed * shown_++), scene_.clip);
        std::mt19937 random(number);
        for (std::uint8_t& sample : std::span(it.samples).first(settings.width * settings.height)) {
            const double grain = static_cast<double>(random() % 256) / 128 - 1;
            const double level = 128 + (sample - 128) * scene_.contrast + scene_.noise * grain;
            sample = static_cast<std::uint8_t>(std::clamp(level, 0.0, 255.0));
        }
        return it;
    }

    std::unique_ptr<Recording> take_;
    std::vector<std::unique_ptr<Recording>> former_; ///< the hardware may still have their buffers
    std::set<unsigned> keys_;
    Scene scene_;
    unsigned shown_ = 0; ///< pictures of the scene
    std::uint32_t bitrate_ = 0;
    double paused_ = 0, due_ = 0; ///< seconds, bits
    bool restarts_ = false;       ///< rate control does, with the next frame
    bool flushed_ = false;
    std::set<std::string> complaints_;
};

using chip::Numbers;
constexpr chip::Range some(double most) { return {0, most, chip::Range::whole}; }
constexpr chip::Range between(double least, double most) {
    return {least, most, chip::Range::by_ratio};
}
unsigned whole(double number) { return static_cast<unsigned>(number); }

const chip::Event<Studio> events[] = {
    // width, H.265, frame rate, bits a second for 30 frames of 96 x 64, B frames, references,
    // frames of look-ahead, layers above the first, pictures between two that are left out
    {"take",
     2,
     {between(48, 640), some(1), some(3), between(60'000, 1'500'000), some(3), some(1), some(3),
      some(3), between(3, 1000)},
     [](Studio& it, Numbers n) {
         constexpr unsigned rates[] = {24, 30, 60, 120};
         const unsigned width = whole(n[0]) & ~1u, height = width * 9 / 16 & ~1u;
         const double rate = rates[whole(n[2])];
         it.play();
         it.settings = {.codec = n[1] != 0 ? MIREL_CODEC_HEVC : MIREL_CODEC_AVC,
                        .width = width,
                        .height = height,
                        .rate_control = MIREL_RC_ON,
                        .bitrate = whole(n[3] * rate / 30 * width * height / (96 * 64)),
                        .frame_rate = whole(rate),
                        .b_frames = whole(n[4]),
                        .references = 1 + whole(n[5])};
         // Of five frames on their way no more than four may wait, in both passes.
         if (it.settings.b_frames <= 2) it.settings.look_ahead = whole(n[6]);
         it.settings.search = it.settings.look_ahead != 0;
         if (it.settings.is_hevc() && !it.settings.look_ahead)
             it.settings.temporal_layers = whole(n[7]);
         it.between_losses = whole(n[8]);
     }},
    // seconds, speed, noise, contrast, clip
    {"film",
     8,
     {between(0.1, 3), some(6), some(40), {0.2, 1.2}, some(3)},
     [](Studio& it, Numbers n) {
         it.film(n[0], {n[1], n[2], n[3], whole(n[4])});
     }},
    {"key", 2, {}, [](Studio& it, Numbers) { it.ask_for_a_key_frame(); }},
    {"pause", 1, {between(0.2, 60)}, [](Studio& it, Numbers n) { it.pause(n[0]); }},
    {"bitrate", 1, {between(0.3, 3)}, [](Studio& it, Numbers n) { it.change_bitrate(n[0]); }},
    {"flush", 1, {}, [](Studio& it, Numbers) { it.flush(); }},
    {"again", 1, {}, [](Studio& it, Numbers) { it.initialise_again(); }},
    {"complete", 1, {some(4)}, [](Studio& it, Numbers n) { it.complete(whole(n[0])); }},
    {"restart", 1, {}, [](Studio& it, Numbers) { it.start_rate_control_again(); }},
    {"away", 1, {between(0.001, 0.4)}, [](Studio& it, Numbers n) { it.look_away(n[0]); }},
    {"beside", 1, {some(9)}, [](Studio& it, Numbers n) { it.film_beside(1 + whole(n[0])); }},
};

void live(const chip::Story& story, chip::Sight& sight) {
    Studio it;
    chip::tell<Studio>(it, events, story);
    it.play();
    it.tell(sight);
}

TEST(EncoderWorlds, AnyRecordingPlays) {
    const auto invent = [](std::mt19937& random) {
        return chip::invent_story<Studio>(events, random, 3 + random() % 8);
    };
    EXPECT_EQ((chip::Histories{"WORLD", invent, live, true}.judge(6)), 0u);
}

} // namespace
