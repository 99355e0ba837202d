// A camera does what its host asks for, whatever has been before, and whether the others stream or
// rest: it follows the light, focuses, and takes photographs.

#include "camera/records/host/section_of_pulse.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/test/histories/StoryJudge.h"
#include "chip/host/camera/shading.h"

#include <cmath>

namespace camera::test {
namespace {

/// Asks until the camera has time for it, and waits for what comes of it.
class Customer {
  public:
    // The callbacks hold this object's address, so it must stay where it is and end before the
    // device does; live() declares it after the device, which gives that order.
    Customer(Device& it, std::uint16_t channel, Sight& sight)
        : device_(it), channel_(channel), sight_(sight) {
        it.on_frame = [this](std::uint16_t from, const Device::Frame& frame) {
            if (from == channel_) take(frame);
        };
        it.on_still = [this](std::uint16_t from, const Device::Frame& frame) {
            if (from == channel_) brightness_.push_back(brightness_of(*frame.picture));
        };
    }
    ~Customer() { device_.on_frame = device_.on_still = nullptr; }

    // The light is changed first and last, so the second time shows whether the exposure still
    // follows after the photographs. The plain photograph after the flash shows whether the flash
    // has left a trace in the brightness.
    void ask_all() {
        follow_the_light();
        focus();
        photograph("a photograph", 1, [&] { return still({}); });
        photograph("a burst", 4, [&] { return burst(); });
        photograph("a photograph with flash", 1, [&] { return flash(); });
        photograph("another photograph", 1, [&] { return still({}); });
        if (channel_ <= tele) photograph_of_both();
        follow_the_light();
    }

  private:
    static constexpr unsigned patience = 9000; // milliseconds, as a flash waits for its measurement

    bool wait_until(const std::function<bool()>& isSo) {
        // Looks before it waits, so what is already true costs no time. With a patience of 9000 it
        // passes 301 steps of 30, and the last look comes after 9030 milliseconds.
        for (unsigned waited = 0; !isSo(); waited += 30) {
            if (waited > patience) return false;
            device_.pass(30);
        }
        return true;
    }
    void expect(const std::string& what, const std::function<bool()>& ask,
                const std::function<bool()>& isDone) {
        // A refused request is made again every 30 milliseconds until it is taken, and then not
        // repeated. The wait for its result has the full patience again, so one request may last
        // twice as long.
        sight_[what] = !wait_until(ask) ? "refused" : wait_until(isDone) ? "done" : "not done";
    }
    void photograph(const char* what, unsigned count, const std::function<bool()>& ask) {
        device_.pass(300); // the exposure finds its way back from the last
        // Cleared after the pause, so that a photograph coming late from the last request is not
        // counted for this one.
        brightness_.clear();
        expect(what, ask, [&] { return brightness_.size() >= count; });
        // If fewer came than were asked for, just those are noted; a full burst writes brightness
        // 0 to 3.
        for (unsigned i = 0; i < std::min<std::size_t>(count, brightness_.size()); ++i)
            sight_["~" + std::string(what) + ", brightness " + std::to_string(i)] =
                std::to_string(brightness_[i]);
    }
    bool still(const sCIspControllerCmdHdrCh& header) {
        return bool(device_.camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(
            channel_, {.header = header, .retain = 1, .mode = 2}));
    }
    bool burst() {
        // The values go out once the mode is taken; if either is refused, expect() asks for both
        // again. There are three values, but ask_all() waits for four photographs.
        return device_.camera.ask<CISP_CMD_CH_AE_BRACKETING_MODE_SET>(
                   channel_, {.mode = AE_BRACKET_MODE_AUTO}) &&
               device_.camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(
                   channel_, {.count = 3, .values = {-256, 0, 256}});
    }
    bool flash() {
        return bool(device_.camera.ask<CISP_CMD_CH_AE_STROBE_PARAM_SET>(
            channel_, {.delay = 40, .maxLoad = 0x10000}));
    }
    /// May be refused at once, but not forgotten.
    void photograph_of_both() {
        const unsigned before = device_.stills(channel_);
        // Asked once, without expect(): a refusal counts as much as a photograph here, and an
        // accepted request that brings none is told as not done.
        const bool isTaken = still({.dest = {.chBitMask = 0b11, .group = 1}});
        sight_["a photograph of both"] =
            !isTaken || wait_until([&] { return device_.stills(channel_) != before; })
                ? "done or refused"
                : "not done";
        photograph("a photograph after that of both", 1, [&] { return still({}); });
    }
    void focus() {
        // With a new number for each request, 1001 for the first, the answer to an earlier one
        // cannot pass for this. It is raised outside the lambda, or a repeated try would become
        // another request.
        ++request_;
        expect(
            "focus",
            [&] {
                return bool(device_.camera.ask<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(
                    channel_, {.value = {.lock = 1, .time = 2000, .id = request_}}));
            },
            [&] { return focused_ == request_; });
    }
    void follow_the_light() {
        const double before = exposure_;
        // A quarter of the light is two steps in the logarithm to base 2, so an exposure_ of 10
        // should go to about 12; more than 11.5 is enough.
        device_.system.board.scene().light.lux /= 4;
        expect(
            "exposure follows the light", [] { return true; },
            [&] { return exposure_ > before + 1.5; });
        device_.system.board.scene().light.lux *= 4;
        // The result is not told, as this just prepares what comes next: a photograph taken too
        // early would still have the exposure for the dark.
        wait_until([&] { return exposure_ < before + 0.2; });
        device_.pass(200); // for the history, from which a photograph comes
    }

