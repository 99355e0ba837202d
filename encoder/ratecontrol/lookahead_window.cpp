#include "encoder/ratecontrol/lookahead_window.h"

#include <algorithm>

namespace {
constexpr uint32_t longestWindow = 20;     // frames on each side
constexpr uint32_t framesBeforeHarder = 9; // the smoothed activity means little before
constexpr uint32_t framesUntilEasier = 6;  // after a harder frame
} // namespace

void LookaheadWindow::Start(const Settings& newSettings) {
    *this = LookaheadWindow();
    settings = newSettings;
    reading += settings.depth;
    for (Entry& entry : entries)
        entry.frame.displayOrder = UINT32_MAX;
}

void LookaheadWindow::Write(const Frame& frame, const Bits* settled, bool hold) {
    const float activity = static_cast<float>(frame.activity);
    const bool follows =
        frame.displayOrder == 0 || (frame.displayOrder < 7 && activity > smoothedActivity);
    smoothedActivity =
        follows ? activity : static_cast<float>(0.9 * smoothedActivity + 0.1 * activity);

    const bool isSpecial = (frame.sliceType == SLICE_TYPE_P && settings.hierarchical) ||
                           (frame.hasStaticAreas && settings.staticAreas);
    const Kind kind = isSpecial ? special : frame.sliceType == SLICE_TYPE_I ? intra : plain;
    At(writing) = {frame, kind, smoothedActivity, false, false};

    const bool settles = settled && writing - size >= 2;
    if (settles) At(writing - 2).frame.bits = *settled;
    At(settles ? writing - 2 : writing).hold = hold;

    ++writing;
    if (!frame.startsStream) ++counted;
}

bool LookaheadWindow::Read(uint32_t displayOrder, SliceType sliceType, bool estimated,
                           bool mayBorrow, float& meanQp) {
    meanQp = 0;
    if (!Locate(displayOrder)) return false;
    if (sliceType == SLICE_TYPE_I) {
        MoveOn();
        return true;
    }

    Entry& entry = At(found);
    const uint32_t neighbours = std::min(2 * std::min(settings.depth, longestWindow), counted);
    uint32_t qps = 0, count = 0;
    for (uint32_t back = estimated ? 3 : 1; back <= neighbours; ++back) {
        const Entry& neighbour = At(reading - back);
        if (neighbour.kind != entry.kind || neighbour.used) continue;
        qps += neighbour.frame.qp;
        ++count;
    }
    bool intraAhead = false;
    for (uint32_t ahead = found + 1; ahead < reading; ++ahead)
        intraAhead |= At(ahead).frame.sliceType == SLICE_TYPE_I;

    const float ratio = static_cast<float>(entry.frame.activity) / (entry.smoothedActivity + 1);
    if (ratio >= 1.18f && displayOrder >= framesBeforeHarder && mayBorrow) {
        harder = ratio >= 1.35f ? 2 : 1;
        quietFrames = framesUntilEasier;
    } else {
        harder = 0;
        quietFrames -= quietFrames > 0;
    }
    easier = ratio < 0.9f && quietFrames == 0 && !intraAhead;

    MoveOn();
    entry.used = settings.hierarchical;
    if (count) meanQp = static_cast<float>(qps) / static_cast<float>(count);
    return true;
}

bool LookaheadWindow::Locate(uint32_t displayOrder) {
    for (uint32_t back = 1; back <= size; ++back) {
        if (At(reading - back).frame.displayOrder != displayOrder) continue;
        found = reading - back;
        return true;
    }
    return false;
}

void LookaheadWindow::MoveOn() {
    if (!At(reading - 3).hold) ++reading;
}
