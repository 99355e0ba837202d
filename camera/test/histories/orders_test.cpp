// Whatever a host orders, its cameras work on: an order that was answered with success does what
// its name says, and one that was refused nothing. One run gives a settled device a few orders with
// unusual values, and one gives it none; then both look at the same.
//
// ORDERS_SEED and ORDERS_STORIES choose the orders, and ORDERS_STORY gives some again, as a failure
// has printed them. What an order is meant to change stands in explained.cpp.

#include "camera/test/histories/Onlooker.h"
#include "camera/test/histories/StoryJudge.h"
#include "camera/test/histories/explained.h"
#include "camera/test/histories/orders.h"

namespace camera::test {
namespace {

struct AnyOrder : StoryJudge {
    static constexpr std::string_view alone = "alone", in_step = "in_step", together = "together";

    AnyOrder() : StoryJudge("ORDERS") {}

    /// With long exposures that lasts.
    static bool takes_photographs(const Step& it) {
        const std::string_view name = it.act->name;
        return name.find("STROBE") != name.npos || name.find("BRACKETING") != name.npos;
    }
    static constexpr unsigned longest_photograph = 1500; // milliseconds

    /// The first of these cameras gets the orders, or any of them.
    void judge_settled(std::string_view kind, std::vector<std::uint16_t> channels,
                       std::initializer_list<const char*> usual) {
        constexpr unsigned settled = 1500; // milliseconds
        kind_ = kind;
        channels_ = std::move(channels);
        device_ = std::make_unique<Device>();
        device_->machine.limit_time(std::chrono::hours(1));
        device_->picture_buffers = 14; // previews wait during a pre-flash
        device_->show_the_usual();
        ASSERT_TRUE(begin()) << device_->machine.stop_text();
        device_->pass(settled);
        judge(kind, usual);
    }

    bool begin() const {
        if (kind_ == in_step) {
            step("pair", wide, 1).run(*device_);
            for (const std::uint16_t channel : channels_) // both for photographs
                tell<CISP_CMD_CH_MIN_FRAME_SKIPPING_RATIO>(*device_, channel, {.value = 1});
        }
        return std::ranges::all_of(channels_, [&](std::uint16_t channel) {
            return device_->start_as_usual(channel, device_->usual_configurations[channels_[0]]);
        });
    }

    Story invent(std::string_view kind, Dice& dice) const override {
        Story story = {kind, channels_[0]};
        for (std::size_t length = 1 + dice.below(6); story.steps.size() < length;)
            story.steps.push_back({&orders()[dice.below(orders().size())],
                                   channels_[dice.below(channels_.size())], 1 + dice.below(9999)});
        return story;
    }
    Story without_steps(const Story& it) const override { return {it.kind, it.camera}; }

    void live(const Story& story, Sight& sight) const override {
        Device& it = *device_;
        Onlooker onlooker(it, sight);
        story.run(it);
        for (const std::string& answer : it.answers)
            sight["#" + std::to_string(sight.size())] = answer;
        onlooker.look("with it");

        for (const Step& each : story.steps | std::views::reverse)
            each.act->undo(it, each.camera);
        if (std::ranges::any_of(story.steps, takes_photographs)) it.pass(longest_photograph);
        const bool hasProjector = it.runs(infrared);
        if (hasProjector) {
            tell<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>(it, infrared);
            onlooker.look_for_light("when light is cancelled");
            it.light();
        }
        onlooker.look("taken back");

        it.end_all_but({});
        onlooker.look_for_light("when all cameras rest");
        sight["streams"] = std::to_string(begin());
        onlooker.look("in the next stream");

        it.end_all_but({});
        sight["streams anew"] = std::to_string(it.camera.stop() && it.open() && begin());
        onlooker.look("in the next session");
        it.end_all_but({});
        sight["last words"] = it.machine.stop_text();
    }

    bool is_explained(const Sight& seen, const std::string& name) const override {
        const auto found = seen.find(name);
        if (found == seen.end()) return true; // that nothing comes is told by itself
        std::vector<std::string> answers;
        for (const auto& [key, answer] : seen)
            if (key[0] == '#') answers.push_back(answer);
        return is_meant(answers, name, found->second);
    }

    std::string_view kind_;
    std::unique_ptr<Device> device_;
    std::vector<std::uint16_t> channels_;
};

TEST_F(AnyOrder, LeavesTheWideCameraAsItWas) {
    judge_settled(alone, {wide},
                  {"alone wide: CISP_CMD_CH_AE_INTEGRATION_TABLE_SET wide 3939, "
                   "CISP_CMD_CH_LTM_MODE_SET wide 8355, CISP_CMD_CH_ALS_MODE_SET wide 7678"});
}
TEST_F(AnyOrder, LeavesTheFrontCameraAsItWas) {
    judge_settled(alone, {front},
                  {"alone front: CISP_CMD_CH_AE_BIAS_EXPOSURE_SET front 6456, "
                   "CISP_CMD_CH_SENSOR_FRAME_RATE_SET front 2360, "
                   "CISP_CMD_CH_AE_GAIN_CAP_SET front 1327"});
}
TEST_F(AnyOrder, LeavesTheFaceCamerasAsTheyWere) {
    judge_settled(together, {front, infrared},
                  {"together front: CISP_CMD_CH_AE_STOP front 1, "
                   "CISP_CMD_CH_AE_STOP infrared 1"});
}
TEST_F(AnyOrder, LeavesTheRearPairAsItWas) {
    judge_settled(in_step, {wide, tele},
                  {"in_step wide: CISP_CMD_CH_FACE_DETECTION_CONFIG_SET wide 7269, "
                   "CISP_CMD_CH_MS_MINIMUM_GAIN_PRIORITY_ENABLE wide 1, "
                   "CISP_CMD_CH_SENSOR_BLC_READ_ENABLE wide 7287"});
}
TEST_F(AnyOrder, LeavesTheProjectorAsItWas) {
    judge_settled(alone, {infrared},
                  {"alone infrared: CISP_CMD_CH_AE_BRACKETING_SDOF_MANUAL_SET infrared 7657, "
                   "CISP_CMD_CH_PROJECTOR_ENABLE_TEST_MODE infrared 2373"});
}

} // namespace
} // namespace camera::test
