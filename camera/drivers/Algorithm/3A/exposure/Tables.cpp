/*
 * Stores exposure tables in ticks and finds the time and gain that one of them gives for an EIT. A
 * look-up first deals with EITs and tables too short for a flicker band. Otherwise it builds a
 * Programme, the table cut to the present limits, walks along it to the EIT and moves the time
 * onto whole bands. Gain is worked out anew whenever the time moves, so that their product stays
 * at the EIT until a cap stops it. Correction tables are read in another way, as factors on an
 * EIT.
 */
#include "camera/drivers/Algorithm/3A/exposure/Tables.h"

namespace aaa::exposure {

namespace {

void fill(Table& table, std::span<const sCAEExpGainEntry> entries, u8 mode, u32 pixelClock) {
    constexpr u64 second = 1'000'000'000, longest = 1000 * second;
    table.mode = mode;
    table.count = 0;
    for (const sCAEExpGainEntry entry : entries) {
        const u64 time = std::min(entry.integrationTime, longest);
        // Whole seconds and the rest are converted apart because nanoseconds times the clock could
        // overflow 64 bits at 1000 s. At 100 MHz, 1.5 s gives 100,000,000 + 50,000,000 ticks.
        const u64 ticks =
            time / second * pixelClock + rounded_quotient(time % second * pixelClock, second);
        table.entries[table.count++] = {entry.integrationTime, entry.gain, limit32(ticks)};
    }
}

/// A table's entries as the limits and the mains allow them. One may be added to reach the limits.
class Programme {
  public:
    // The table must not be empty, as its last entry is read at once. A maxExposure of 0 means no
    // limit and adds no time.
    Programme(const Limits& limits, const Table& table, Bands bands, u64 maxExposure) {
        const u32 cap = limits.GainCap();
        const u32 top = std::min(std::max(cap, unity), table.Entries().back().gain);
        u64 before = unity;
        for (const sExposureGainLUTEntry& entry : table.Entries()) {
            const u64 gain = std::min(entry.gain, top);
            // True for the last entry but one, which a table that keeps the nominal rate holds to
            // the nominal frame's length.
            const bool guarded = table.keepsNominalRate && count_ + 2 == table.count;
            const u64 longest = guarded ? limits.TicksOfLines(limits.virtFrmHeight) : ~u64{0};
            points_[count_++] = {OnBands(entry.ticks, bands, before <= gain ? longest : 0), gain};
            before = gain;
        }
        const Point last = points_[count_ - 1];
        // The slack of 1/256 keeps mere rounding from adding a point. With a maxExposure of 1000,
        // a last time of 900 adds one and 997 doesn't.
        const bool timeLeft = last.time < (maxExposure * 255 >> 8);
        if (cap > top || timeLeft)
            points_[count_++] = {timeLeft ? maxExposure : last.time, cap > top ? cap : last.gain};
    }

    struct Point {
        u64 time, gain;
    };
    u64 Reach() const { return points_[count_ - 1].time * points_[count_ - 1].gain >> 8; }

    /// Time grows up to a point's, then gain does.
    Point At(u64 eit) const {
        // With points of 1000 ticks at gain 2 and 2000 at 4, an eit of 800 gets 800 at 1, 1500
        // gets 1000 at 1.5, 3000 gets 1500 at 2, and 6000 gets 2000 at 3.
        u64 gain = unity;
        for (const Point& point : std::span(points_, count_)) {
            if (eit <= point.time * gain >> 8) return {rounded_gain_for(eit, gain), gain};
            if (eit <= point.time * point.gain >> 8)
                return {point.time, rounded_gain_for(eit, point.time)};
            gain = point.gain;
        }
        return points_[count_ - 1];
    }

  private:
    static u64 OnBands(u64 time, Bands bands, u64 longest) {
        // Less than one band can't be made whole without lengthening it, so it stays.
        if (time < bands.one()) return time;
        const u64 banded = bands.within(time, longest);
        return banded != 0 ? banded : bands.up(time);
    }

