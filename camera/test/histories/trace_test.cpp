// A history leaves no trace: what a camera shows depends on what its host has set for it, not on
// what was before. One run tells a story, and then both look at the same scene with the same
// settings.

#include "camera/bases/command.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/test/histories/StoryJudge.h"
#include "chip/host/camera/shading.h"

namespace camera::test {
namespace {

using chip::PreviewStream;

/// Parts of names. Whatever else differs is a fault, or belongs here.
constexpr const char* may_be_remembered[] = {
    "PTS_RANGE",        // a time
    "COLOR_HIST",       // the last frame's
    "_AWB_",            // white balance settles in one of several places nearby,
    "TONE_CURVE_PARAM", // and tones follow
    "DISTORTION_DATA",  // is read when it is first needed,
    "OIS_TEMPERATURE",  // and so is this
    "MAX_SYNC_ZOOM",    // the other camera's configuration holds until a reset,
    "AE_WINDOW_PARAM",  // as does the window that the host has set
};

void see_answers(Device& it, std::uint16_t channel, Sight& sight) {
    // These measure, or begin something.
    constexpr eCIspCmdID spared[] = {CISP_CMD_CH_GENERAL_PROCESS_START,
                                     CISP_CMD_CH_META_DATA_ENABLE,
                                     CISP_CMD_CH_FOCUS_ENABLE,
                                     CISP_CMD_CH_CAMERA_APS_FIELD_CALIBRATION,
                                     CISP_CMD_CH_CAMERA_GLD_IDENT_CALIBRATION,
                                     CISP_CMD_CH_CAMERA_AF_IDENT_CALIBRATION,
                                     CISP_CMD_CH_CAMERA_APS_GLD_INTR_CALIBRATION,
                                     CISP_CMD_CH_CAMERA_GLD_ENDSTOP_CALIBRATION};
    for (const wire::CommandRow& row : wire::commands) {
        const auto is_in_name = [&](const char* part) { return std::strstr(row.name, part); };
        if (!row.is(wire::query) || row.is(wire::system) ||
            row.id == CISP_CMD_VEMRA_SET_FILE_LOAD || std::ranges::count(spared, row.id) != 0 ||
            std::ranges::any_of(may_be_remembered, is_in_name))
            continue;
        std::vector<std::uint32_t> words(row.size / 4 + 1);
        words[1] = row.id, words[2] = channel;
        const auto status = it.camera.ask(std::as_writable_bytes(std::span(words)).first(row.size));
        std::ostringstream text;
        text << (status ? int(*status) : -1) << std::hex;
        for (std::size_t i = 3; status == done && i < words.size(); ++i)
            text << " " << words[i];
        sight[row.name] = text.str();
    }
}

/// The camera's stream, once it has settled. `meanwhile` comes half-way.
void look(Device& it, std::uint16_t channel, const std::function<void()>& meanwhile, Sight& sight) {
    constexpr unsigned settled = 32, measured = 16;
    const unsigned frames = meanwhile ? 2 * settled : settled;
    it.show_the_usual();
    chip::start_shading_and_tones(it.camera, channel);
    tell<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(it, channel); // the last stream may have had stills
    PreviewStream& stream = it.streams[channel];
    const unsigned before = stream.pictures();
    unsigned exposed = 0, balanced = 0, focused = 0;
    stream.on_picture = [&](const PreviewStream::Picture& picture) {
        const unsigned number = stream.pictures() - before;
        const HostBlock block(picture.metadata.data(), picture.metadata.size());
        const auto* const ae = block.section<sCIspMetaDataSharedAE>();
        if (ae == nullptr || number + measured <= frames) return;
        exposed += ae->aeValid != 0;
        balanced += block.section<sCIspMetaDataSharedAWB>()->valid != 0;
        focused += block.section<sCIspMetaDataSharedAF>()->scoresValid != 0;
        if (number != frames) return;
        const std::span<std::byte> input = block.bytes(CISP_META_DATA_INPUT);
        for (std::size_t at = 0; at < input.size(); at += 4)
            sight["input section " + std::to_string(at)] =
                std::to_string(load<std::uint32_t>(&input[at]));
        for (std::uint32_t y = 47; y < picture.height; y += 94)
            for (std::uint32_t x = 44; x < picture.width; x += 88)
                for (const std::size_t part : {0, 1, 2})
                    sight["~" + std::to_string(x) + "/" + std::to_string(y) + " " + "yuv"[part]] =
                        std::to_string(picture.ycc(x, y)[part]);
    };
    bool runs = it.start(channel, channel == wide ? binned : 0);
    if (meanwhile) {
        runs = runs && stream.wait_for_pictures(settled);
        meanwhile();
        it.show_the_usual();
    }
    runs = runs && stream.wait_for_pictures(frames - (stream.pictures() - before));
    sight["streams"] = std::to_string(runs);
    sight["frames that were measured"] = std::to_string(exposed) + " for exposure, " +
                                         std::to_string(balanced) + " for white balance, " +
                                         std::to_string(focused) + " for focus";
    see_answers(it, channel, sight);
    it.end(channel);
}

struct LeavesNoTrace : StoryJudge {
    /// Between the story and the look. After a rest and a restart the stream goes on as it was
    /// configured, and the story is of the other cameras.
    static constexpr std::string_view stop = "stop", session = "session", sleep = "sleep",
                                      rest = "rest", restart = "restart";
    static bool goes_on(const Story& story) { return story.kind == rest || story.kind == restart; }

    Story invent(std::string_view kind, Dice& dice) const override {
        constexpr std::size_t cameras = std::size(camera_names);
        Story story = {kind, std::uint16_t(dice.below(cameras))};
        std::array<bool, cameras> begun = {};
        for (std::size_t length = 4 + dice.below(8); story.steps.size() < length;) {
            const auto camera = static_cast<std::uint16_t>(
                goes_on(story) ? (story.camera + 1 + dice.below(cameras - 1)) % cameras
                               : dice.below(cameras));
            if (!std::exchange(begun[camera], true)) {
                story.steps.push_back(step("start", camera, dice.below(8)));
                story.steps.push_back(step("pass", camera, dice.below(32)));
            } else if (const Step next = dice.step(camera); !next.act->lasts || kind != stop) {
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
        if (story.kind != stop)
            sight["opens"] = std::to_string(
                it.camera.stop() && (story.kind == session || it.system.sleep()) && it.open());
        look(it, story.camera, nullptr, sight);
    }

    static void interrupt(Device& it, const Story& story) {
        if (story.steps.empty()) return;
        if (story.kind == rest)
            tell<CISP_CMD_CH_STANDBY>(it, story.camera, {.enter = 1});
        else
            it.end(story.camera);
        story.run(it);
        it.end_all_but(story.camera);
        if (story.kind == rest)
            tell<CISP_CMD_CH_STANDBY>(it, story.camera, {.enter = 0});
        else
            it.start_again(story.camera);
    }
};

TEST_F(LeavesNoTrace, AnEarlierStream) { judge(stop, 2); }
TEST_F(LeavesNoTrace, AnEarlierSession) { judge(session, 2); }
TEST_F(LeavesNoTrace, AnEarlierDay) { judge(sleep, 2); }
TEST_F(LeavesNoTrace, WhatOthersDoWhileACameraRests) { judge(rest, 0); }
TEST_F(LeavesNoTrace, WhatOthersDoWhileACameraIsStopped) { judge(restart, 0); }

} // namespace
} // namespace camera::test
