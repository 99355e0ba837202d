#pragma once
// Mean and variance, of floats or of records of floats, component by component.

#include "alwayson/motion/core/VQRing.h"
#include "alwayson/motion/core/geometry.h"

#include <bit>

/// The sums have double precision, so that values can be taken out again for years without a trace
/// that matters. The values have to be finite.
template <typename Value>
class VQStatistics {
  public:
    VQStatistics() = default;
    /// Counts a ring's entries from `first` up to `end`.
    template <typename Ring>
    VQStatistics(const Ring& ring, std::size_t first, std::size_t end) {
        for (std::size_t i = first; i < end; ++i)
            add(ring[i]);
    }

    void add(Value value) {
        const auto in = std::bit_cast<Parts>(value);
        each([&](std::size_t i) {
            const double x = in[i];
            fSum[i] += x;
            fSquares[i] = __builtin_fma(x, x, fSquares[i]);
        });
        fWeight = 1.0 / ++fCount;
        fSpreadWeight = fCount >= 3 ? fWeight : 0;
    }
    void replace(Value old, Value value) {
        const auto out = std::bit_cast<Parts>(old), in = std::bit_cast<Parts>(value);
        each([&](std::size_t i) {
            const double x = in[i], y = out[i], change = x - y;
            fSum[i] += change;
            fSquares[i] = __builtin_fma(change, x + y, fSquares[i]);
        });
    }

    /// 0 of nothing.
    Value mean() const {
        Parts result;
        each([&](std::size_t i) { result[i] = static_cast<float>(fSum[i] * fWeight); });
        return std::bit_cast<Value>(result);
    }
    /// The population's variance; 0 for fewer than three values.
    Value variance() const {
        Parts result;
        each([&](std::size_t i) {
            // Rounding can leave a trace below 0.
            result[i] = std::fabs(static_cast<float>(spread(i) * fSpreadWeight));
        });
        return std::bit_cast<Value>(result);
    }
    /// The sum over all components.
    float totalVariance() const {
        double total = -0.0;
        each([&](std::size_t i) { total += spread(i); });
        return std::fabs(static_cast<float>(total * fSpreadWeight));
    }

  private:
    static constexpr std::size_t components = sizeof(Value) / sizeof(float);
    using Parts = std::array<float, components>;

    template <typename Function>
    static void each(Function function) {
        [&]<std::size_t... i>(std::index_sequence<i...>) { (function(i), ...); }
        (std::make_index_sequence<components>{});
    }

    double spread(std::size_t i) const {
        return __builtin_fma(-(fSum[i] * fWeight), fSum[i], fSquares[i]);
    }

    std::array<double, components> fSum{}, fSquares{};
    double fWeight = 0, fSpreadWeight = 0;
    std::uint32_t fCount = 0;
};

/// The latest values of a signal, with their statistics.
template <typename Value, std::size_t N>
class VQStatWindow : private VQRing<Value, N> {
    using Ring = VQRing<Value, N>;

  public:
    using Ring::capacity, Ring::size, Ring::empty, Ring::full, Ring::oldest, Ring::begin, Ring::end;
    const Value& operator[](std::size_t index) const { return Ring::operator[](index); }
    const Value& newest(std::size_t back = 0) const { return Ring::newest(back); }

    void push(Value value) {
        full() ? fStatistics.replace(oldest(), value) : fStatistics.add(value);
        Ring::push(value);
    }
    void clear() {
        Ring::clear();
        fStatistics = {};
    }

    Value mean() const { return fStatistics.mean(); }
    Value variance() const { return fStatistics.variance(); }
    float totalVariance() const { return fStatistics.totalVariance(); }
    /// Counts so many of the newest values, or all if there are fewer.
    VQStatistics<Value> latest(std::size_t count) const {
        return {*this, size() - std::min(count, size()), size()};
    }

  private:
    VQStatistics<Value> fStatistics;
};
