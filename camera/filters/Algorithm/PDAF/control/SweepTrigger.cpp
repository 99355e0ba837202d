/*
 * Watches, while phase detection has no data to lead by, whether the scene's defocus moves away
 * for good, and then plans a contrast search. look() first fills a history as the reference, then
 * compares later frames with it; enough deviating frames in a row force the trigger and list the
 * lens positions to try. run() afterwards weighs the confidence, and a poor or far-off result
 * starts the watch over with stricter demands. The controller calls either run() or bypass() in a
 * frame, and bypass() also starts over, but with the usual demands.
 */
#include "camera/filters/Algorithm/PDAF/control/SweepTrigger.h"

#include "arch/saturate.h"
#include "camera/filters/Algorithm/PDAF/control/lines.h"
#include "pellum/check.h"

#include <cmath>
#include <span>

namespace PDAF {
namespace {

using Confidence = SweepTrigger::Confidence;
constexpr Confidence usual[2] = {{2250, 6}, {1500, 4}}; // by Intent
// Once confidence was lacking, it takes more to win it back than it took to keep it, so a
// borderline scene doesn't flip from frame to frame.
constexpr Confidence after_doubt[2] = {{3750, 9}, {2500, 6}};

/// How far the defocus must have moved away.
float range_at(int focusPos, Intent intent, int lux) {
    const int range = focusPos > 150   ? 20
                      : focusPos > 100 ? 18
                      : focusPos > 65  ? 16
                      : focusPos > 45  ? 14
                                       : 12;
    // The slope joins both limits, as it would give 4 at lux 5 and 1 at lux 10. In video at
    // position 70 and lux 8, 16 times 2.2 makes a range of 35.
    const float darkness = intent == PHOTO || lux > 9 ? 1
                           : lux < 6                  ? 4
                                                      : 7 - 3 * static_cast<float>(lux) / 5;
    return static_cast<float>(static_cast<int>(static_cast<float>(range) * darkness));
}

struct Extremes {
    explicit Extremes(std::span<const float> values) {
        for (const float value : values) {
            max = std::max(max, value);
            min = std::min(min, value);
        }
    }
    float max = -255, min = 255;
};

/// From where the lens is to one end. From near an end it is the whole way.
void plan_search(int focusPos, bool up, Output& output) {
    constexpr int step = 20, last = 255;
    // Less than a step from an end, the wanted direction is dropped: position 10 starts at 0 and
    // goes up, 240 starts at 255 and goes down.
    if (focusPos < step) {
        focusPos = 0;
        up = true;
    } else if (focusPos > last - step) {
        focusPos = last;
        up = false;
    }
    output.searchPosCount = 0;
    const auto add = [&](int position) {
        output.searchPositions[output.searchPosCount++] = static_cast<std::uint8_t>(position);
    };
    // The loop stops short of the end, which is then added once, even if the last step is shorter.
    // From 100 upwards this gives 100, 120 and so on to 240, then 255. The whole way is 14
    // positions, well within the 32 there are.
    for (int at = focusPos; up ? at < last : at > 0; at += up ? step : -step)
        add(at);
    add(up ? last : 0);
}

void print_plan(const Lines& lines, Intent intent, const Output& output) {
    if (!lines) return;
    constexpr int in_line = 5;
    const int count = output.searchPosCount;
    lines("[2] triggering contrast AF, intent = %d pos[%d] = [", intent, count);
    for (int first = 0; first < count; first += in_line) {
        char text[64];
        int used = 0;
        const int end = std::min(first + in_line, count);
        for (int i = first; i < end; ++i)
            used += std::snprintf(text + used, sizeof(text) - static_cast<std::size_t>(used),
                                  i > first ? ", %3d" : "%3d", output.searchPositions[i]);
        lines("[2]  %s%s", text, end == count ? " ]" : "");
    }
}

} // namespace

void SweepTrigger::restart() {
    watch_ = {};
    std::ranges::fill(history_, 0.0f);
    std::ranges::fill(stable_, 0.0f);
    stableCount_ = 0;
}

void SweepTrigger::bypass(Intent intent, const SceneDefocus& profiles) {
    restart();
    lastConf_ = profiles.totalConf;
    lastValid_ = profiles.totalValid;
    jumped_ = false;
    needed_ = usual[intent];
}

void SweepTrigger::run(std::uint32_t logFlags, Intent intent, const SceneDefocus& profiles,
                       Output& output) {
    constexpr std::uint32_t log_watch = 0x80;
    const FrameInfo& frame = output.frameInfo;
    const Lines lines((logFlags & log_watch) != 0, frame.channel, ":Corr ");
    lines("[0] running  defocus = %f focusPos = %d focusMethod = %d", double{profiles.defocus},
          output.focusPos, static_cast<int>(frame.method));
    lines("[0] running  totalConf = %d totalValid = %d total = %d minConf = %d minValid = %d "
          "corrhisto = %d",
          profiles.totalConf, profiles.totalValid, profiles.total, needed_.minConf,
          needed_.minValid, profiles.corrhisto);
    // The confidence from before the search is kept, and the check below goes by it.
    if (frame.searches()) {
        lines("[1] contrast sweep in progress");
        restart();
    } else {
        lastConf_ = profiles.totalConf;
        lastValid_ = profiles.totalValid;
        look(lines, intent, profiles, output);
        ++watch_.counter;
        // There is no place left from which the defocus could move away. In a search it is the lens
        // that moves, and tells nothing new of the scene.
        constexpr float far_off = 64;
        // The counter has already been raised, so this holds only for frames that went into the
        // history. A reference that far off is thrown away by the restart below.
        jumped_ = watch_.counter <= historySize && std::abs(profiles.defocus) > far_off;
    }

    if (!jumped_ && lastConf_ >= needed_.minConf && lastValid_ >= needed_.minValid) {
        needed_ = usual[intent];
        output.muteFocusHint = true;
        lines("[3] enough confident, muteFocusHint = true, searchPosCount = %d",
              output.searchPosCount);
    } else {
        // A search planned in this frame never ends up here: look() has asked for the same
        // confidence, and with a full history jumped_ is false.
        restart();
        needed_ = after_doubt[intent];
        output.muteFocusHint = false;
        output.searchPosCount = 0;
        std::ranges::fill(output.searchPositions, std::uint8_t{0});
        lines("[3] not confident, muteFocusHint = false, searchPosCount = 0");
    }
}

void SweepTrigger::look(const Lines& lines, Intent intent, const SceneDefocus& profiles,
                        Output& output) {
    constexpr std::uint32_t frames_in_a_row = 5, frames_at_least = 11;
    constexpr float alike = 15;
    const float defocus = profiles.defocus;
    watch_.range = watch_.max = watch_.min = watch_.maxStable = watch_.minStable = 0;
    if (watch_.counter < historySize) {
        history_[watch_.counter] = defocus;
        return;
    }
    // Taken before the new defocus is stored, which would otherwise be compared with itself. After
    // a restart the recent values are zeros until frames replace them.
    const Extremes first(std::span<const float>(history_).subspan(1)), last(stable_);
    stable_[stableCount_] = defocus;
    stableCount_ = (stableCount_ + 1) % stableSize;
    const float range = range_at(output.focusPos, intent, output.frameInfo.lux);
    watch_.range = static_cast<std::int32_t>(range);
    const auto whole = arch::saturate<std::int32_t, float>;
    watch_.max = whole(first.max);
    watch_.min = whole(first.min);
    watch_.maxStable = whole(last.max);
    watch_.minStable = whole(last.min);

    const bool farther = defocus > first.max + range, nearer = defocus < first.min - range;
    // With a history from -3 to 5 and a range of 14, a defocus above 19 is farther. A jump to 40
    // doesn't count at first, as the recent values reach only 5; the next frame at 40 finds the
    // first among them and counts.
    const bool counts = (farther || nearer) && profiles.totalConf >= needed_.minConf &&
                        profiles.totalValid >= needed_.minValid && defocus < last.max + alike &&
                        defocus > last.min - alike && profiles.corrhisto;
    // A single frame that fails any condition starts the row again.
    watch_.triggerCount = counts ? watch_.triggerCount + 1 : 0;
    lines("[1] defocus = %f max = %f min = %f range = %d triggerCount = %d counter = %d",
          double{defocus}, double{first.max}, double{first.min}, watch_.range, watch_.triggerCount,
          watch_.counter);
    lines("[1] totalConf = %d totalValid = %d total = %d minConf = %d minValid = %d",
          profiles.totalConf, profiles.totalValid, profiles.total, needed_.minConf,
          needed_.minValid);
    lines("[1] max_stable = %f min_stable = %f stableCount = %d", double{last.max},
          double{last.min}, stableCount_);

    // When both limits are met, each further frame triggers again until a search runs or the row
    // breaks.
    if (watch_.triggerCount < frames_in_a_row || watch_.counter < frames_at_least) return;
    // A larger defocus means a target at a higher position, so farther searches upwards.
    plan_search(output.focusPos, farther, output);
    output.forcedTrigger = true;
    print_plan(lines, intent, output);
}

} // namespace PDAF
