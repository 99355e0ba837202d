// A transfer that gets lost on one of the camera's buses costs a moment, and no device. One run
// loses one, and then both look at the same.
//
// ORDERS_SEED and ORDERS_STORIES choose which and how many, and ORDERS_STORY loses one again, as a
// failure has printed it: "lose 17".

#include "camera/test/histories/Onlooker.h"
#include "chip/native/histories.h"

#include <set>

namespace camera::test {
namespace {

const std::string lose = "lose ";

/// The first of its kind: to this chip and register.
class Loss {
  public:
    explicit Loss(std::size_t kind) {
        chip::SmbusWire::loses = [this, kind](const chip::SmbusWire::Transfer& it) {
            const std::size_t count = std::min<std::size_t>(it.written.size(), 2);
            const bool isNew = kinds_
                                   .insert({it.address,
                                            it.read.size(),
                                            {it.written.begin(), it.written.begin() + long(count)}})
                                   .second;
            return isNew && kinds_.size() == kind;
        };
    }
    ~Loss() { chip::SmbusWire::loses = nullptr; }

  private:
    std::set<std::tuple<std::uint8_t, std::size_t, std::vector<std::uint8_t>>> kinds_;
};

void live(const chip::Story& story, chip::Sight& seen) {
    const Loss loss(story.empty() ? 0 : std::stoul(story[0].substr(lose.size())));
    Device it;
    it.picture_buffers = 14;
    constexpr std::uint16_t all[] = {wide, tele, front, infrared};
    for (const std::uint16_t channel : all) { // the loss may cost something here
        constexpr unsigned milliseconds = 150, of_flash = 1000;
        it.start_as_usual(channel);
        if (channel == wide) {
            tell<CISP_CMD_CH_AE_STROBE_PARAM_SET>(it, wide, {.delay = 40, .maxLoad = 0x10000});
            it.pass(of_flash);
        }
        it.pass(milliseconds);
        it.end(channel);
    }
    Sight sight;
    Onlooker onlooker(it, sight);
    for (const std::uint16_t channel : all) {
        const std::string name = camera_names[channel];
        sight[name + " starts"] = std::to_string(it.start_as_usual(channel));
        onlooker.look(name);
        if (channel == wide) onlooker.look_at_flash(name, channel);
        it.end(channel);
    }
    for (const auto& [name, value] : sight)
        if (name[0] == '~')
            seen.measure(name.substr(1), std::stod(value), visible);
        else
            seen.note(name, value);
}

chip::Story invent(std::mt19937& random) {
    constexpr unsigned kinds = 640; // about as many as there are
    return {lose + std::to_string(1 + random() % kinds)};
}

TEST(AnyLoss, CostsAMoment) { EXPECT_EQ((chip::Histories{"ORDERS", invent, live}.judge(1)), 0u); }

} // namespace
} // namespace camera::test
