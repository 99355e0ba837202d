#include "chip/devices/encoder/coding/hevc_coder.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <limits>

namespace chip::video {
namespace {

// Every second line, halved in length, is the transform of four samples.
constexpr int cosines[8][8] = {
    {64, 64, 64, 64, 64, 64, 64, 64},     {89, 75, 50, 18, -18, -50, -75, -89},
    {83, 36, -36, -83, -83, -36, 36, 83}, {75, -18, -89, -50, 50, 89, 18, -75},
    {64, -64, -64, 64, 64, -64, -64, 64}, {50, -89, 18, 75, -75, -18, 89, -50},
    {36, -83, 83, -36, -36, 83, -83, 36}, {18, -50, 75, -89, 89, -75, 50, -18}};

int clip_16_bits(std::int64_t value) {
    return static_cast<int>(std::clamp<std::int64_t>(value, -32768, 32767));
}

// Transforms the columns and lays them down as lines: done twice, that is the whole transform.
template <int side, bool inverse>
std::array<int, side * side> transform_columns(const std::array<int, side * side>& in, int shift) {
    std::array<int, side * side> out;
    for (int column = 0; column < side; ++column) {
        std::array<int, side> sums{};
        for (int line = 0; line < side; ++line) {
            const int value = in[side * line + column];
            if (value == 0) continue;
            for (int i = 0; i < side; ++i)
                sums[i] +=
                    value * (inverse ? cosines[line * 8 / side][i] : cosines[i * 8 / side][line]);
        }
        for (int i = 0; i < side; ++i)
            out[side * column + i] = clip_16_bits((sums[i] + (1 << (shift - 1))) >> shift);
    }
    return out;
}

void predict_hevc_dc(Samples& picture, int unit, int plane, const Surroundings& around) {
    const int side = Samples::side(plane) / 2, x = unit % 2 * side, y = unit / 2 * side;
    const Samples* left = x > 0 ? &picture : around.left;
    const Samples* above = y > 0 ? &picture : around.above;
    const int before_x = (x > 0 ? side : 2 * side) - 1, before_y = (y > 0 ? side : 2 * side) - 1;

    // A missing edge repeats the nearest sample of the other one.
    const int substitute = left    ? left->at(plane, before_x, y)
                           : above ? above->at(plane, x, before_y)
                                   : 128;
    std::array<int, 8> column, line;
    int sum = side;
    for (int i = 0; i < side; ++i) {
        sum += column[i] = left ? left->at(plane, before_x, y + i) : substitute;
        sum += line[i] = above ? above->at(plane, x + i, before_y) : substitute;
    }
    const int mean = sum / (2 * side);
    for (int i = 0; i < side; ++i)
        std::fill_n(&picture.at(plane, x, y + i), side, mean);
    if (plane != 0) return;

    for (int i = 1; i < side; ++i) {
        picture.at(0, x + i, y) = clip_sample((line[i] + 3 * mean + 2) / 4);
        picture.at(0, x, y + i) = clip_sample((column[i] + 3 * mean + 2) / 4);
    }
    picture.at(0, x, y) = clip_sample((column[0] + 2 * mean + line[0] + 2) / 4);
}

void copy_unit(const Samples& from, Samples& to, int unit) {
    for (int plane = 0; plane < Samples::planes; ++plane) {
        const int side = Samples::side(plane) / 2, x = unit % 2 * side, y = unit / 2 * side;
        for (int i = 0; i < side; ++i)
            std::copy_n(&from.at(plane, x, y + i), side, &to.at(plane, x, y + i));
    }
}

} // namespace

int hevc_chroma_qp(int qp) {
    constexpr std::uint8_t from_30[] = {29, 30, 31, 32, 33, 33, 34, 34, 35, 35, 36, 36, 37, 37};
    qp = std::clamp(qp, 0, 57);
    return qp < 30 ? qp : qp < 44 ? from_30[qp - 30] : qp - 6;
}

HevcCoder::HevcCoder(const Settings& settings) : settings_(settings) {
    constexpr int factors[6] = {26214, 23302, 20560, 18396, 16384, 14564};
    constexpr int scales[6] = {40, 45, 51, 57, 64, 72};
    for (int plane = 0; plane < Samples::planes; ++plane) {
        const int qp = plane == 0
                           ? settings.qp
                           : hevc_chroma_qp(settings.qp + settings.chroma_qp_offsets[plane - 1]);
        for (const int inter : {0, 1}) {
            Quantiser& quantiser = quantisers_[inter][plane] = {};
            quantiser.shift = (plane == 0 ? 18 : 19) + qp / 6;
            quantiser.rounding = (1 << quantiser.shift) / (inter ? 6 : 3);
            for (std::size_t i = 0; i < level_count(plane); ++i) {
                const int weight = settings.scaling[inter][plane > 0][i];
                quantiser.factors[i] = factors[qp % 6] * 16 / weight;
                quantiser.scales[i] = scales[qp % 6] * weight << qp / 6;
            }
        }
    }

    const auto& references = settings.references;
    const auto add = [&](std::size_t first, std::size_t second) {
        Prediction prediction{.mode = Prediction::inter};
        for (const std::size_t i : {first, second}) {
            if (i != none && references[i].list == 0) prediction.l0 = references[i].index;
            if (i != none && references[i].list == 1) prediction.l1 = references[i].index;
        }
        candidates_.push_back({prediction, first, second});
    };
    for (std::size_t i = 0; i < references.size(); ++i)
        add(i, none);
    for (std::size_t i = 0; i < references.size(); ++i)
        for (std::size_t k = 0; k < references.size(); ++k)
            if (references[i].list < references[k].list) add(i, k);
}

Samples HevcCoder::predict(const Candidate& candidate, const Surroundings& around) const {
    // One reference gives the same as two equal ones.
    const std::size_t other = candidate.second == none ? candidate.first : candidate.second;
    const Reference &a = settings_.references[candidate.first], &b = settings_.references[other];
    return mix(*around.references[candidate.first], a, *around.references[other], b,
               settings_.weight_shifts);
}

void HevcCoder::code(const Samples& source, const Surroundings& around, Symbols& symbols,
                     Samples& reconstruction, Statistics& statistics) const {
    const auto cost_of = [&](const Samples& prediction, int unit) {
        return satd(source, prediction, unit % 2 * 8, unit / 2 * 8, 8);
    };
    Samples best_inter{};
    std::array<std::uint32_t, 4> inter_costs;
    inter_costs.fill(std::numeric_limits<std::uint32_t>::max());
    for (const Candidate& candidate : candidates_) {
        const Samples prediction = predict(candidate, around);
        for (int unit = 0; unit < 4; ++unit) {
            const std::uint32_t cost = cost_of(prediction, unit);
            if (cost >= inter_costs[unit]) continue;
            inter_costs[unit] = cost;
            symbols.units[unit] = candidate.prediction;
            copy_unit(prediction, best_inter, unit);
        }
    }

    for (int unit = 0; unit < 4; ++unit) {
        for (int plane = 0; plane < Samples::planes; ++plane)
            predict_hevc_dc(reconstruction, unit, plane, around);
        const std::uint32_t intra_cost = cost_of(reconstruction, unit);
        statistics.best_intra_satd += intra_cost;
        if (!candidates_.empty()) statistics.best_inter_satd += inter_costs[unit];

        const bool intra =
            candidates_.empty() || (settings_.intra && intra_cost < inter_costs[unit]);
        if (intra) symbols.units[unit] = {};
        if (!intra) copy_unit(best_inter, reconstruction, unit);
        code_block<8>(unit, 0, source, reconstruction, symbols);
        code_block<4>(unit, 1, source, reconstruction, symbols);
        code_block<4>(unit, 2, source, reconstruction, symbols);

        bool has_residual = false;
        for (int plane = 0; plane < Samples::planes; ++plane)
            has_residual |= any({&symbols.levels[first_level(unit, plane)], level_count(plane)});
        statistics.count(intra, !intra && !has_residual, intra ? intra_cost : inter_costs[unit]);
    }
}

template <int side>
void HevcCoder::code_block(int unit, int plane, const Samples& source, Samples& picture,
                           Symbols& symbols) const {
    constexpr int log2_side = std::countr_zero(unsigned{side});
    const Quantiser& quantiser = quantisers_[!symbols.units[unit].is_intra()][plane];
    const std::uint8_t* wanted = &source.at(plane, unit % 2 * side, unit / 2 * side);
    std::uint8_t* samples = &picture.at(plane, unit % 2 * side, unit / 2 * side);
    const auto place = [](int i) { return i / side * 2 * side + i % side; };

    std::array<int, side * side> block;
    for (int i = 0; i < side * side; ++i)
        block[i] = wanted[place(i)] - samples[place(i)];
    block = transform_columns<side, false>(block, log2_side - 1);
    block = transform_columns<side, false>(block, log2_side + 6);

    const std::span levels(&symbols.levels[first_level(unit, plane)], block.size());
    for (int i = 0; i < side * side; ++i) {
        const std::int64_t size =
            (std::int64_t{std::abs(block[i])} * quantiser.factors[i] + quantiser.rounding) >>
            quantiser.shift;
        levels[i] = static_cast<std::int16_t>(clip_16_bits(block[i] < 0 ? -size : size));
        block[i] = clip_16_bits((std::int64_t{levels[i]} * quantiser.scales[i] + 4 * side) >>
                                (log2_side + 3));
    }
    if (!any(levels)) return;

    block = transform_columns<side, true>(transform_columns<side, true>(block, 7), 12);
    for (int i = 0; i < side * side; ++i)
        samples[place(i)] = clip_sample(samples[place(i)] + block[i]);
}

} // namespace chip::video
