// A history leaves no trace: what a camera shows depends on what its host has set for it, not on
// what was before. One run tells a story, and then both look at the same scene with the same
// settings.

#include "camera/test/histories/StoryJudge.h"
#include "chip/host/camera/shading.h"

namespace camera::test {
namespace {

/// Parts of names. Whatever else differs is a fault, or belongs here.
constexpr const char* may_be_remembered[] = {
    "PTS_RANGE",        // a time
    "TEMPERATURE",      // a projector that has shone is warmer,
    "PLATFORM_INFO",    // as this says, too,
    "PROJECTOR_USAGE",  // and how long it has shone is counted
    "VALIDATE_CONFIG",  // finds no pulse in a dark frame
    "COLOR_HIST",       // the last frame's
    "_AWB_",            // white balance settles in one of several places nearby,
    "TONE_CURVE_PARAM", // and tones follow
    "DISTORTION_DATA",  // is read when it is first needed,
    "APS_ACTUATOR",     // these are measured at a moment of their own
    "APS_DISTANCE",
    "APS_STARTUP_CAL",
    "OIS_ACTUATOR",
    "OIS_POSITION",
    "AE_STABLE",     // hovers at its limit while the hand shakes
    "MAX_SYNC_ZOOM", // the other camera's configuration holds until a reset
    "VIO_GET",       // odometry keeps its lists for as long as its filter lives
    "AE_WINDOW",     // can't be taken away again, only made as large as the view
};

/// The camera's stream, once it has settled. `meanwhile` comes half-way.
void look(Device& it, std::uint16_t channel, const std::function<void()>& meanwhile, Sight& sight) {
    constexpr unsigned settled = 40;
    Witness witness(it, channel, sight);
    it.hand.rest();
    it.show_the_usual();
    chip::start_shading_and_tones(it.camera, channel);
    tell<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(it, channel); // the last stream may have had stills
    tell<CISP_CMD_SCENE_CLASSIFIER_SET>(it, channel);     // and other scenes
    witness.ask_for_sections();
    it.steady(channel);
    bool runs = it.start(channel, it.usual_configurations[channel]);
    if (meanwhile) {
        runs = runs && it.wait_for_frames(channel, settled);
        meanwhile();
        it.hand.rest();
        it.show_the_usual();
        witness.forget_reports();
    }
    sight["streams"] = std::to_string(runs && witness.watch(settled));
    witness.note_reports();
    witness.ask_all(may_be_remembered);
    it.end(channel);
}

struct LeavesNoTrace : StoryJudge {
    // What lies between the story and the look. After a rest, a restart and a nap, which is a sleep
    // within the session, the stream goes on as it was configured, and the story is of the other
    // cameras. In the last kind the stream never ends, but each setting is undone.
    static constexpr std::string_view stop = "stop", session = "session", sleep = "sleep",
                                      rest = "rest", restart = "restart", nap = "nap",
                                      undone = "undone";
    // In a new session, which one rear camera leads while the other follows.
    static constexpr std::string_view pair = "pair";
    // In a new session, where the tele camera's focus goes by its phase pixels, which the host
    // measures.
    static constexpr std::string_view phase = "phase";
    // In a new session, while the infrared camera's goes on, as that of somebody who watches for
    // faces does.
    static constexpr std::string_view successor = "successor";
    static bool is_of_others(std::string_view kind) {
        return kind == rest || kind == restart || kind == nap;
    }
    static bool ends_settings(std::string_view kind) {
        return kind == session || kind == sleep || kind == pair || kind == phase ||
               kind == successor;
    }
    static bool goes_on(const Story& story) {
        return is_of_others(story.kind) || story.kind == undone;
    }
    static bool fits(const Step& it, const Story& story) {
        // A rate that is read and set again may come out a line longer, a lens that isn't fixed any
        // more waits for its next move, and a search that the host has asked for moves it. Scene
        // classes hold until others come.
        constexpr std::string_view not_undone[] = {"start", "rest",  "rate",
                                                   "fix",   "phase", "classify"};
        // They end the sequence of patterns that an infrared camera repeats.
        constexpr std::string_view bursts[] = {"burst", "series", "together"};
        if (story.kind == undone && it.camera == infrared &&
            std::ranges::count(bursts, it.act->name) != 0)
            return false;
        // What has been bound holds until the host lets go of it.
        constexpr std::string_view of_all[] = {"nap", "abandon", "bind"},
                                   of_both[] = {"pair", "together"};
        if (story.kind == successor &&
            (it.camera == infrared || std::ranges::count(of_all, it.act->name) != 0 ||
             (it.camera == front && std::ranges::count(of_both, it.act->name) != 0)))
            return false;
        if (std::string_view("choose") == it.act->name) return ends_settings(story.kind);
        if (std::string_view("abandon") == it.act->name) return !goes_on(story);
        return story.kind == undone ? it.camera != story.camera ||
                                          (!ends_stream(*it.act) &&
                                           std::ranges::count(not_undone, it.act->name) == 0)
                                    : story.kind != stop || it.act->undo == nullptr;
    }

