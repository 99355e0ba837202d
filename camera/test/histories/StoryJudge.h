#pragma once
// Judges stories by comparing two runs: one tells the story, the other doesn't, and the host must
// see the same. Native runs are exact, and each begins with a device that was never on, so it is a
// process of its own.
//
// CAMERA_SEED invents one, and CAMERA_STORIES as many from that seed on. CAMERA_STORY tells one
// again, as a failure has printed it: "session front: start wide 2, pass wide 9, burst wide 4".

#include "camera/test/histories/Witness.h"
#include "camera/test/histories/acts.h"

#include <ranges>

namespace camera::test {

struct Story {
    std::string_view kind; ///< one of the judge's words
    std::uint16_t camera;  ///< that is looked at
    std::vector<Step> steps = {};

    void run(Device& it) const {
        for (const Step& each : steps)
            each.run(it);
    }
};
std::ostream& operator<<(std::ostream& out, const Story& story);

class StoryJudge : public testing::Test {
  protected:
    /// Another judge has variables of its own, with this word in place of CAMERA.
    explicit StoryJudge(std::string variables = "CAMERA") : variables_(std::move(variables)) {}

    /// These stories, or others of this kind that the environment chooses. Those that look at one
    /// camera share the run without a story.
    void judge(std::string_view kind, std::initializer_list<const char*> usual);

    virtual Story invent(std::string_view kind, Dice& dice) const = 0;
    /// What the other run tells.
    virtual Story without_steps(const Story& story) const = 0;
    /// Runs in a process of its own, on a device that was never on or on a copy of the test's.
    virtual void live(const Story& story, Sight& sight) const = 0;
    /// Whether the story is meant to change this. Names that begin with # only tell about it.
    virtual bool is_explained(const Sight&, const std::string&) const { return false; }

  private:
    static bool is_sound(const Sight& plain);
    std::string differences(const Sight& expected, const Sight& seen) const;
    Sight see(const Story& story) const;
    /// Which judges it again.
    std::string command_for(const Story& story) const;
    /// Leaves out whatever isn't needed to see a difference.
    void judge(Story story);

    const std::string variables_;
    std::map<std::uint16_t, Sight> plain_; ///< by camera
};

} // namespace camera::test