    static int brightness_of(const chip::PreviewStream::Picture& it) {
        // A sample from each ninth row and eleventh column stands for the picture: 1920 by 1080
        // gives 175 times 120, or 21000 of them. A picture without pixels would divide by zero.
        unsigned sum = 0, count = 0;
        for (std::uint32_t y = 0; y < it.height; y += 9)
            for (std::uint32_t x = 0; x < it.width; x += 11, ++count)
                sum += it.ycc(x, y)[0];
        return static_cast<int>(sum / count);
    }

    void take(const Device::Frame& frame) {
        const HostBlock block(frame.metadata.data(), frame.metadata.size());
        // A frame without this section leaves the former value as it is. A time of 131072 gives 2,
        // and with gains of 4, 1 and 1 the product is 8 and its logarithm 3. Products below 1
        // count as 1, which keeps a zero out of the logarithm.
        if (const auto* const ae = block.section<sCIspMetaDataSharedAE>())
            exposure_ = std::log2(std::max(1., ae->exposureTime / 65536. * ae->gainAnalog *
                                                   ae->gainSensor * ae->gainDigi));
        if (const auto* const af = block.section<sCIspMetaDataSharedAF>())
            focused_ = af->focusNowRequest;
    }

    Device& device_;
    const std::uint16_t channel_;
    Sight& sight_;
    double exposure_ = 0; ///< its logarithm
    std::uint32_t request_ = 1000, focused_ = 0;
    std::vector<int> brightness_; ///< of the photographs that have come
};

// invent() makes up what happens to this camera and the others beforehand; live() plays it on a
// new device and then lets a Customer write into the sight what came of its requests.
struct DoesWhatItIsAskedFor : StoryJudge {
    /// What the others do meanwhile.
    static constexpr std::string_view resting = "resting", streaming = "streaming";

    static bool is_in(std::string_view name, std::initializer_list<std::string_view> names) {
        return std::ranges::count(names, name) != 0;
    }

    Story invent(std::string_view kind, Dice& dice) const override {
        Story story = {kind, static_cast<std::uint16_t>(dice.below(infrared))};
        // Flipping the lowest bit pairs 0 with 1 and 2 with 3.
        const auto partner = static_cast<std::uint16_t>(story.camera ^ 1);
        story.steps.push_back(step("start", partner, dice.below(64)));
        // The length, 4 to 15, is a least one: steps that are skipped do not count, and a run of
        // six settings may go beyond it, as from 3 steps to 9 when 4 were wanted.
        for (std::size_t length = 4 + dice.below(12); story.steps.size() < length;) {
            const std::uint16_t among[] = {story.camera, partner, partner,
                                           static_cast<std::uint16_t>(dice.below(cameras))};
            const std::uint16_t who = among[dice.below(std::size(among))];
            if (dice.below(2) != 0) {
                for (unsigned i = 0; i < 6; ++i)
                    story.steps.push_back(who != story.camera ? dice.setting(who)
                                                              : dice.setting_to_undo(who));
                continue;
            }
            const Step next = dice.step(who);
            if (is_in(next.act->name, {"abandon", "choose"})) continue;
            // Its own stream goes on, but for a rest.
            if (next.camera == story.camera &&
                (is_in(next.act->name, {"start"}) || ends_stream(*next.act)))
                continue;
            story.steps.push_back(next);
            if (dice.below(2) != 0) story.steps.push_back(step("pass", 0, dice.below(32)));
        }
        return story;
    }
    Story without_steps(const Story& it) const override { return {it.kind, it.camera}; }

