// chip-motion HUB CAMERA: the hub's gyroscope tells the camera's firmware
// how the device shakes, also after the camera's sleep and after a crash of either.

#include "chip/demo/previews.h"
#include "chip/demo/run.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>

namespace chip::demo {
namespace {

/// What the firmware prints of its link.
struct Account {
    // Totals that keep counting, so a use of them needs the difference of two accounts. All zero
    // if the line wasn't found.
    unsigned captures = 0, received = 0, skipped = 0, errors = 0;
};

// Judges the link from outside, by what the camera's firmware logs: a command makes it print,
// `words_of` collects the text, and the checks search that for numbers. `run` takes the steps in
// order and stops at the first that fails; each sleep or crash is followed by another count of
// samples.
class Show {
  public:
    explicit Show(WholeChip& chip) : chip_(chip) {}

    bool run() {
        shake();
        if (!chip_.link_motion() || !chip_.camera.camera.start(1) ||
            !check(identify(), "the companion chip doesn't answer"))
            return false;
        std::printf("camera:   reads its companion chip through the hub\n");
        if (!check(late_answer_fails_alone(), "a late answer is taken for another")) return false;
        std::printf("camera:   an answer that comes too late fails its own read only\n");
        return samples_arrive("at first", 10) && check(times_are_right(), "times are wrong") &&
               chip_.camera.camera.stop() && chip_.sleep_camera([] { return true; }) &&
               samples_arrive("after the camera's sleep", 1) && lose(chip_.cores.camera) &&
               lose(chip_.cores.hub);
    }

  private:
    /// A hand's: half a degree about one axis, and less and slower about the other.
    void shake() {
        // Two sines of 4 and 3 Hz, so the device keeps moving for as long as the samples are
        // counted. The function captures nothing, and may outlast this object.
        chip_.hub.world.add([](double time) {
            constexpr double tau = 2 * 3.14159265358979;
            return Pose{Rotation::about(x_axis, 0.5 * degree * std::sin(tau * 4 * time)) *
                        Rotation::about(y_axis, 0.3 * degree * std::sin(tau * 3 * time))};
        });
    }

    bool lose(monitor::Core& core) {
        std::printf("%s crashes\n", core.settings().name);
        // A crash has to leave a message, and the restarted core has to bring the samples back
        // without `link_motion` being called here again.
        return check(!chip_.crash(core).empty(), "it leaves no word") && chip_.restart(core) &&
               samples_arrive("again", 1);
    }

    void pass(double seconds) {
        const double end = chip_.seconds() + seconds;
        // One wait may end before its condition holds, so the clock decides.
        while (chip_.seconds() < end)
            chip_.wait([&] { return chip_.seconds() >= end; });
    }

    /// What the firmware has said since the call began.
    std::string words_of(const std::function<void()>& act) {
        // Lets earlier output arrive before the log is cleared; the pause after the call gives the
        // firmware time to print its answer.
        pass(0.01);
        chip_.camera_log.clear();
        act();
        pass(0.02);
        return chip_.camera_log;
    }
    bool set(std::uint32_t property, std::uint32_t value) {
        return bool{chip_.camera.camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(
            0, {.property = property, .value = value})};
    }

    Account account() {
        const std::string words =
            words_of([this] { chip_.camera.camera.ask<CISP_CMD_FW_RUN_MODE>({.mode = 1}); });
        Account it;
        // Fewer than four numbers count as no account, so a line half read doesn't mix with zeros.
        const std::size_t at = words.find("  Receiving");
        if (at == std::string::npos ||
            std::sscanf(&words[at], "  Receiving = %u, frames = %u, skipped = %u, errors = %u",
                        &it.captures, &it.received, &it.skipped, &it.errors) != 4)
            return {};
        return it;
    }

    bool samples_arrive(const char* when, double seconds) {
        constexpr double rate = 200;
        pass(1.2); // the hub has to learn its gyroscope's bias
        // The clock also covers the pauses within both accounts, a few hundredths of a second, for
        // which the tolerance below has room.
        const double begin = chip_.seconds();
        const Account first = account();
        pass(seconds);
        const Account last = account();
        const double time = chip_.seconds() - begin;
        // If the last account is missing, this wraps to a huge number or stays 0, and the check
        // fails either way.
        const unsigned samples = last.received - first.received;
        std::printf("camera:   %u samples of motion in %.2f s, %u missing, %s\n", samples, time,
                    last.skipped - first.skipped, when);
        // Over 1 s, 200 samples are due and 18 more or fewer are accepted; over 10 s, 2000 and
        // 108. The 8 covers the edges of a short count. Samples skipped before the first account
        // don't matter.
        return check(std::abs(samples - rate * time) < 0.05 * rate * time + 8 &&
                         last.skipped == first.skipped,
                     "motion doesn't arrive whole");
    }

    /// By the firmware's own comparison of each sample's time with the present.
    bool times_are_right() {
        constexpr std::uint32_t log_flag = 2305, samples = 2;
        const std::string words = words_of([&] {
            set(log_flag, samples);
            // At 200 samples a second this gives about 20 delays, twice what the count below asks
            // for.
            pass(0.1);
            set(log_flag, 0);
        });
        constexpr std::string_view label = "Delay by ISP ";
        unsigned count = 0;
        double latest = 0, earliest = 1000;
        for (std::size_t at = 0; (at = words.find(label, at)) != std::string::npos; ++count) {
            // Moves past the label, to where the number stands and where the next search begins.
            at += label.size();
            const double delay = std::strtod(&words[at], nullptr);
            earliest = std::min(earliest, delay);
            latest = std::max(latest, delay);
        }
        std::printf("camera:   takes a sample %.2f to %.2f ms after its time\n", earliest, latest);
        // The count also rejects a log without delays, for which the two extremes keep their
        // starting values.
        return count > 10 && earliest > -1 && latest < 5;
    }

    /// Reads a byte of the companion chip's, whose identity are its first two.
    bool reads(std::uint32_t place, std::string_view answer) {
        constexpr std::uint32_t read_companion = 2309;
        // The write only starts the read; the byte comes back as text in the log, so an answer
        // that is printed after the pause counts as none.
        return words_of([&] { set(read_companion, place); }).find(answer) != std::string::npos;
    }
    bool identify() { return reads(0, "return = 0, readData = 14"); }
    bool late_answer_fails_alone() {
        // The read of byte 1 fails while the hub is held. Its answer, 116, may still come after
        // the release, so byte 0 is read next: that has to give 14, and would show if the old
        // answer were taken for it. Byte 1 then has to be readable again. The result is kept in a
        // variable so that the hub is released in either case.
        chip_.hold_hub(true);
        const bool has_failed = reads(1, "return = -1");
        chip_.hold_hub(false);
        return has_failed && identify() && reads(1, "return = 0, readData = 116");
    }

    WholeChip& chip_;
};

} // namespace
} // namespace chip::demo

int main(int argc, char** argv) {
    using namespace chip::demo;
    return run(
        argc, argv, [](WholeChip& chip, std::span<char* const>) { return Show(chip).run(); }, 2);
}
