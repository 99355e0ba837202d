#include "camera/common/services/noise_tables.h"

#include "arch/saturate.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace noise {

namespace {

constexpr float one = 65536; ///< of a model's words, and the unit in which deviations are squared
constexpr std::uint32_t highest_table_gain = 16 * unit_gain;
constexpr std::uint32_t largest_level_scale = 32255; ///< leaves two points of the curve

/// A negative variance counts as none.
float root(float variance) { return std::sqrt(std::max(variance, 0.0f)); }
std::uint64_t whole(float value) { return arch::saturate<std::uint64_t>(value); }
float variance_of(std::uint64_t deviation) {
    const float value = static_cast<float>(deviation) / one;
    return value * value;
}

Table from_model(const sSensorNoiseModel& model, float gain) {
    const auto word = [&](int i) { return static_cast<float>(model.words[i]) / one; };
    const float c = word(1), b = word(2), d = word(3);
    // Read noise before and behind the amplifier, such that it is d at gain 1 and 8 b at gain 8.
    const float before = b * b * 1.0158731f - d * d * 0.015873017f;
    const float behind = d * d * 1.0158731f - b * b * 1.0158731f;
    const float floor = behind + gain * gain * before, shot = (c > 0 ? 1 / c : 0) * gain;
    Table table;
    for (std::size_t i = 0; i < level_count; ++i)
        table[i] = whole(c * 0x1p22f * root(floor + shot * standard_levels[i]) + 0.5f);
    return table;
}

Table between_tables(const GainTables& tables, std::uint32_t gain) {
    if (gain <= unit_gain) return tables.front();
    if (gain >= highest_table_gain) return tables.back();
    const std::uint32_t high = std::bit_ceil(gain), low = high / 2;
    const int node = std::countr_zero(low / unit_gain);
    Table table;
    for (std::size_t i = 0; i < level_count; ++i)
        table[i] =
            (tables[node + 1][i] * (gain - low) + tables[node][i] * (high - gain)) / (high - low);
    return table;
}

/// The signal that gives a level was smaller by the gain; its noise then grows with it.
void apply_digital_gain(Table& table, std::uint32_t gain) {
    const auto value = static_cast<float>(std::max(gain, 1u));
    const float shrink = unit_gain / value, grow = value * unit_gain, dark = variance_of(table[0]);
    for (std::uint64_t& entry : table)
        entry = whole(grow * root(dark + shrink * (variance_of(entry) - dark)));
}

/// For what a combined gain has beyond the last table's.
void apply_excess_gain(Table& table, std::uint32_t gain) {
    const std::uint64_t factor = 16 * std::max(gain, highest_table_gain); // 16 fraction bits
    const auto scaled = [&](std::uint64_t it) { return ((it * it >> 16) * factor + 0x8000) >> 16; };
    const std::uint64_t dark = scaled(table[0]) * (factor - 0x10000) >> 16;
    for (std::uint64_t& entry : table)
        entry = arch::saturate<std::uint64_t>(
            std::sqrt(static_cast<double>(scaled(entry) + dark) / one) * one);
}

Table by_tables(const Request& request, const GainTables& tables) {
    const std::uint32_t analog = request.analogGain, product = analog * request.digitalGain;
    if (request.combinedGain) {
        const std::uint32_t gain = product >> 8 & 0xFFFF;
        Table table = between_tables(tables, gain);
        apply_excess_gain(table, gain);
        return table;
    }
    Table table = between_tables(tables, analog);
    apply_digital_gain(table, analog > highest_table_gain ? product / highest_table_gain
                                                          : request.digitalGain);
    return table;
}

Table by_model(const Request& request, const sSensorNoiseModel& model) {
    Table table = from_model(model, static_cast<float>(request.analogGain) / unit_gain);
    if (request.quarterDigitalGain)
        apply_digital_gain(table, request.digitalGain / 4);
    else if (request.digitalGain != 0 && request.digitalGain != unit_gain)
        apply_digital_gain(table, request.digitalGain);
    return table;
}

/// Points with rising levels, at least two. Beyond its ends it goes on straight.
class Curve {
  public:
    void add(std::uint64_t level, std::uint64_t deviation) {
        points_[count_++] = {
            static_cast<std::int32_t>(level),
            static_cast<std::int32_t>(std::min<std::uint64_t>(deviation, INT32_MAX))};
    }
    std::int32_t level_from_end(std::size_t n) const {
        return points_[count_ - std::min(n, count_)].level;
    }
    void cut_at(std::int32_t level) {
        while (count_ != 0 && points_[count_ - 1].level >= level)
            --count_;
    }
    std::int64_t at(std::int64_t level) const {
        std::size_t m = 0;
        while (m + 2 < count_ && points_[m + 1].level < level)
            ++m;
        const Point a = points_[m], b = points_[m + 1];
        if (a.level == b.level) return 0;
        return (a.deviation * (b.level - level) + b.deviation * (level - a.level)) /
               (b.level - a.level);
    }

  private:
    struct Point {
        std::int32_t level, deviation;
    };
    std::array<Point, 2 * level_count> points_;
    std::size_t count_ = 0;
};

/// The noise of a signal that has been divided by `scale`.
Table with_levels_scaled(const Table& table, std::uint32_t scale, bool nonMonotonic) {
    Curve curve;
    const std::size_t crowded =
        (scale / 4 + 128) >> 8; // the darkest points come too close together
    for (std::size_t i = crowded; i < level_count; ++i)
        curve.add(standard_levels[i] * unit_gain / scale, table[i] * unit_gain / scale);
    if (nonMonotonic) {
        const std::int32_t resumes = curve.level_from_end(2);
        curve.cut_at(curve.level_from_end(5));
        Table doubled = table;
        apply_digital_gain(doubled, 2 * unit_gain);
        for (std::size_t i = 0; i < level_count; ++i)
            if (standard_levels[i] > resumes) curve.add(standard_levels[i], doubled[i]);
    }
    Table scaled;
    for (std::size_t i = 0; i < level_count; ++i)
        scaled[i] = std::max<std::int64_t>(curve.at(standard_levels[i]), 0);
    return scaled;
}

} // namespace

void fill_gain_tables(GainTables& tables, const sSensorNoiseModel& model) {
    for (std::size_t node = 0; node < tables.size(); ++node)
        tables[node] = from_model(model, static_cast<float>(1 << node));
}

Result deviations(const Request& request, const sSensorNoiseModel& model, const GainTables& tables,
                  bool nonMonotonic) {
    Table table = request.useGainTables && request.levelScale == unit_gain
                      ? by_tables(request, tables)
                      : by_model(request, model);
    if (!request.combinedGain && request.levelScale > unit_gain)
        table = with_levels_scaled(
            table, std::min<std::uint32_t>(request.levelScale, largest_level_scale), nonMonotonic);
    Result result;
    for (std::size_t i = 0; i < level_count; ++i)
        result[i] = static_cast<std::uint32_t>(std::min<std::uint64_t>(table[i], UINT32_MAX));
    return result;
}

void resample(const Result& result, std::span<const std::uint16_t> levels, std::uint32_t* out) {
    for (const std::uint16_t wanted : levels) {
        const std::uint64_t level = std::min(wanted, standard_levels.back());
        const auto k = std::lower_bound(standard_levels.begin() + 1, standard_levels.end(), level) -
                       standard_levels.begin();
        const std::uint64_t low = standard_levels[k - 1], high = standard_levels[k];
        *out++ = static_cast<std::uint32_t>(
            (result[k - 1] * (high - level) + result[k] * (level - low)) / (high - low));
    }
}

} // namespace noise
