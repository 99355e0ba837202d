// Cameras don't feel each other. One run watches a camera's stream while the host does something
// with the others, and one while it does nothing: the stream must be the same.

#include "camera/records/host/section_of_pulse.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/test/histories/StoryJudge.h"
#include "chip/host/camera/shading.h"

#include <cmath>
#include <cstring>

namespace camera::test {
namespace {

/// A camera's stream, as far as a person would notice.
class Watch {
  public:
    Watch(Device& it, std::uint16_t channel) : device_(it), channel_(channel) {
        it.on_frame = [this](std::uint16_t from, const Device::Frame& frame) {
            if (from == channel_) take(frame);
        };
    }
    ~Watch() { device_.on_frame = nullptr; }

    /// The frames since it has been told to forget. So many restarts for a new role are permitted,
    /// and each may cost a frame. One that follows another has its exposures and times from there.
    /// So many may be late.
    void describe(Sight& sight, const std::string& when, unsigned restarts, unsigned late,
                  bool follows) const {
        const auto note = [&](const char* what, auto value) {
            sight[when + ": " + what] = std::to_string(value);
        };
        note("frames lost", std::max(lost_, restarts) - restarts);
        note("pauses", std::max(pauses_, restarts) - restarts);
        note("longer pauses", longPauses_);
        note("late for the host", std::max(late_, late) - late);
        if (follows) return;
        sight["~" + when + ": least light"] = std::to_string(least_);
        sight["~" + when + ": most light"] = std::to_string(most_);
    }
    /// The last frame, and how long after the one before it began.
    void describe_last(Sight& sight, const std::string& when, bool follows) const {
        sight["~" + when + ": light"] = std::to_string(light_);
        if (!follows)
            sight["~" + when + ": milliseconds"] = std::to_string(std::lround(visible * period_));
        for (std::size_t i = 0; i < picture_.size(); ++i)
            sight["~" + when + ": part " + std::to_string(i)] = std::to_string(picture_[i]);
    }
    void forget() {
        lost_ = pauses_ = longPauses_ = late_ = 0;
        least_ = most_ = light_;
    }

  private:
    void take(const Device::Frame& frame) {
        constexpr double pause = 60, restart = 200, patience = 50; // milliseconds
        const HostBlock block(frame.metadata.data(), frame.metadata.size());
        const auto* const ae = block.section<sCIspMetaDataSharedAE>();
        if (!block || ae == nullptr) return;
        const double now = static_cast<double>(device_.machine.now()) / 24'000,
                     begun = static_cast<double>(block.header()->timestamp.value()) / 6000;
        const std::uint32_t number = block.header()->frameCount;
        if (last_ && number > last_->number) {
            period_ = begun - last_->begun;
            lost_ += number > last_->number + 1;
            pauses_ += period_ > pause;
            longPauses_ += period_ > restart;
        }
        late_ += now - begun > patience;
        last_ = {number, begun};

        // Each of a projector's patterns has an exposure of its own.
        const auto* const pulse = block.section<sCIspMetaDataSharedProjector>();
        if (pulse != nullptr && pulse->pattern != chip::DepthCamera::flood) return;
        constexpr int step = 100; // a sixth of an exposure value is visible
        light_ = static_cast<int>(
            std::lround(step * std::log2(std::max(1., ae->exposureTime / 65536. * ae->gainAnalog *
                                                          ae->gainSensor * ae->gainDigi))));
        least_ = std::min(least_, light_), most_ = std::max(most_, light_);
        if (frame.picture == nullptr) return;
        picture_.clear();
        for (std::uint32_t y = 47; y < frame.picture->height; y += 94)
            for (std::uint32_t x = 44; x < frame.picture->width; x += 88)
                picture_.push_back(frame.picture->ycc(x, y)[0]);
    }

    struct Last {
        std::uint32_t number;
        double begun;
    };

