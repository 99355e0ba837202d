#pragma once
// The positions of the next search that the hint starts.

#include "camera/filters/Algorithm/3A/focus/hint/History.h"
#include "camera/records/focus/search_tuning.h"

#include <span>

namespace af {

/// Lens positions in the order of a search.
struct PositionList {
    std::array<u8, 256> table = {};
    u32 count = 0;

    std::span<const u8> span() const { return std::span(table).first(count); }
    /// To the way from the position nearest `from` to that nearest `to`, and two more at each end.
    /// Where both are the same, nothing changes.
    void Narrow(int from, int to);
};

/// The scale on which a plain search takes even steps.
struct Spacing {
    bool linear = true; ///< without a knee; otherwise by the subject's distance
    float knee = 70, firstSlope = 1.2f, secondSlope = 1;

    double Map(double position) const;
    double Position(double mapped) const;
};

struct SearchPlan {
    static constexpr u32 lowest = 0, highest = 255, macro_free_start = 13;

    /// A camera that doesn't look down leaves out the positions beyond infinity.
    void getDefaultFocusScanRange(bool whole) {
        secondStart = scanStart = whole ? lowest : macro_free_start;
    }
    /// From the second start to the end, and on from the start.
    void computeAFSearchPositions();
    /// Over the whole range, in the steps of the sensor's tuning; `sensitivity` is µm for a
    /// position. False, and no change: those make no list.
    bool computeNewStatsAFSearchPositions(const sAFSearchSteps& steps, float sensitivity);
    /// 1: to near subjects; 2: to far ones.
    void Restrict(u32 mode);
    bool IncludesEnd() const { return secondStart <= scanStart; }

    u32 plainCount = 13;
    u32 scanStart = lowest, secondStart = lowest, scanEnd = highest;
    Spacing spacing;
    float nearEnd = 1, farEnd = 0;
    bool restricted = false;
    PositionList positions = {.count = plainCount};
    /// The same before a range or phase detection has narrowed them; empty if they are the host's.
    PositionList whole;
};

} // namespace af
