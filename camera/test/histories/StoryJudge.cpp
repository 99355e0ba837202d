/*
 * Decides whether the steps of a story leave lasting traces on a device, by comparing a life with
 * them to a life without. Each life runs in a child process of its own, which sends its Sight back
 * through a temporary file as lines of name and value. judge() takes stories from the environment,
 * from dice or from the caller's list, and keeps one plain life for each camera in plain_ to
 * measure them against. When a story differs, steps are cut away as long as some difference
 * remains, and the test fails with a command that repeats it.
 */
#include "camera/test/histories/StoryJudge.h"

#include <sys/wait.h>
#include <unistd.h>

#include <bit>
#include <cstring>
#include <iostream>
#include <sstream>

namespace camera::test {

namespace {

/// Of a story that `operator<<` has printed.
Story read_story(std::string text, std::string_view kind) {
    // Colons and commas become spaces, so that plain words remain: a kind and a camera, then an
    // act, a camera and a number for each step.
    std::ranges::replace_if(
        text, [](char it) { return it == ':' || it == ','; }, ' ');
    std::istringstream words(text);
    std::string name, camera;
    const auto index = [](const std::string& word) {
        const auto it = std::ranges::find(camera_names, word);
        // A misspelt camera ends the reading with an exception instead of picking some other one.
        if (it == std::end(camera_names)) throw std::invalid_argument("no camera " + word);
        return static_cast<std::uint16_t>(it - camera_names);
    };
    words >> name >> camera;
    Story story = {kind, index(camera)};
    // Ends at the first step that isn't complete, and drops what is left without a word.
    for (unsigned value; words >> name >> camera >> value;)
        story.steps.push_back(step(name, index(camera), value));
    return story;
}

} // namespace

std::ostream& operator<<(std::ostream& out, const Story& story) {
    out << story.kind << " " << camera_names[story.camera] << ":";
    // The first step gets no comma and the later ones do. What is printed here must stay readable
    // for read_story(), since command_for() hands it out for that.
    for (const char* comma = ""; const Step& it : story.steps)
        out << std::exchange(comma, ",") << " " << it.act->name << " " << camera_names[it.camera]
            << " " << it.value;
    return out;
}

void StoryJudge::judge(std::string_view kind, std::initializer_list<const char*> usual) {
    // Compares the whole first word, so a kind that merely begins like another doesn't match.
    const auto is_of_kind = [&](const char* text) {
        return kind == std::string_view(text, std::strcspn(text, " "));
    };
    if (const char* const text = std::getenv((variables_ + "_STORY").c_str())) {
        // A story of another kind is passed over in silence, and the usual ones aren't told
        // either.
        if (is_of_kind(text)) judge(read_story(text, kind));
    } else if (const unsigned seed = count_from((variables_ + "_SEED").c_str(), 0); seed != 0) {
        // Each story has its own seed: a seed of 7 with 3 stories uses 7, 8 and 9, so the last can
        // be had alone with a seed of 9. A seed of 0 counts as none.
        for (unsigned i = 0; i < count_from((variables_ + "_STORIES").c_str(), 1); ++i) {
            Dice dice(seed + i);
            judge(invent(kind, dice));
        }
    } else {
        for (const char* const each : usual)
            judge(read_story(each, kind));
    }
}

/// A few of them, in words; empty when there is none.
std::string StoryJudge::differences(const Sight& expected, const Sight& seen) const {
    constexpr int shown = 12;
    std::ostringstream text;
    int count = 0;
    // Looked at first, because a life cut short lacks most names and would fill the list with
    // differences that say nothing.
    if (seen.at("exit") != expected.at("exit")) return "  it doesn't live to the end\n";
    const auto in = [](const Sight& sight, const std::string& name) {
        const auto found = sight.find(name);
        return found != sight.end() ? found->second : "nothing";
    };
    Sight both = expected;
    // Adds the names that only the story has, so that something new is found as well as something
    // lost. The values in it aren't used.
    both.insert(seen.begin(), seen.end());
    for (const auto& [name, any] : both) {
        const std::string value = in(expected, name), now = in(seen, name);
        // Names with a tilde hold whole numbers that may differ by as much as `visible`. Both
        // sides are checked for the name first, for std::stoi would throw on "nothing".
        const bool isClose = name[0] == '~' && expected.contains(name) && seen.contains(name) &&
                             std::abs(std::stoi(value) - std::stoi(now)) <= visible;
        // Names with # are remarks. They never count as differences and are printed below only
        // when there are some.
        if (now == value || isClose || name[0] == '#' || is_explained(seen, name)) continue;
        if (++count <= shown)
            text << "  " << name << ": " << value << ", with the story " << now << "\n";
    }
    if (count > shown) text << "  and " << count - shown << " more\n";
    for (const auto& [name, value] : seen)
        if (count != 0 && name[0] == '#') text << "  " << value << "\n";
    return text.str();
}

/// All has come that the host wanted, and no other light.
bool StoryJudge::is_sound(const Sight& plain) {
    // The order matters: a life that broke off may have no "streams", and at() would throw for it.
    // The first two conditions end the check before that.
    return plain.at("exit") == "0" && !plain.contains("end") && plain.at("streams") == "1" &&
           std::ranges::none_of(plain, [](const auto& it) {
               const auto& [name, value] = it;
               return value == "refused" || value == "not done" ||
                      (name.find("when ") != name.npos && value != "0");
           });
}

std::string StoryJudge::command_for(const Story& story) const {
    const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
    std::ostringstream text;
    text << variables_ << "_STORY=\"" << story << "\" ./test -R " << test.test_suite_name() << "."
         << test.name() << "$\n";
    return text.str();
}

void StoryJudge::judge(Story story) {
    Sight& plain = plain_[story.camera];
    // The plain life is lived once for each camera and kept. If it isn't sound the test fails, but
    // the story is still compared with it.
    if (plain.empty()) {
        plain = see(without_steps(story));
        EXPECT_TRUE(is_sound(plain)) << without_steps(story) << "\n"
                                     << testing::PrintToString(plain);
    }
    std::string found = differences(plain, see(story));
    if (found.empty()) return;
    // A shorter one takes minutes to find.
    std::cout << command_for(story) << found << std::flush;
    // Cuts ever smaller pieces, from the back to the front. With 5 steps the pieces have 8, 4, 2
    // and 1: the first takes all five, the next takes the last four and then the first alone.
    // After a cut `end` moves to where the piece began, so it stays within the shorter story. A
    // cut is kept if anything still differs, even if it isn't what differed at first.
    for (std::size_t count = std::bit_ceil(story.steps.size()); count != 0; count /= 2)
        for (std::size_t end = story.steps.size(); end != 0; end -= std::min(end, count)) {
            Story shorter = story;
            const auto last = shorter.steps.begin() + std::ptrdiff_t(end);
            shorter.steps.erase(last - std::ptrdiff_t(std::min(end, count)), last);
            if (const std::string still = differences(plain, see(shorter)); !still.empty())
                story = shorter, found = still;
        }
    ADD_FAILURE() << command_for(story) << found;
}

Sight StoryJudge::see(const Story& story) const {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::tmpfile(), std::fclose);
    // Whatever is still in a buffer would be copied by fork() and written twice.
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        arch::native::go_on_after_fork();
        Sight sight;
        try {
            live(story, sight);
        } catch (const std::exception& error) {
            // Only the first line of the message, because a line break would end the entry in the
            // file.
            sight["end"] = std::string(error.what()).substr(0, std::strcspn(error.what(), "\n"));
        }
        for (const auto& [name, value] : sight)
            std::fprintf(file.get(), "%s=%s\n", name.c_str(), value.c_str());
        // _exit() doesn't write out the buffers, so this must come first. It also leaves the
        // parent's exit handlers alone in the child.
        std::fflush(nullptr);
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    // This is the raw status from waitpid(): 0 means a normal exit with 0, while a signal gives
    // another number. It is there even if the child has written nothing.
    Sight sight = {{"exit", std::to_string(status)}};
    // Parent and child share the position in the file, which stands after what the child wrote.
    std::rewind(file.get());
    char* line = nullptr;
    std::size_t size = 0;
    while (getline(&line, &size, file.get()) > 0) {
        const std::string_view text(line, std::strcspn(line, "\n"));
        // Only the first equals sign divides, so a value may contain others but a name may not. A
        // line without one becomes both name and value, since npos + 1 is 0.
        const std::size_t equals = text.find('=');
        sight[std::string(text.substr(0, equals))] = text.substr(equals + 1);
    }
    std::free(line);
    return sight;
}

} // namespace camera::test
