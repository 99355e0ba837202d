#pragma once
// A history leaves no trace: what a host sees depends on what it has set, not on what was before.
// So two runs are compared: one tells a story, and then both look at the same. Native runs are
// exact, and each is a process of its own: it begins with a device that was never on, or with a
// copy of the one that the test has running.

#include <functional>
#include <map>
#include <random>
#include <string>
#include <vector>

namespace chip {

/// What a host has seen, by name.
class Sight {
  public:
    void note(const std::string& name, const std::string& value) { things_[name] = {value, 0}; }
    /// Keeps what has been noted by that name before.
    void note_first(const std::string& name, const std::string& value) {
        things_.try_emplace(name, Thing{value, 0});
    }
    /// Another run may differ by so much.
    void measure(const std::string& name, double value, double tolerance) {
        things_[name] = {std::to_string(value), tolerance};
    }

    /// A few things that the other one shows differently, a line each. Whatever it shows, when this
    /// one is empty.
    std::string differences(const Sight& other) const;

    // From one process to another.
    void write(std::FILE* file) const;
    void read(std::FILE* file);

  private:
    struct Thing {
        std::string text;
        double tolerance = 0;

        bool agrees_with(const Thing& other) const;
    };
    std::map<std::string, Thing> things_;
};

/// Steps in words, an act and its numbers each: "interval accel 5000".
using Story = std::vector<std::string>;

struct Histories {
    const char* name; ///< begins the environment's variables
    std::function<Story(std::mt19937& random)> invent;
    /// Tells it, and looks. A firmware that has stopped always makes a difference: its last words
    /// needn't be noted.
    std::function<void(const Story& story, Sight& sight)> live;
    /// Whoever looks knows by himself what is wrong, and notes only that.
    bool only_complaints = false;

    /// Judges NAME_STORIES stories, or else `usual`, from NAME_SEED on, or the one in NAME_STORY.
    /// Prints what differs, with the steps that it takes, and answers how many stories did that.
    unsigned judge(unsigned usual) const;
    /// The usual ones are these, in words.
    unsigned judge(std::initializer_list<const char*> usual) const;

  private:
    unsigned judge_all(std::vector<Story> stories) const;
    const char* variable(const char* end) const;
};

} // namespace chip