    // One more than a table holds, for the point that may be added.
    Point points_[EXP_GAIN_LUT_MAX_COUNT + 1];
    u32 count_ = 0;
};

/// The time on whole bands, where that needs no gain below 1.
Programme::Point on_bands(Programme::Point point, u64 eit, Bands bands, u64 maxExposure) {
    // With a band of 1000 and 2500 ticks at gain 2, 2000 would need 2.5, so 3000 at 427 is tried
    // first. If maxExposure is 2800, it falls back to 2000 at 640.
    const u64 down = bands.down(point.time);
    const bool hasBand = down >= bands.one() && down != 0;
    const bool onBand = hasBand && rounded_gain_for(eit, down) <= point.gain;
    const u64 best = onBand ? down : bands.up(point.time);
    if (best != 0 && best <= eit && (maxExposure == 0 || best <= maxExposure))
        return {best, rounded_gain_for(eit, best)};
    return hasBand ? Programme::Point{down, rounded_gain_for(eit, down)} : point;
}

} // namespace

bool Tables::Set(u64 sensorIndex, s32 type, std::span<const sCAEExpGainEntry> host, u8 mode,
                 u32 pixelClock) {
    AE_REQUIRE_TEXT("tableType < CAE_TABLE_TOT", type >= 0 && type < CAE_TABLE_TOT);
    BuiltInTables source = {host};
    if (mode == table_mode_built_in || (type == table_preview && mode != table_mode_host)) {
        source = built_in_tables(type, mode, sensorIndex, boardAltTables);
        // Without a built-in table the earlier one stays as it was, and that counts as success.
        if (source.main.empty()) return true;
    }
    AE_REQUIRE_TEXT("tbSize <= EXP_GAIN_LUT_MAX_COUNT",
                    source.main.size() <= EXP_GAIN_LUT_MAX_COUNT);
    AE_REQUIRE_TEXT("count > 0", !source.main.empty());
    AE_REQUIRE_TEXT("tb != 0", source.main.data() != nullptr);
    constexpr u64 shortest = 1000; // ns
    const bool corrects = type >= table_correction && type <= table_correction_front;
    AE_REQUIRE_TEXT("the last entry has a time",
                    corrects || source.main.back().integrationTime >= shortest);

    Table& table = expGainTables[type];
    fill(table, source.main, mode, pixelClock);
    table.keepsNominalRate = type == table_preview && mode == table_mode_two_rates;
    // An empty second table sets the count to 0, and ForSifr() then falls back to the main one
    // instead of using old entries.
    if (HasSecond(type))
        fill(expGainTableAlt[type - table_preview], source.second, mode, pixelClock);
    return true;
}

const Table& Tables::ForSifr(s32 type) const {
    if (HasSecond(type) && expGainTableAlt[type - table_preview].count != 0)
        return expGainTableAlt[type - table_preview];
    return expGainTables[type];
}

TimeAndGain LookUpExposureParamsFromTable(const CObject& core, const Limits& limits,
                                          const Table& table, u64 eit, u64 maxExposure,
                                          u32 minExposure, u32 flickerFreq) {
    const Bands bands(limits.pixelClock, flickerFreq != 0 ? flickerFreq : limits.flickerFreq);
    const auto result = [&](u64 time, u64 gain) {
        return TimeAndGain{limit32(time), limit16(std::min<u64>(gain, limits.GainCap()))};
    };
    const u64 allowed = maxExposure != 0 ? std::min(eit, maxExposure) : eit;
    // At least one line, since the time divides the gain below.
    const u64 lines = limits.TicksOfLines(std::max<u64>(limits.Lines(allowed), 1));
    // Up to one band the table isn't consulted: time takes what it can in lines and gain the
    // remainder.
    if (eit <= bands.one()) return result(lines, rounded_gain_for(eit, lines));
    if (const u64 longest = table.Entries().back().ticks; longest < bands.one()) {
        const u64 time = std::min(longest, lines);
        return result(time, std::min<u64>(rounded_gain_for(eit, time), limits.maxHighAGC));
    }

    const Programme programme(limits, table, bands, maxExposure);
    if (eit > programme.Reach()) {
        PELLUM_MESSAGE(core.DbgLevelGet(), "%s: targetEIT (%llu) clamped to (%llu)...",
                       core.NameGet(), ull(eit), ull(programme.Reach()));
        eit = programme.Reach();
    }
    Programme::Point point = programme.At(eit);
    // The maximum is applied after the minimum and so wins if they conflict.
    if (point.time < minExposure) point = {minExposure, rounded_gain_for(eit, minExposure)};
    if (maxExposure != 0 && point.time > maxExposure)
        point = {maxExposure, rounded_gain_for(eit, maxExposure)};
    point = on_bands(point, eit, bands, maxExposure);
    return result(point.time, point.gain);
}

u64 BracketEITCorrection(u64 eit, const Table& table) {
    const auto entries = table.Entries();
    if (entries.empty()) return eit;
    const auto times = [&](const auto& entry) {
        return saturate<u64>(double(eit) * entry.gain / unity);
    };
    if (eit <= entries.front().ticks) return times(entries.front());
    if (eit >= entries.back().ticks) return times(entries.back());

    // Between two entries the factor follows a straight line on logarithmic axes.
    const auto to = std::ranges::find_if(entries, [&](auto& entry) { return eit <= entry.ticks; });
    // Valid because eit lies strictly between the first and last ticks here: the search finds an
    // entry, and not the first.
    const auto from = to - 1;
    // The 1 avoids a division by 0 for an entry without a time.
    const float start = float(std::max(from->ticks, 1u));
    const float part =
        quotient(logarithm10(float(eit) / start), logarithm10(float(to->ticks) / start));
    // For factors 1 at 100 ticks and 4 at 10000, an eit of 1000 is halfway, so the factor is 2 and
    // the result 2000.
    const float exponent = part * logarithm10(float(to->gain) / unity) +
                           (1 - part) * logarithm10(float(from->gain) / unity);
    return saturate<u64>(power(10, exponent) * float(eit));
}

} // namespace aaa::exposure
