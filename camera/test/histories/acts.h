#pragma once
// What a host does in a story: steps from one table, with a camera and a number each.

#include "camera/test/histories/Device.h"

namespace camera::test {

using Send = void (*)(Device& it, std::uint16_t channel, unsigned value);

struct Act {
    const char* name;
    Send run;
    /// For a setting, which holds until the session's end: as it is without the story.
    void (*undo)(Device& it, std::uint16_t channel) = nullptr;
};
std::span<const Act> acts();
/// Its camera doesn't stream any more afterwards.
bool ends_stream(const Act& act);

/// Whatever else a host can set for a camera, a command each. What it can ask for can be undone.
std::span<const Act> settings();
/// It sets something that ends with the session.
bool is_setting(const wire::CommandRow& row);
/// These hold until no camera has a session any more.
inline bool outlives_its_camera(std::string_view setting) {
    constexpr std::string_view of_all[] = {"_AWB_", "FOD_ENABLE", "FOCUS_MULTICAM_BEHAVIOR_SET"};
    return std::ranges::any_of(
        of_all, [&](std::string_view part) { return setting.find(part) != setting.npos; });
}
/// For a record that a few numbers don't make; null for all others.
Send sender_of_table(eCIspCmdID id);

constexpr sCIspRectNormalized somewhere(unsigned value) {
    return {std::uint16_t(100 * (value % 8)), std::uint16_t(100 * (value / 8 % 8)), 200, 200};
}

struct Step {
    const Act* act;
    std::uint16_t camera;
    unsigned value;

    void run(Device& it) const { act->run(it, camera, value); }
};
/// In the words of a story: "start", "wide", 2.
Step step(std::string_view act, std::uint16_t camera, unsigned value);

/// The same numbers for the same seed, anywhere.
class Dice {
  public:
    explicit Dice(unsigned seed) : random_(seed) {}
    unsigned below(std::size_t limit) { return static_cast<unsigned>(random_() % limit); }
    Step step(std::uint16_t camera) { return one_of(acts(), camera); }
    Step setting(std::uint16_t camera) { return one_of(settings(), camera); }
    Step setting_to_undo(std::uint16_t camera) {
        for (;;)
            if (const Step it = setting(camera); it.act->undo != nullptr) return it;
    }

  private:
    Step one_of(std::span<const Act> among, std::uint16_t camera) {
        const Act& act = among[below(among.size())];
        return {&act, camera, below(64)};
    }

    std::mt19937 random_;
};

template <eCIspCmdID id>
void tell(Device& it, std::uint16_t channel, wire::RecordOf<id> record = {}) {
    it.camera.ask<id>(channel, record);
}

} // namespace camera::test