    Story invent(std::string_view kind, Dice& dice) const override {
        const std::uint16_t among = kind == pair ? 2 : kind == successor ? infrared : cameras;
        Story story = {kind, kind == phase ? tele : static_cast<std::uint16_t>(dice.below(among))};
        const bool ofOthers = is_of_others(kind);
        std::array<bool, cameras> begun = {};
        if (kind == undone) begun[story.camera] = true;
        for (std::size_t length = 8 + dice.below(16); story.steps.size() < length;) {
            const auto camera = static_cast<std::uint16_t>(
                (story.camera + ofOthers + dice.below(cameras - ofOthers)) % cameras);
            if (kind == successor && camera == infrared) continue;
            if (!std::exchange(begun[camera], true)) {
                story.steps.push_back(step("start", camera, dice.below(64)));
                story.steps.push_back(step("pass", camera, dice.below(32)));
            } else if (ends_settings(kind) && dice.below(2) != 0) {
                for (unsigned i = 0; i < 8; ++i)
                    if (const Step next = dice.setting(camera);
                        kind != successor || !outlives_its_camera(next.act->name))
                        story.steps.push_back(next);
            } else if (kind == undone && dice.below(2) != 0) {
                for (unsigned i = 0; i < 4; ++i)
                    story.steps.push_back(dice.setting_to_undo(camera));
            } else if (const Step next = dice.step(camera); fits(next, story)) {
                story.steps.push_back(next);
            }
        }
        return story;
    }

    /// A stream like those before, since white balance settles in another place the first time, or
    /// nothing, not even the rest.
    Story without_steps(const Story& it) const override {
        Story plain = {it.kind, it.camera};
        if (it.kind == stop) plain.steps = {step("start", it.camera, 2), step("pass", 0, 20)};
        return plain;
    }

    void live(const Story& story, Sight& sight) const override {
        Device it;
        if (goes_on(story))
            return look(
                it, story.camera, [&] { interrupt(it, story); }, sight);
        story.run(it);
        it.end_all_but({});
        if (story.kind == successor)
            sight["opens"] = std::to_string(it.renew((1 << infrared) - 1));
        else if (story.kind != stop)
            sight["opens"] = std::to_string(
                it.camera.stop() && (story.kind != sleep || it.system.sleep()) && it.open());
        if (story.kind == pair) {
            const auto other = static_cast<std::uint16_t>(story.camera ^ 1);
            it.usual_configurations[tele] = it.usual_configurations[wide]; // they share raw buffers
            step("pair", wide, story.camera == wide ? 1 : 5).run(it);
            it.start(other, it.usual_configurations[other]);
        }
        if (story.kind == phase) {
            it.system.board.show_focus_pixels(0.3f);
            return look(
                it, story.camera, [&] { step("phase", story.camera, 0).run(it); }, sight);
        }
        look(it, story.camera, nullptr, sight);
    }

    static void interrupt(Device& it, const Story& story) {
        if (story.steps.empty()) return;
        if (story.kind == rest) tell<CISP_CMD_CH_STANDBY>(it, story.camera, {.enter = 1});
        if (story.kind == restart || story.kind == nap) it.end(story.camera);
        story.run(it);
        // In the other kinds only what the camera itself would feel: cameras share the switch that
        // lets the firmware decide when to focus, and two of them an engine.
        constexpr std::string_view shared[] = {"pair", "phase", "bind", "darkroom"};
        for (const Step& step : story.steps | std::views::reverse)
            if (step.act->undo != nullptr &&
                (story.kind == undone || std::ranges::count(shared, step.act->name) != 0))
                step.act->undo(it, step.camera);
        it.end_all_but(story.camera);
        if (story.kind == rest) tell<CISP_CMD_CH_STANDBY>(it, story.camera, {.enter = 0});
        if (story.kind == restart) it.start_again(story.camera);
        if (story.kind == nap && it.nap()) {
            it.steady(story.camera); // its loops have lost their power
            it.start(story.camera, it.usual_configurations[story.camera]);
        }
    }
};

// Each of these has left one once.
TEST_F(LeavesNoTrace, AnEarlierStream) {
    judge(stop,
          {"stop wide: start wide 6, burst wide 3, end wide 0, start infrared 0, start wide 26"});
}
TEST_F(LeavesNoTrace, AnEarlierSession) {
    judge(session, {"session wide: start tele 1, start wide 3, pass wide 20",
                    "session wide: start wide 0, pattern wide 1, gravity wide 0, meter wide 9",
                    "session tele: film tele 0, nap tele 0, fix tele 200, choose tele 2"});
}
TEST_F(LeavesNoTrace, AnEarlierClientBesideOneThatStays) {
    judge(successor, {"successor wide: choose wide 2"});
}
TEST_F(LeavesNoTrace, AnEarlierDay) {
    judge(sleep, {"sleep infrared: start infrared 0, pass infrared 9, rate infrared 1"});
}
TEST_F(LeavesNoTrace, AnEarlierSessionInAPair) {
    // The other modules' frames have two sizes, and a pair's first decides on the buffers.
    if (count_from("CAMERA_MODULES", 0) != 0) GTEST_SKIP();
    judge(pair, {"pair wide: start tele 6, pass tele 9"});
}
TEST_F(LeavesNoTrace, AnEarlierSessionBeforeFocusGoesByPhase) {
    judge(phase, {"phase tele: start tele 0, phase tele 0, pass tele 9"});
}
TEST_F(LeavesNoTrace, WhatOthersDoWhileACameraRests) {
    judge(rest, {"rest wide: start tele 3, series tele 5, end tele 0, start front 0",
                 "rest wide: start infrared 45, replay tele 43",
                 "rest wide: replay tele 0, film tele 0, start tele 0, start infrared 45, "
                 "pass infrared 9"});
}
TEST_F(LeavesNoTrace, WhatOthersDoWhileACameraIsStopped) {
    judge(restart, {"restart tele: start front 2"});
}
TEST_F(LeavesNoTrace, ASleepWithinTheSession) { judge(nap, {"nap wide: start front 0"}); }
TEST_F(LeavesNoTrace, WhatIsUndoneWithinItsStream) {
    judge(undone,
          {"undone wide: start infrared 7, tap infrared 9",
           "undone wide: start front 0, zoom wide 7, bind wide 0",
           "undone infrared: flash infrared 2, pair front 2, start front 7, pass front 30"});
}

} // namespace
} // namespace camera::test
