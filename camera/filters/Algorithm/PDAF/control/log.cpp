// What the controller thinks, line by line, for whoever wants to know why a lens doesn't move.

#include "camera/filters/Algorithm/PDAF/control/Controller.h"
#include "camera/filters/Algorithm/PDAF/control/lines.h"
#include "pellum/objects/CLogger.h"

namespace PDAF {
namespace {

template <std::size_t count, typename Value>
const char* name_of(const char* const (&names)[count], Value value) {
    const auto index = static_cast<std::size_t>(value);
    return index < count ? names[index] : "UNKNOWN";
}
constexpr const char* statuses[] = {"N/A", "NO_DATA", "TRACKING", "PENDING", "LOCKED"};
constexpr const char* flash_states[] = {"OFF", "TORCH", "PREFLASH", "STROBE"};
constexpr const char* methods[] = {"NONE", "PDAF", "CBAF_ONESHOT", "CBAF_PEAKTRACKING"};
constexpr const char* modes[] = {"CONTINUOUS", "LOCK_WHEN_DONE"};

Lines lines_of(std::uint32_t logFlags, const Output& output) {
    constexpr std::uint32_t log_state = 0x40;
    return {(logFlags & log_state) != 0, output.frameInfo.channel, " "};
}
void rule(const Lines& lines) { lines("----------------------------------------------"); }

} // namespace

void Controller::logTrust(const Trust& trust, const SceneDefocus& cells,
                          const Output& output) const {
    const Lines lines = lines_of(logFlags, output);
    if (!lines) return;
    const FrameInfo& frame = output.frameInfo;
    const auto needed = [](const char* label, int value, const Threshold& it) {
        return Entry(label, value, " (enter:%06d, abort:%06d)", it.enter, it.abort);
    };
    rule(lines);
    list(lines, 0,
         {needed("confidence", cells.totalConf, trust.confidence),
          needed("validTiles", cells.totalValid, trust.valid),
          {"sensorGain", frame.sensorGain},
          {"isTapToFocus", class_of(cells.roiType) == USER_CLASS},
          {"isObjectFocus", class_of(cells.roiType) == OBJECT_CLASS},
          {"fallbackInProgress", frame.searches()},
          {"useFallback", trust.useFallback},
          {"         confidence =>", trust.lowConf},
          {"              tiles =>", trust.lowTiles},
          {"             forced =>", forced},
          {"flashState", name_of(flash_states, frame.flashState)},
          {"flashFocusCanStart", frame.flashFocusCanStart != 0},
          {"status", name_of(statuses, output.status)},
          {"method", name_of(methods, frame.method)}});
}

void Controller::logState(std::uint64_t onTarget, std::uint64_t time, bool dutyCycle,
                          const Output& output) const {
    const Lines lines = lines_of(logFlags, output);
    if (!lines) return;
    rule(lines);
    list(lines, 1,
         {{"inFocusDuration", onTarget},
          {"inFocusStartTime", inFocusStartTime_},
          {"time", time},
          {"dutyCycle", dutyCycle, " (%03zu/%03zu)", workCount_, workBudget_},
          {"forcedTrigger", output.forcedTrigger},
          {"focusStable", output.focusStable},
          {"focusPos", output.focusPos},
          {"focusPosGoal", output.focusPosGoal},
          {"status", name_of(statuses, output.status)}});
    if (request_.focusingMode == PDAFCommandFocusNow::CONTINUOUS) return;
    list(lines, 1,
         {{"lockTimeLimit", request_.timeLimit},
          {"lockRequestTime", lock_.requestTime},
          {"lockScanRemaining", lock_.scanRemaining, " (goal:%06d)", lock_.scanGoal},
          {"lockYieldToFallback", lock_.yieldToFallback},
          {"lockDidYieldToFallback", lock_.didYieldToFallback},
          {"lockCompleted", lock_.completed}});
}

void Controller::logResult(std::uint64_t onTarget, std::uint64_t time, bool dutyCycle,
                           const Output& output) const {
    const Lines lines = lines_of(logFlags, output);
    if (!lines) return;
    rule(lines);
    list(lines, 2, {{"focusingMode", name_of(modes, request_.focusingMode)}});
    if (request_.focusingMode != PDAFCommandFocusNow::CONTINUOUS)
        list(lines, 2,
             {{"lockYieldToFallback", lock_.yieldToFallback},
              {"lockCompleted", lock_.completed},
              {"lockTimeout", time - lock_.requestTime > request_.timeLimit}});
    list(lines, 2,
         {{"bypass", request_.focusMethods[0] != FocusMethod::PDAF},
          {"inFocusDuration", onTarget},
          {"inFocusStartTime", inFocusStartTime_},
          {"time", time},
          {"dutyCycle", dutyCycle, " (%03zu/%03zu)", workCount_, workBudget_},
          {"forcedTrigger", output.forcedTrigger},
          {"available", output.available},
          {"focusStable", output.focusStable},
          {"focusPos", output.focusPos},
          {"status", name_of(statuses, output.status)}});
    rule(lines);
}

void PDAFCommandFocusNow::print() const {
    CLogger::Print("PDAFCommandFocusNow:\n");
    CLogger::Print("  commandTag = %d\n", static_cast<int>(commandTag));
    CLogger::Print("  focusingBehavior =\n");
    CLogger::Print("    focusingMode            = %s\n", name_of(modes, focusingMode));
    CLogger::Print("    focusMethods =\n");
    for (std::size_t i = 0; i < std::size(focusMethods); ++i)
        CLogger::Print("      [%zu] = %s\n", i, name_of(methods, focusMethods[i]));
    CLogger::Print("    lensMotionSpeedHint     = %u\n", lensMotionSpeedHint);
    if (focusingMode == CONTINUOUS) {
        CLogger::Print("    continuousMode =\n");
    } else {
        CLogger::Print("    lockWhenDoneMode =\n");
        CLogger::Print("      timeLimit                     = %u\n", timeLimit);
        CLogger::Print("      minScanCoverage               = %u\n", minScanCoverage);
    }
    CLogger::Print("      minOnTargetDurationToBeStable = %u\n", minOnTargetDurationToBeStable);
}

} // namespace PDAF
