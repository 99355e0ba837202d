/*
 * Turns one phase detection result into a single log line of fixed columns. Two lookups give the
 * status and the region's type as short words, and PrintStatus() picks the figures and
 * one-character marks around them. When a dropped frame's metadata is passed, its figures take the
 * place of the result's own frame data.
 */
#include "camera/filters/Algorithm/PDAF/debug/status.h"

#include "camera/filters/Algorithm/PDAF/clock.h"
#include "pellum/objects/CLogger.h"

namespace PDAF {
namespace {

const char* name_of(Status status) {
    constexpr const char* names[] = {"N/A", "NO_DATA", "TRACKING", "PENDING", "LOCKED"};
    // The status is used as an index, so the words must stand in the order of the enumerators'
    // values: status 3 prints PENDING. A new status needs its word at the matching place.
    const auto index = static_cast<std::size_t>(status);
    PELLUM_CHECK_TEXT(ASSERT, "false", index < std::size(names));
    return names[index];
}

const char* name_of(RoiType type) {
    switch (type) {
    case RoiType::NOTSET:
        return "N/SET";
    case RoiType::DEFAULT:
        return "DEFLT";
    case RoiType::TAP:
        return "TAP";
    case RoiType::HUMAN_FACE:
        return "HFACE";
    case RoiType::HUMAN:
        return "HUMAN";
    case RoiType::PET:
        return "PET";
    case RoiType::SALIENCY:
        return "SALCY";
    }
    // Reached by a value outside the cases above. Without a default case the compiler can warn
    // when a new type has no word.
    PELLUM_CHECK_TEXT(ASSERT, "false", false);
    return "";
}

} // namespace

void PrintStatus(const char* label, std::size_t channel, const Output& it, bool ignoresUpdates,
                 const sMetaData* dropped) {
    const FrameInfo& info = it.frameInfo;
    struct {
        std::uint64_t number, time;
        unsigned position, lux;
        bool lensMoving;
    } frame = {info.frameNumber, info.time, info.focusPosition, info.lux, info.lensMoving != 0};
    // Replaces number, time, lens position, light level and lens motion. Goal, level, workload and
    // the other columns still come from `it`.
    if (dropped != nullptr)
        frame = {dropped->frameCount, time_of(dropped->timestamp), dropped->af.lensPosition,
                 dropped->ae.luxLevel, dropped->af.byte2768 != 0};
    // The first condition that holds wins: a map in use hides the other states, and "?" means one
    // is expected but not in use.
    const char* const shiftMap = it.shiftMapEnabled     ? "S"
                                 : info.noShiftMap != 0 ? "-"
                                 : it.shiftMapExpected  ? "?"
                                                        : "!";
    // The percentage stops at 99 to keep its two columns, so 100 prints as 99. "X" takes
    // precedence over "#", and a moving lens over a stable focus.
    CLogger::Print("PDAF:CH%zu %-3s #%07lld %-8s %3d > %3d (%6.2f) %2d%% %s%s%s [%6.2f:%3d:%3d] "
                   "%-5s %5dlx %3d:%s%s%s:%03d %7lldms\n",
                   channel, label, static_cast<long long>(frame.number),
                   dropped != nullptr ? "DROPPED" : name_of(it.status),
                   static_cast<int>(frame.position), it.focusPosGoal, double{it.target},
                   static_cast<int>(std::min(it.validPercent, 99u)), it.forcedTrigger ? "!" : "-",
                   frame.lensMoving ? "/"
                   : it.focusStable ? "="
                                    : "-",
                   !it.available    ? "X"
                   : ignoresUpdates ? "#"
                                    : "-",
                   double{it.rateFactor}, it.levelFloor, it.level, name_of(it.inFocusRoi.roiType),
                   static_cast<int>(frame.lux), static_cast<int>(it.workload),
                   it.flowEnabled ? "F" : "-", it.corrEnabled ? "C" : "-", shiftMap, it.avgWorkload,
                   static_cast<long long>(frame.time));
}

} // namespace PDAF