    Device& device_;
    const std::uint16_t channel_;
    std::optional<Last> last_;
    unsigned lost_ = 0, pauses_ = 0, longPauses_ = 0, late_ = 0;
    double period_ = 0;
    int light_ = 0, least_ = 0, most_ = 0;
    std::vector<int> picture_;
};

struct LeavesItsNeighbourAlone : StoryJudge {
    /// The others go their own way, or the camera's partner falls into step with it and out of it.
    /// Some can't stream at once: then the other does in a pause.
    static constexpr std::string_view beside = "beside", joined = "joined", in_turns = "turns";
    /// The other rear camera leads, and rests in the end.
    static constexpr std::string_view left = "left";
    static std::uint16_t rival_of(std::uint16_t camera) {
        return static_cast<std::uint16_t>(cameras - 1 - camera);
    }

    Story invent(std::string_view kind, Dice& dice) const override {
        Story story = {kind, static_cast<std::uint16_t>(dice.below(kind == left ? 2 : cameras))};
        if (kind == left) return invent_partner(story.camera, dice);
        if (kind == in_turns)
            story.steps.push_back(step("start", rival_of(story.camera), dice.below(64)));
        for (std::size_t length = 6 + 2 * dice.below(6); story.steps.size() < length;) {
            const auto other = static_cast<std::uint16_t>(
                kind == joined     ? story.camera ^ 1
                : kind == in_turns ? rival_of(story.camera)
                                   : (story.camera + 1 + dice.below(cameras - 1)) % cameras);
            if (kind != joined && dice.below(2) != 0)
                for (unsigned i = 0; i < 6; ++i)
                    story.steps.push_back(dice.setting(other));
            const Step next = kind == joined ? step_with(story.camera, dice) : dice.step(other);
            if (kind != joined && reaches_others(*next.act)) continue;
            story.steps.push_back(next);
            story.steps.push_back(step("pass", other, dice.below(32)));
        }
        return story;
    }
    static Story invent_partner(std::uint16_t camera, Dice& dice) {
        const std::uint16_t other = camera ^ 1;
        Story story = {left,
                       camera,
                       {step("pair", other, 1 + 4 * other), step("start", other, dice.below(64)),
                        step("pass", other, dice.below(32))}};
        for (std::size_t length = 4 + 2 * dice.below(4); story.steps.size() < length;) {
            const Step next = dice.step(other);
            constexpr std::string_view others[] = {"shake", "abandon", "choose"};
            if (next.act->undo != nullptr || ends_stream(*next.act) ||
                std::ranges::count(others, next.act->name) != 0)
                continue;
            story.steps.push_back(next);
            story.steps.push_back(step("pass", other, dice.below(32)));
        }
        return story;
    }
    static Step step_with(std::uint16_t leader, Dice& dice) {
        constexpr std::string_view acts[] = {"pair", "pair", "start", "end", "rest", "identify"};
        const std::string_view act = acts[dice.below(std::size(acts))];
        const unsigned value = dice.below(2);
        return step(act, leader ^ 1, act == "pair" && value != 0 ? 1 + leader % 2 * 4 : value);
    }
    static bool reaches_others(const Act& act) {
        constexpr std::string_view names[] = {"light", "subject", "torch",    "flash",   "bind",
                                              "shake", "pair",    "together", "abandon", "choose",
                                              "stall", "nap",     "darkroom", "silence"};
        return std::ranges::count(names, act.name) != 0;
    }
    /// A sensor starts anew for a role that is new to it. The pair's first camera can only lead.
    static unsigned new_roles(const Story& story) {
        if (story.kind != joined) return 0;
        return story.camera % 2 == 0 ? 1 : static_cast<unsigned>(story.steps.size());
    }

    /// A frame may wait in vain for a partner that has just gone to rest, and a few wait for the
    /// engine while it makes a picture of another's raw frame.
    static unsigned late_frames(const Story& story) {
        constexpr unsigned for_a_picture = 4;
        unsigned count = 0;
        for (const Step& it : story.steps) {
            const std::string_view act = it.act->name;
            count += act == "develop" ? for_a_picture : story.kind == joined && act == "rest";
        }
        return count;
    }

    Story without_steps(const Story& it) const override { return {it.kind, it.camera}; }

