/*
 * Turns the plan's scan limits, or the step size from a sensor's tuning, into the list of lens
 * positions for a search, and cuts that list down. Even steps are taken on the scale of Spacing:
 * the limits go through Map, and the points between come back through Position. Restrict works on
 * the list as it stands, so it has to follow the call that builds it.
 */
#include "camera/filters/Algorithm/3A/focus/hint/SearchPlan.h"

namespace af {

// Indices decide the cut: if `from` and `to` are nearest to entries 6 and 4 of 13, entries 2 to 8
// stay, in reverse order. An empty list gives equal indices and returns.
void PositionList::Narrow(int from, int to) {
    constexpr std::ptrdiff_t margin = 2;
    const std::span list(table.data(), count);
    const auto nearest = [&](int wanted) {
        return std::ranges::min_element(list, {}, [=](u8 it) { return std::abs(it - wanted); }) -
               list.begin();
    };
    const std::ptrdiff_t a = nearest(from), b = nearest(to);
    if (a == b) return;
    const auto first = std::max<std::ptrdiff_t>(std::min(a, b) - margin, 0);
    count = u32(std::min(std::max(a, b) + margin + 1, std::ssize(list)) - first);
    std::shift_left(table.begin(), table.end(), first);
    std::fill(table.begin() + count, table.end(), 0);
    if (b < a) std::reverse(table.begin(), table.begin() + count);
}

// With the default 70, 1.2 and 1, position 100 maps to 84 + 30 = 114. Position undoes each branch,
// so the two must change together.
double Spacing::Map(double position) const {
    if (knee == 0) return linear ? position : 255 / (900 - position) - 1;
    if (firstSlope <= 0) return knee / (secondSlope - position) - 1;
    return position <= knee ? firstSlope * position
                            : firstSlope * double{knee} + secondSlope * (position - knee);
}

double Spacing::Position(double mapped) const {
    if (knee == 0) return linear ? mapped : 900 - 255 / (mapped + 1);
    if (firstSlope <= 0) return secondSlope - knee / (mapped + 1);
    const double bend = firstSlope * double{knee};
    return mapped <= bend ? mapped / firstSlope : knee + (mapped - bend) / secondSlope;
}

void SearchPlan::computeAFSearchPositions() {
    // Rounding must neither send the last position round to the start nor tip a half.
    constexpr double slack = 1e-5;
    secondStart = std::min(std::max(secondStart, scanStart), scanEnd);
    const double first = spacing.Map(secondStart), end = spacing.Map(scanEnd);
    const double span = end - spacing.Map(scanStart), beyond = end + span * slack;
    const u32 count = std::clamp<u32>(plainCount, 2, positions.table.size());
    positions = {.count = count};
    for (u32 i = 0; i < count; ++i) {
        // A second start above the first makes the list wrap, with steps of span / count. On a
        // linear scale from 0 to 255, 13 positions from 100 put the ninth at 256.9, which becomes
        // 1.9.
        const double at = first + span * i / (IncludesEnd() ? count - 1 : count);
        const bool last = at <= beyond && first + span * i / (count - 1) > beyond;
        const double position = last ? scanEnd : spacing.Position(at > beyond ? at - span : at);
        positions.table[i] = aaa::saturate<u8>(position + 0.5 + slack);
    }
}

bool SearchPlan::computeNewStatsAFSearchPositions(const sAFSearchSteps& steps, float sensitivity) {
    constexpr float last_step = 252; // a step beyond it would come too close to the end
    const float step = aaa::quotient(float(steps.size[0]), sensitivity) * steps.factor;
    // Written so that NaN fails too. The bound keeps the count within the table: a step of 20
    // gives 12 + 2 = 14 positions, from 0 by twenties to 240, then 255.
    if (!(step > 0 && last_step / step < float(positions.table.size() - 1))) return false;
    const u32 count = u32(last_step / step) + 2;
    const auto mapped = [&, knee = float(steps.knee), slope = steps.slope](u32 i) {
        const float raw = i + 1 == count ? highest : i == 0 ? 0 : float(i) * step;
        if (!(slope > 0)) return 1 - knee / (raw + 1);
        return raw <= slope * knee ? raw / slope : raw - slope * knee + knee;
    };
    // Both mappings rise.
    const float largest = mapped(count - 1);
    if (!(largest > 0)) return false;
    positions = {.count = count};
    for (u32 i = 0; i < count; ++i)
        positions.table[i] = aaa::saturate<u8>(mapped(i) * highest / largest + 0.5f);
    return true;
}

void SearchPlan::Restrict(u32 mode) {
    // Mode 1 asks for the way from 128 to 255, mode 2 for that from 0 to 102. Another value resets
    // the ends and leaves the list alone.
    nearEnd = mode == 2 ? 0.4f : 1;
    farEnd = mode == 1 ? 0.5f : 0;
    restricted = mode == 1 || mode == 2;
    if (restricted)
        positions.Narrow(int(std::round(farEnd * highest)), int(std::round(nearEnd * highest)));
}

} // namespace af
