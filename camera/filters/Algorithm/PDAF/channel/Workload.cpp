/*
 * Picks a tuning level from the lens travel, the light and the cost so far, and takes the limit on
 * tiles from it. Level and history carry over from frame to frame, until clear drops them.
 */
#include "camera/filters/Algorithm/PDAF/channel/Workload.h"

#include "pellum/check.h"

#include <algorithm>

namespace PDAF {

Workload::Plan Workload::plan(const FocusTuning::Power& tuning, const FrameInfo& frame, bool local,
                              float lensDelta, bool withCorrelation) {
    Plan plan = {0, withCorrelation};
    if (tuning.enabled != 0) {
        const Level& level = choose(tuning, frame, lensDelta);
        plan = {level.workload, withCorrelation || level.correction != 0};
    }
    // Later lines win: a local run gets one tile, unless the property `most` sets a limit of its
    // own.
    if (local) plan.tiles = 1;
    if (most > 0) plan.tiles = most;
    if (correlation >= 0) plan.correlation = correlation != 0;
    return plan;
}

const Workload::Level& Workload::choose(const FocusTuning::Power& tuning, const FrameInfo& frame,
                                        float lensDelta) {
    PELLUM_CHECK(ASSERT, tuning.levelCount >= 2);
    const int last = std::min<int>(tuning.levelCount, std::size(tuning.levels)) - 1;
    int level = 0;
    while (level < last && lensDelta > tuning.levels[level].lensDelta)
        ++level;
    // A level once reached is held: after level 2 a short travel stays at 2, until low light puts
    // level_ back to -1 or the cost forces level 1.
    level = std::min(std::max(level, level_), last);
    if (average() > tuning.workloadLimit) level = 1;

    const bool noisy = tuning.gainLimit != 0 && tuning.gainLimit <= frame.noise(),
               slow = tuning.lowLightLimit != 0 && tuning.lowLightLimit >= frame.frameRate;
    // Low light doesn't override level 2 or above.
    level_ = level <= 1 && (noisy || slow) ? -1 : level;
    return level_ < 0 ? tuning.lowLight : tuning.levels[level_];
}

void Workload::add(unsigned int tiles) {
    if (tiles == 0) return;
    std::uint8_t& slot = history_[next_];
    sum_ -= slot;
    // Nine tiles count as 2. The sum swaps the old slot for the new one, so average needn't walk
    // the history.
    slot = static_cast<std::uint8_t>(std::min((tiles + 7) / 8, 255u));
    sum_ += slot;
    next_ = (next_ + 1) % historySize;
}

void Workload::clear() {
    level_ = -1;
    std::ranges::fill(history_, std::uint8_t{0});
    next_ = 0;
    sum_ = 0;
}

} // namespace PDAF