    void live(const Story& story, Sight& sight) const override {
        constexpr unsigned settled = 40, a_while = 700; // frames, milliseconds
        constexpr std::uint16_t depth = 4;              // as for stills
        const std::uint16_t channel = story.camera;
        Device it;
        it.show_the_usual();
        chip::start_shading_and_tones(it.camera, channel);
        tell<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(it, channel,
                                                {.depth = depth, .frameSelectionType = 2});
        Watch watch(it, channel);
        bool streams = it.start(channel, it.usual_configurations[channel], story.kind == left) &&
                       it.wait_for_frames(channel, settled);
        watch.forget();
        if (story.kind == in_turns)
            streams = streams && pause(it, story, sight);
        else
            story.run(it);
        sight["streams"] = std::to_string(streams);
        it.pass(100);
        const bool follows = story.kind == joined && channel % 2 != 0;
        if (story.kind != left)
            watch.describe(sight, "meanwhile", new_roles(story), late_frames(story), follows);
        else
            rest_and_photograph(it, channel, sight);

        it.system.board.scene().light.lux /= 3;
        it.pass(a_while);
        watch.describe_last(sight, "in other light", follows);
        it.end_all_but(channel);
        it.show_the_usual();
        it.pass(a_while);
        watch.describe_last(sight, "alone again", false);
        it.end(channel);
    }
    /// The pair's still, of which this camera has its part. One that is refused is none.
    static void rest_and_photograph(Device& it, std::uint16_t channel, Sight& sight) {
        constexpr unsigned longest = 3000; // milliseconds, of a flash that is under way
        const sCIspControllerCmdHdrCh both = {.dest = {.chBitMask = 0b11, .group = 1}};
        step("rest", channel ^ 1, 1).run(it);
        it.show_the_usual();
        it.pass(longest);
        const unsigned before = it.stills(channel);
        const bool comes = bool{it.camera.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(
            channel, {.header = both, .retain = 1, .mode = 2})};
        it.pass(longest / 2);
        sight["stills that are missing"] = std::to_string(before + comes - it.stills(channel));
    }
    /// False: the camera doesn't start again.
    static bool pause(Device& it, const Story& story, Sight& sight) {
        it.end(story.camera);
        story.run(it);
        it.end_all_but({});
        const std::uint64_t before = it.machine.now();
        const bool starts = it.start_again(story.camera) && it.wait_for_frames(story.camera, 1);
        sight["~milliseconds of its start"] = std::to_string((it.machine.now() - before) / 24'000);
        return starts;
    }
};

TEST_F(LeavesItsNeighbourAlone, WhoGoesItsOwnWay) {
    judge(beside,
          {"beside wide: start tele 0, pass tele 20, end tele 0, pass tele 5, develop tele 0",
           "beside tele: pair front 1, start wide 2, end wide 0",
           "beside tele: pass wide 31, renew wide 0",
           "beside front: pass tele 5, replay infrared 3"});
}
TEST_F(LeavesItsNeighbourAlone, WhoFallsIntoStepAndOutOfIt) {
    judge(joined,
          {"joined wide: pair tele 1, start tele 0, pass tele 30, pair tele 0, pass tele 5, "
           "pair tele 1, pass tele 5",
           "joined wide: pair tele 1, start tele 0, pair tele 0",
           "joined tele: pair wide 5, pass wide 5",
           "joined front: pair infrared 1, start infrared 0",
           "joined infrared: pair front 5, start front 0, rest front 1, pass front 23",
           "joined front: start infrared 0, identify infrared 0, pass infrared 31, "
           "pass infrared 15, pair infrared 1, pass infrared 31"});
}
TEST_F(LeavesItsNeighbourAlone, WhoHasLedItAndRests) {
    judge(left, {"left wide: pair tele 5, start tele 0, pass tele 9",
                 "left wide: pair tele 5, warp tele 0",
                 "left tele: pair wide 1, start wide 2, pass wide 9"});
}
TEST_F(LeavesItsNeighbourAlone, WhoTakesTurnsWithIt) {
    judge(in_turns, {"turns tele: start front 0, pass front 20",
                     "turns wide: start infrared 0, pass infrared 20"});
}

} // namespace
} // namespace camera::test
