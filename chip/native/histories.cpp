/*
 * Finds stories that change what a later look sees. Each run is a forked child that tells its
 * story, fills a Sight and hands it to the parent as lines in a temporary file. Both forms of
 * judge() prepare stories, invented or given in words, and judge_all() compares a run of each with
 * one plain run, or with an empty Sight when only complaints count. A story that differs is
 * shortened as long as some difference remains, and then printed as a command that tells it again.
 */
#include "chip/native/histories.h"

#include "arch/native/control.h"

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <sstream>
#include <utility>

namespace chip {

namespace {

constexpr char end_of_step = ',';

Story read_story(const std::string& text) {
    Story story;
    std::istringstream steps(text);
    // The blanks after a comma are dropped: "a 1, b 2" gives "a 1" and "b 2". An empty text gives
    // no steps, and a comma at the end adds none.
    for (std::string step; std::getline(steps >> std::ws, step, end_of_step);)
        story.push_back(step);
    return story;
}

// Must stay the inverse of read_story(), or the printed command would tell another story.
std::string to_text(const Story& story) {
    std::string text;
    for (const std::string& step : story)
        text += (text.empty() ? "" : ", ") + step;
    return text;
}

/// Notes what may never be. Two runs with the same of that would agree, so one without a story has
/// names of its own.
void note_end(Sight& sight, const Story& story, const std::string& what, const std::string& text) {
    // If both runs end with status 256, one Sight has "exit status without a story" and the other
    // "exit status". Neither name finds its match, so the failure still shows.
    if (!text.empty()) sight.note(what + (story.empty() ? " without a story" : ""), text);
}

Sight see(const Histories& histories, const Story& story) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::tmpfile(), std::fclose);
    // The child gets a copy of all output that is still buffered, and its own flush would print
    // that a second time.
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        arch::native::go_on_after_fork();
        Sight sight;
        try {
            histories.live(story, sight);
        } catch (const std::exception& error) {
            note_end(sight, story, "broken off", error.what());
        }
        note_end(sight, story, "the firmware's last words", arch::native::stop_text());
        sight.write(file.get());
        // _exit() flushes nothing and runs no exit handlers or static destructors, which are the
        // parent's business. So this has to bring the Sight into the file.
        std::fflush(nullptr);
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    Sight sight;
    // The child's descriptor shares its position with this one, and writing has moved it to the
    // end.
    std::rewind(file.get());
    sight.read(file.get());
    // This is the raw status: an exit with 1 shows as 256, a death by signal 9 as 9. A child that
    // dies while it tells its story has written no Sight, so this may be all there is.
    note_end(sight, story, "exit status", status == 0 ? "" : std::to_string(status));
    return sight;
}

/// Leaves out whatever isn't needed to see a difference.
bool leaves_trace(const Histories& histories, const Sight& plain, Story story) {
    std::string found = plain.differences(see(histories, story));
    if (found.empty()) return false;
    // Tries to do without pieces of a power of two, then of half that size, down to single steps.
    // Five steps begin with pieces of 2: steps 4 and 5, then 2 and 3, then 1. Going from the back
    // keeps `end` right, because leaving out a piece doesn't move the steps before it.
    for (std::size_t count = std::bit_floor(story.size() / 2 + 1); count != 0; count /= 2)
        for (std::size_t end = story.size(); end != 0; end -= std::min(end, count)) {
            // Any difference will do, even another than the first. `found` changes together with
            // the story, so that the text printed belongs to the steps printed.
            Story shorter = story;
            const auto last = shorter.begin() + static_cast<std::ptrdiff_t>(end);
            shorter.erase(last - static_cast<std::ptrdiff_t>(std::min(end, count)), last);
            if (const std::string still = plain.differences(see(histories, shorter));
                !still.empty())
                story = shorter, found = still;
        }
    const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
    std::printf("%s_STORY=\"%s\" ./test -R %s.%s$\n%s", histories.name, to_text(story).c_str(),
                test.test_suite_name(), test.name(), found.c_str());
    std::fflush(stdout);
    return true;
}

} // namespace

