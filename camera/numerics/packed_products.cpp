#include "camera/numerics/packed_products.h"

#include "camera/numerics/blaslite.h"

#include <cmath>

#ifdef __aarch64__
#include <arm_neon.h>
#endif

namespace {

using Four = blaslite::Lanes<float>::Vector;

Four load(const float* from) { return blaslite::Lanes<float>(from).values; }

/// Four values that are used one by one. The compiler would rather load each by itself.
Four load_lanes(const float* from) {
    Four lanes = load(from);
#ifdef __aarch64__
    asm("" : "+w"(lanes));
#endif
    return lanes;
}

/// sum + a b, rounded once.
Four fused(Four sum, Four a, float b) {
#ifdef __aarch64__
    return vfmaq_n_f32(sum, a, b);
#else
    for (int lane = 0; lane < blaslite::lanes; ++lane)
        sum[lane] = std::fma(a[lane], b, sum[lane]);
    return sum;
#endif
}

Four fused(Four sum, Four a, Four b) {
#ifdef __aarch64__
    return vfmaq_f32(sum, a, b);
#else
    for (int lane = 0; lane < blaslite::lanes; ++lane)
        sum[lane] = std::fma(a[lane], b[lane], sum[lane]);
    return sum;
#endif
}

/// Adds the upper half to the lower until one is left.
template <int count, class Sum>
Sum fold(Sum* sums) {
    if constexpr (count == 1) {
        return sums[0];
    } else {
#pragma GCC unroll 4
        for (int i = 0; i < count / 2; ++i)
            sums[i] += sums[i + count / 2];
        return fold<count / 2>(sums);
    }
}

/// A block of outputs whose weights lie side by side. Consecutive inputs go to `chains` sums in
/// turn.
template <int outputs, int chains>
void dot_wide(std::uint64_t inputs, const float* weights, const float* from, float* to) {
    constexpr int vectors = outputs / blaslite::lanes;
    Four sums[vectors][chains] = {};
    // Blocks of 8 keep four inputs together for each half of the outputs.
    const auto add = [&](std::uint64_t k, int chain, float input, bool tiled) {
        const float* row = weights + (tiled ? k / 4 * 32 + k % 4 * 4 : k * outputs);
#pragma GCC unroll 4
        for (int i = 0; i < vectors; ++i)
            sums[i][chain] = fused(sums[i][chain], load(row + i * (tiled ? 16 : 4)), input);
    };
    constexpr int step = chains < 4 ? 4 : chains; // inputs are loaded four at a time
    std::uint64_t k = 0;
    for (; k + step <= inputs; k += step)
#pragma GCC unroll 2
        for (int four = 0; four < step; four += 4) {
            const Four next = load_lanes(from + k + four);
#pragma GCC unroll 4
            for (int i = 0; i < 4; ++i)
                add(k + four + i, (four + i) % chains, next[i], outputs == 8);
        }
#pragma GCC unroll 3
    for (int rest = step / 2; rest > 0; rest /= 2)
        if (inputs & rest)
#pragma GCC unroll 4
            for (int i = 0; i < rest; ++i, ++k)
                add(k, i % chains, from[k], false);
#pragma GCC unroll 4
    for (int i = 0; i < vectors; ++i) {
        blaslite::Lanes<float> result;
        result.values = fold<chains>(sums[i]);
        result.store(to + i * blaslite::lanes);
    }
}

/// One to three outputs: a lane for each input of a tile. Tiles go to `sets` of lanes in turn as
/// long as a whole group of them is left, and then to the first.
template <int outputs, int sets, int group>
void dot_narrow(std::uint64_t inputs, const float* weights, const float* from, float* to) {
    Four sums[outputs][sets] = {};
    std::uint64_t k = 0;
    for (; k + 4 <= inputs; k += 4) {
        const auto set = k < inputs / group * group ? k / 4 % sets : 0;
        const Four values = load(from + k);
        for (auto& output : sums) {
            output[set] = fused(output[set], load(weights), values);
            weights += 4;
        }
    }
    for (int tile = 2; tile > 0; tile /= 2) {
        if ((inputs & tile) == 0) continue;
        for (auto& output : sums)
            for (int lane = 0; lane < tile; ++lane)
                output[0][lane] = std::fma(*weights++, from[k + lane], output[0][lane]);
        k += tile;
    }
    for (auto& output : sums) {
        Four total = output[0] + output[1];
        if constexpr (sets == 4) total += output[2] + output[3];
        float lanes[4] = {total[0], total[2], total[1], total[3]}; // neighbours first
        *to++ = fold<4>(lanes);
    }
}

struct DotBlock {
    int outputs;
    void (*compute)(std::uint64_t inputs, const float* weights, const float* from, float* to);
};
constexpr DotBlock dot_blocks[] = {
    {16, dot_wide<16, 2>},    {8, dot_wide<8, 4>},       {4, dot_wide<4, 8>},
    {3, dot_narrow<3, 2, 8>}, {2, dot_narrow<2, 2, 16>}, {1, dot_narrow<1, 4, 32>},
};

/// An element of a product, from a panel of A and a column of B. Its terms go to `chains` sums in
/// turn for as long as `step` of them are left, then to the first `rest_chains`, and what doesn't
/// fill those to the first.
template <int rows, int chains, int step, int rest_chains = 1>
float element(int row, std::int32_t depth, const float* weights, const float* column) {
    float sums[chains] = {};
    const std::int32_t whole = depth / step * step, spread = depth / rest_chains * rest_chains;
    const std::int32_t chunks = rows == 2 ? depth / 16 * 16 : 0; // of 16 weights of a row
    std::int32_t k = 0;
    if constexpr (rows <= 2) { // a row's weights lie side by side
        Four lanes[chains / 4] = {};
        for (; k < whole; k += chains)
#pragma GCC unroll 8
            for (int i = 0; i < chains; i += 4)
                lanes[i / 4] += load(weights + rows * k + row * 16 + i) * load(column + k + i);
        std::memcpy(sums, lanes, sizeof(sums));
    }
    for (; k < depth; ++k) {
        const int chain = k < whole ? k % chains : k < spread ? k % rest_chains : 0;
        const std::int32_t at = k < chunks ? k / 16 * 32 + row * 16 + k % 16 : k * rows + row;
        sums[chain] += weights[at] * column[k];
    }
    return fold<chains>(sums);
}

/// How the elements of some rows are computed, by the columns that come together.
struct Panel {
    using Element = float(int row, std::int32_t depth, const float* weights, const float* column);