    void live(const Story& story, Sight& sight) const override {
        constexpr unsigned settled = 40;
        Device it;
        it.show_the_usual();
        it.picture_buffers = 14; // previews wait during a pre-flash
        chip::start_shading_and_tones(it.camera, story.camera);
        // Made before the stream starts, so that exposure_ comes from real frames when
        // follow_the_light() first compares with it.
        Customer customer(it, story.camera, sight);
        sight["streams"] =
            std::to_string(it.start(story.camera, it.usual_configurations[story.camera], true) &&
                           it.wait_for_frames(story.camera, settled));
        story.run(it);
        // Backwards, so that the oldest change is undone last and its earlier value is what stays.
        // Pairs are left as the story made them.
        for (const Step& each : story.steps | std::views::reverse)
            if (each.act->undo != nullptr && !is_in(each.act->name, {"pair"}))
                each.act->undo(it, each.camera);
        for (std::uint16_t other = 0; story.kind == resting && other < cameras; ++other)
            if (other != story.camera && it.runs(other))
                tell<CISP_CMD_CH_STANDBY>(it, other, {.enter = 1});
        // The story may have put this camera itself to rest, and it has to stream for what is
        // asked next.
        tell<CISP_CMD_CH_STANDBY>(it, story.camera, {.enter = 0});
        // The one that follows takes no photographs of its own.
        if (story.kind == streaming)
            tell<CISP_CMD_CH_MS_SELECT_MASTER>(it, story.camera, {.value = story.camera});
        it.hand.rest();
        it.show_the_usual();
        customer.ask_all();
        it.end_all_but({});
    }
};

TEST_F(DoesWhatItIsAskedFor, WhileTheOthersRest) {
    // A story in words: its kind and camera, then its steps, each with act, camera and number.
    judge(resting, {"resting wide: start tele 0, pair tele 1", "resting front: pair infrared 5"});
}
TEST_F(DoesWhatItIsAskedFor, WhileTheOthersStream) {
    judge(streaming, {"streaming tele: pair wide 11"});
}

/// Nobody measures in its light then.
TEST(Projector, GoesOutAndOnAgainWhileItsCameraFollows) {
    // Declared before the device, so that it outlives the callback that counts in it.
    unsigned lit = 0;
    Device it;
    it.show_the_usual();
    ASSERT_TRUE(it.start(front, 0) && it.wait_for_frames(front, 20));
    step("pair", infrared, 1).run(it);
    it.on_frame = [&](std::uint16_t from, const Device::Frame& frame) {
        if (from != infrared) return;
        const HostBlock block(frame.metadata.data(), frame.metadata.size());
        const auto* const pulse = block.section<sCIspMetaDataSharedProjector>();
        lit += pulse != nullptr && pulse->pattern != chip::DepthCamera::dark;
    };
    ASSERT_TRUE(it.start(infrared, 0));
    for (int round = 0; round < 3; ++round) {
        it.pass(600);
        EXPECT_GT(lit, 3u) << round;
        tell<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>(it, infrared);
        it.system.board.scene().light.lux /= 3; // its leader's frames get longer
        // Frames already under way may still show light, so these 400 milliseconds are not
        // counted, and the next 300 must be dark. Over the rounds the scene goes down to a third,
        // a ninth and a 27th.
        it.pass(400);
        lit = 0;
        it.pass(300);
        EXPECT_EQ(lit, 0u) << round;
        ASSERT_TRUE(it.light());
    }
}

TEST(Projector, HasNoLightForAnIdentificationWhileItsCameraFollows) {
    Device it;
    it.show_the_usual();
    ASSERT_TRUE(it.start(front, 0) && it.wait_for_frames(front, 20));
    step("pair", infrared, 1).run(it);
    tell<CISP_CMD_CH_KVZ_START>(it, infrared); // a stream begins with its first flood
    ASSERT_TRUE(it.depth.configure({}) && it.depth.start([](const auto&) {}));
    it.pass(300);
    // Some pulses by now show that the lasers could fire at all; the same count 300 milliseconds
    // later shows that they have stopped.
    const unsigned before = it.depth.projector.lasers.laser.pulses;
    EXPECT_GT(before, 0u);
    it.pass(300);
    EXPECT_EQ(it.depth.projector.lasers.laser.pulses, before);
    EXPECT_TRUE(it.depth.stop());
}

/// Its camera would go on streaming, and nobody would watch the lasers.
TEST(Projector, GoesOutWithTheCamerasPower) {
    Device it;
    it.show_the_usual();
    ASSERT_TRUE(it.start(infrared, 0) && it.depth.light({chip::DepthCamera::sparse}));
    // A reference, so it reads the running count at each use, while the number taken after the
    // power is gone is a copy to compare with.
    const auto& pulses = it.depth.projector.lasers.laser.pulses;
    it.pass(600);
    EXPECT_GT(pulses, 0u);
    EXPECT_FALSE(it.camera.ask<CISP_CMD_POWER_DOWN>()) << "nobody is left to answer";
    it.pass(100);
    const unsigned before = pulses;
    it.pass(300);
    EXPECT_EQ(pulses, before);
}

} // namespace
} // namespace camera::test
