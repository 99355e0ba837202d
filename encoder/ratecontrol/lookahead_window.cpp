/*
 * Compares a frame's activity with a smoothed one to tell the final pass whether it is harder or
 * easier than its surroundings. The look-ahead pass writes entries into a ring; the final pass
 * finds its frame there by display order, sets the marks and moves its own place on. Start must
 * come before both, as it sets the distance between the two places.
 */
#include "encoder/ratecontrol/lookahead_window.h"

namespace {
constexpr std::uint32_t framesBeforeHarder = 9; ///< the smoothed activity means little before
constexpr std::uint32_t framesUntilEasier = 6;  ///< after a harder frame
/// The activity of such frames over the smoothed one, as tuned.
constexpr float harderRatio = 1.18f, muchHarderRatio = 1.35f, easierRatio = 0.9f;
} // namespace

void LookaheadWindow::Start(std::uint32_t depth) {
    *this = LookaheadWindow();
    reading += depth;
    // Zeroed entries would otherwise pass for frame 0 in Locate.
    for (Entry& entry : entries)
        entry.frame.displayOrder = UINT32_MAX;
}

void LookaheadWindow::setSliceWindowRCStats(const Frame& frame, const Bits* settled, bool hold) {
    const float activity = static_cast<float>(frame.activity);
    if (frame.displayOrder == 0 || writing == size) firstOrder = frame.displayOrder;
    const std::uint32_t order = frame.displayOrder - firstOrder;
    // Early in a stream a rise is followed at once. With 1000 smoothed, an activity of 2000 gives
    // 2000 at order 3 but 1100 at order 10.
    const bool follows = order == 0 || (order < 7 && activity > smoothedActivity);
    smoothedActivity =
        follows ? activity : static_cast<float>(0.9 * smoothedActivity + 0.1 * activity);

    At(writing) = {frame, smoothedActivity, false};
    const bool settles = settled && writing - size >= 2;
    if (settles) At(writing - 2).frame.bits = *settled;
    At(settles ? writing - 2 : writing).hold = hold;

    ++writing;
}

void LookaheadWindow::getSliceWindowRCStats(std::uint32_t displayOrder, SliceType sliceType,
                                            bool mayBorrow) {
    if (!Locate(displayOrder)) return;
    if (sliceType == SLICE_TYPE_I) return MoveOn();

    bool intraAhead = false;
    for (std::uint32_t ahead = found + 1; ahead < reading; ++ahead)
        intraAhead |= At(ahead).frame.sliceType == SLICE_TYPE_I;

    const Entry& entry = At(found);
    // The added 1 avoids a division by 0 where nothing moves. An activity of 2000 over 1100
    // smoothed gives 1.82, which is much harder.
    const float ratio = static_cast<float>(entry.frame.activity) / (entry.smoothedActivity + 1);
    if (ratio >= harderRatio && displayOrder - firstOrder >= framesBeforeHarder && mayBorrow) {
        harder = ratio >= muchHarderRatio ? 2 : 1;
        quietFrames = framesUntilEasier;
    } else {
        harder = 0;
        quietFrames -= quietFrames > 0;
    }
    easier = ratio < easierRatio && quietFrames == 0 && !intraAhead;

    MoveOn();
}

bool LookaheadWindow::Locate(std::uint32_t displayOrder) {
    for (std::uint32_t back = 1; back <= size; ++back) {
        if (At(reading - back).frame.displayOrder != displayOrder) continue;
        found = reading - back;
        return true;
    }
    return false;
}

void LookaheadWindow::MoveOn() {
    if (!At(reading - 3).hold) ++reading;
}