    int rows;
    Element *four, *pair, *last;
};
constexpr Panel whole_panel = {8, nullptr, element<8, 2, 8>, element<8, 4, 8>};
constexpr Panel small_panels[] = {
    {4, element<4, 2, 4>, element<4, 4, 4>, element<4, 8, 8>},
    {2, element<2, 16, 16>, element<2, 16, 16>, element<2, 16, 16>},
    {1, element<1, 32, 32, 4>, element<1, 32, 32, 4>, element<1, 32, 32, 4>},
};

/// Columns from `first` to n.
void multiply_panel(const Panel& panel, std::int32_t first, std::int32_t n, std::int32_t depth,
                    const float* weights, const float* b, float* c, std::int32_t distance) {
    for (std::int32_t j = first; j < n; ++j) {
        const auto element = j < n / 4 * 4 ? panel.four : j < n / 2 * 2 ? panel.pair : panel.last;
        for (int row = 0; row < panel.rows; ++row)
            c[std::int64_t{j} * distance + row] +=
                element(row, depth, weights, b + std::int64_t{j} * depth);
    }
}

} // namespace

void blaslite_lstm_sdot_arm64(std::uint64_t inputs, std::int64_t outputs, std::int64_t vectors,
                              const float* weights, const float* from, float* to) {
    if (outputs <= 0 || vectors <= 0 || outputs % vectors != 0) return;
    for (std::int64_t vector = 0; vector < vectors; ++vector, from += inputs) {
        std::int64_t left = outputs / vectors;
        for (const DotBlock& block : dot_blocks)
            for (; left >= block.outputs; left -= block.outputs) {
                block.compute(inputs, weights, from, to);
                weights += inputs * block.outputs;
                to += block.outputs;
            }
    }
}

void lite_sgemm_compute_block_4x8x2_arm64(std::int64_t columns, std::int64_t rows, std::uint64_t k,
                                          const float* panels, const float* b, float* c,
                                          std::int64_t distance) {
    if (columns <= 0 || columns % 4 != 0 || rows <= 0 || rows % 8 != 0) return;
    for (std::int64_t column = 0; column < columns; column += 4, b += 4 * k) {
        const float* weights = panels;
        for (std::int64_t row = 0; row < rows; row += 8) {
            Four sums[4][2] = {};
            const auto add = [&](auto value_of) {
                const Four upper = load(weights), lower = load(weights + 4);
#pragma GCC unroll 4
                for (int j = 0; j < 4; ++j) {
                    sums[j][0] = fused(sums[j][0], upper, value_of(j));
                    sums[j][1] = fused(sums[j][1], lower, value_of(j));
                }
                weights += 8;
            };
            std::uint64_t i = 0;
            for (; i + 4 <= k; i += 4) {
                const Four next[4] = {load_lanes(b + i), load_lanes(b + k + i),
                                      load_lanes(b + 2 * k + i), load_lanes(b + 3 * k + i)};
#pragma GCC unroll 4
                for (int lane = 0; lane < 4; ++lane)
                    add([&](int j) { return next[j][lane]; });
            }
            for (; i < k; ++i)
                add([&](int j) { return b[j * k + i]; });
#pragma GCC unroll 4
            for (int j = 0; j < 4; ++j)
#pragma GCC unroll 2
                for (int half = 0; half < 2; ++half) {
                    float* to = c + (column + j) * distance + row + 4 * half;
                    blaslite::Lanes result(to);
                    result.values += sums[j][half];
                    result.store(to);
                }
        }
    }
}

void blaslite_lstm_sgemm_arm64(std::int32_t n, std::int32_t m, std::int32_t k, const float* a,
                               const float* b, float* c) {
    constexpr std::int32_t cached = 393216 / sizeof(float), deepest = cached / 8;
    if (n <= 0 || m <= 0 || k <= 0 || k > deepest) return;

    // So many rows that their weights stay in the cache while all columns pass.
    const std::int32_t block = cached / k / 8 * 8, groups = n / 4 * 4;
    std::int32_t left = m;
    while (left >= 8) {
        const std::int32_t rows = left < block ? left / 8 * 8 : block;
        lite_sgemm_compute_block_4x8x2_arm64(groups, rows, k, a, b, c, m);
        for (std::int32_t row = 0; row < rows; row += 8, a += 8 * k, c += 8)
            multiply_panel(whole_panel, groups, n, k, a, b, c, m);
        left -= rows;
    }
    for (const Panel& panel : small_panels)
        if (left & panel.rows) {
            multiply_panel(panel, 0, n, k, a, b, c, m);
            a += panel.rows * k;
            c += panel.rows;
        }
}

float bmVectorDotCore(const float* a, const float* b, std::uint32_t n) {
    const std::uint32_t whole = n / 4 * 4;
    float rest = 0;
    for (std::uint32_t i = whole; i < n; ++i)
        rest += a[i] * b[i];
    return blaslite::dot(static_cast<int>(whole), a, b) + rest;
}