// Both sides must have been measured, or the texts must be equal; so std::stod() sees only numbers
// that measure() has written. With a tolerance of 5 here, 100 agrees with 104 but not with 106.
bool Sight::Thing::agrees_with(const Thing& other) const {
    return text == other.text || (tolerance != 0 && other.tolerance != 0 &&
                                  std::fabs(std::stod(text) - std::stod(other.text)) <= tolerance);
}

std::string Sight::differences(const Sight& other) const {
    constexpr int shown = 12;
    int count = 0;
    std::string text;
    const auto tell = [&](const std::string& name, const std::string& here,
                          const std::string& there) {
        // Counts on beyond the limit for the last line: 15 differences give 12 lines and "and 3
        // more".
        if (++count > shown) return;
        text += "  " + name + ": ";
        if (!things_.empty()) text += here + ", with the story ";
        text += there + "\n";
    };
    for (const auto& [name, thing] : things_) {
        const auto found = other.things_.find(name);
        if (found == other.things_.end())
            tell(name, thing.text, "nothing");
        else if (!thing.agrees_with(found->second))
            tell(name, thing.text, found->second.text);
    }
    // The first loop has dealt with the names that both have, so only those missing here are left.
    for (const auto& [name, thing] : other.things_)
        if (!things_.contains(name)) tell(name, "nothing", thing.text);
    if (count > shown) text += "  and " + std::to_string(count - shown) + " more\n";
    return text;
}

void Sight::write(std::FILE* file) const {
    for (const auto& [name, thing] : things_) {
        std::string text = thing.text;
        // A line break would end the entry early for read(). Tabs in the text do no harm there, as
        // it takes all that follows the second one.
        std::ranges::replace(text, '\n', ' ');
        std::fprintf(file, "%s\t%g\t%s\n", name.c_str(), thing.tolerance, text.c_str());
    }
}

void Sight::read(std::FILE* file) {
    std::string line;
    for (int letter; (letter = std::getc(file)) != EOF;) {
        if (letter != '\n') {
            line += static_cast<char>(letter);
            continue;
        }
        // Empties `line` for the next entry. An entry is stored only at its line break, so an
        // unfinished last one is dropped.
        std::istringstream words(std::exchange(line, {}));
        std::string name, tolerance, text;
        std::getline(std::getline(std::getline(words, name, '\t'), tolerance, '\t'), text);
        things_[name] = {text, std::stod(tolerance)};
    }
}

const char* Histories::variable(const char* end) const {
    return std::getenv((std::string(name) + end).c_str());
}

unsigned Histories::judge(unsigned usual) const {
    const auto number = [&](const char* end, unsigned otherwise) {
        const char* const text = variable(end);
        return text ? static_cast<unsigned>(std::atoi(text)) : otherwise;
    };
    std::vector<Story> stories(number("_STORIES", usual));
    // Each story has a seed of its own. The seventh of a run from seed 1 comes back alone with
    // _SEED=7 and _STORIES=1 after the name.
    for (unsigned seed = number("_SEED", 1); Story & story : stories) {
        std::mt19937 random(seed++);
        story = invent(random);
    }
    return judge_all(std::move(stories));
}

unsigned Histories::judge(std::initializer_list<const char*> usual) const {
    // Either variable turns from the given stories to invented ones, and a seed alone asks for
    // just one.
    if (variable("_SEED") || variable("_STORIES")) return judge(1u);
    std::vector<Story> stories(usual.size());
    std::ranges::transform(usual, stories.begin(), read_story);
    return judge_all(std::move(stories));
}

unsigned Histories::judge_all(std::vector<Story> stories) const {
    // This replaces all prepared stories, whichever judge() was called. A variable that is set but
    // empty means one story without steps.
    if (const char* const text = variable("_STORY")) stories = {read_story(text)};
    const Sight plain = only_complaints ? Sight{} : see(*this, {});
    return static_cast<unsigned>(std::ranges::count_if(
        stories, [&](const Story& it) { return leaves_trace(*this, plain, it); }));
}

} // namespace chip
