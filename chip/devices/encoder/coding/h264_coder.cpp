#include "chip/devices/encoder/coding/h264_coder.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace chip::video {
namespace {

constexpr std::uint8_t zigzag[16] = {0, 1, 4, 8, 5, 2, 3, 6, 9, 12, 13, 10, 7, 11, 14, 15};
constexpr int largest_level = 2063; // that CAVLC can code in every profile

template <typename Pass>
void lines_then_columns(std::array<int, 16>& block, Pass pass) {
    for (int i = 0; i < 16; i += 4)
        pass(block[i], block[i + 1], block[i + 2], block[i + 3]);
    for (int i = 0; i < 4; ++i)
        pass(block[i], block[i + 4], block[i + 8], block[i + 12]);
}

void forward_4x4(std::array<int, 16>& block) {
    lines_then_columns(block, [](int& a, int& b, int& c, int& d) {
        const int outer = a + d, inner = b + c, outer_gap = a - d, inner_gap = b - c;
        a = outer + inner;
        b = 2 * outer_gap + inner_gap;
        c = outer - inner;
        d = outer_gap - 2 * inner_gap;
    });
}

void inverse_4x4(std::array<int, 16>& block) {
    lines_then_columns(block, [](int& a, int& b, int& c, int& d) {
        const int even = a + c, even_gap = a - c, odd = b + (d >> 1), odd_gap = (b >> 1) - d;
        a = even + odd;
        b = even_gap + odd_gap;
        c = even_gap - odd_gap;
        d = even - odd;
    });
}

// Fills a square with the mean of the samples left of the macroblock and above it.
void fill_with_mean(Samples& picture, int plane, int x, int y, int side, const Samples* left,
                    const Samples* above) {
    const int last = Samples::side(plane) - 1;
    const int count = side * ((left != nullptr) + (above != nullptr));
    int sum = count / 2;
    for (int i = 0; i < side; ++i)
        sum +=
            (left ? left->at(plane, last, y + i) : 0) + (above ? above->at(plane, x + i, last) : 0);
    for (int i = 0; i < side; ++i)
        std::fill_n(&picture.at(plane, x, y + i), side, count ? sum / count : 128);
}

void predict_h264_dc(Samples& picture, const Samples* left, const Samples* above) {
    fill_with_mean(picture, 0, 0, 0, 16, left, above);
    for (const int plane : {1, 2}) {
        // Blocks that touch one edge only prefer that edge.
        fill_with_mean(picture, plane, 0, 0, 4, left, above);
        fill_with_mean(picture, plane, 4, 0, 4, above ? nullptr : left, above);
        fill_with_mean(picture, plane, 0, 4, 4, left, left ? nullptr : above);
        fill_with_mean(picture, plane, 4, 4, 4, left, above);
    }
}

} // namespace

int h264_chroma_qp(int qp) {
    constexpr std::uint8_t from_30[] = {29, 30, 31, 32, 32, 33, 34, 34, 35, 35, 36,
                                        36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39};
    qp = std::clamp(qp, 0, 51);
    return qp < 30 ? qp : from_30[qp - 30];
}

H264Coder::Quantiser::Quantiser(int qp, const Weights& weights, bool intra)
    : octave_(qp / 6), rounding_((1 << (15 + qp / 6)) / (intra ? 3 : 6)) {
    // For positions with two even, one even and no even coordinates.
    constexpr int factors[6][3] = {{13107, 8066, 5243}, {11916, 7490, 4660}, {10082, 6554, 4194},
                                   {9362, 5825, 3647},  {8192, 5243, 3355},  {7282, 4559, 2893}};
    constexpr int scales[6][3] = {{10, 13, 16}, {11, 14, 18}, {13, 16, 20},
                                  {14, 18, 23}, {16, 20, 25}, {18, 23, 29}};
    for (int i = 0; i < 16; ++i) {
        const int odd = i % 2 + i / 4 % 2;
        factors_[i] = factors[qp % 6][odd] * 16 / weights[i];
        scales_[i] = scales[qp % 6][odd] * weights[i];
    }
}

std::int16_t H264Coder::Quantiser::level(int coefficient, int position, int extra_shift) const {
    const std::int64_t scaled =
        std::int64_t{std::abs(coefficient)} * factors_[position] + (rounding_ << extra_shift);
    const auto size = std::min<std::int64_t>(scaled >> (15 + octave_ + extra_shift), largest_level);
    return static_cast<std::int16_t>(coefficient < 0 ? -size : size);
}

int H264Coder::Quantiser::coefficient(int level, int position, int shift) const {
    return (level * scales_[position] * (1 << octave_) + (1 << (shift - 1))) >> shift;
}

H264Coder::H264Coder(const Settings& settings) : settings_(settings) {
    for (int plane = 0; plane < Samples::planes; ++plane) {
        const int qp = plane == 0
                           ? settings.qp
                           : h264_chroma_qp(settings.qp + settings.chroma_qp_offsets[plane - 1]);
        for (const int inter : {0, 1})
            quantisers_[inter][plane] = {qp, settings.scaling[inter][plane], !inter};
    }
}

void H264Coder::code(const Samples& source, const Surroundings& around, Symbols& symbols,
                     Samples& reconstruction, Statistics& statistics) const {
    predict_h264_dc(reconstruction, around.left, around.above);
    const std::uint32_t intra_cost = satd(source, reconstruction, 0, 0, 16);
    std::uint32_t inter_cost = std::numeric_limits<std::uint32_t>::max();
    std::size_t best = 0;
    Samples best_inter;
    for (std::size_t i = 0; i < around.references.size(); ++i) {
        const Samples& picture = *around.references[i];
        const Reference& reference = settings_.references[i];
        const Samples prediction =
            mix(picture, reference, picture, reference, settings_.weight_shifts);
        if (const auto cost = satd(source, prediction, 0, 0, 16); cost < inter_cost) {
            inter_cost = cost;
            best = i;
            best_inter = prediction;
        }
    }
    statistics.best_intra_satd += intra_cost;
    if (!around.references.empty()) statistics.best_inter_satd += inter_cost;

    const bool intra = around.references.empty() || (settings_.intra && intra_cost < inter_cost);
    Prediction& unit = symbols.units[0] = {};
    if (intra && !settings_.intra) {
        unit.mode = Prediction::pcm;
        reconstruction = source;
        std::ranges::copy(source.all, symbols.levels.begin());
        return statistics.count(true, false, intra_cost);
    }
    if (!intra) {
        const Reference& reference = settings_.references[best];
        unit.mode = Prediction::inter;
        if (reference.list == 0) unit.l0 = reference.index;
        if (reference.list == 1) unit.l1 = reference.index;
        reconstruction = best_inter;
    }
    for (int plane = 0; plane < Samples::planes; ++plane)
        code_plane(plane, intra, source, reconstruction, &symbols.levels[Samples::start(plane)]);
    if (settings_.kind == SliceKind::p && settings_.skip && unit.l0 == 0 && !any(symbols.levels))
        unit.mode = Prediction::skip;
    statistics.count(intra, unit.mode == Prediction::skip, intra ? intra_cost : inter_cost);
}

void H264Coder::code_plane(int plane, bool intra, const Samples& source, Samples& picture,
                           std::int16_t* levels) const {
    const Quantiser& quantiser = quantisers_[!intra][plane];
    const bool dc_apart = intra || plane > 0;
    const int side = Samples::side(plane);
    std::array<Block, 16> storage;
    const std::span blocks(storage.data(), plane == 0 ? 16 : 4);

    for (int n = 0; Block & block : blocks) {
        const std::uint8_t* wanted = &source.at(plane, 4 * block_x(n), 4 * block_y(n));
        const std::uint8_t* predicted = &picture.at(plane, 4 * block_x(n), 4 * block_y(n));
        for (int i = 0; i < 16; ++i)
            block[i] = wanted[i / 4 * side + i % 4] - predicted[i / 4 * side + i % 4];
        forward_4x4(block);
        for (int i = dc_apart; i < 16; ++i) {
            const int level = levels[16 * n + i] = quantiser.level(block[zigzag[i]], zigzag[i]);
            block[zigzag[i]] = level ? quantiser.coefficient(level, zigzag[i]) : 0;
        }
        ++n;
    }
    if (dc_apart) (plane == 0 ? code_luma_dc : code_chroma_dc)(quantiser, blocks, levels);

    for (int n = 0; Block & block : blocks) {
        std::uint8_t* samples = &picture.at(plane, 4 * block_x(n), 4 * block_y(n));
        ++n;
        if (block == Block{}) continue;
        inverse_4x4(block);
        for (int i = 0; i < 16; ++i) {
            std::uint8_t& sample = samples[i / 4 * side + i % 4];
            sample = clip_sample(sample + ((block[i] + 32) >> 6));
        }
    }
}

void H264Coder::code_luma_dc(const Quantiser& quantiser, std::span<Block> blocks,
                             std::int16_t* levels) {
    Block dc;
    for (int n = 0; n < 16; ++n)
        dc[4 * block_y(n) + block_x(n)] = blocks[n][0];
    hadamard(dc);
    for (int i = 0; i < 16; ++i)
        dc[zigzag[i]] = levels[16 * i] = quantiser.level(dc[zigzag[i]], 0, 2);
    hadamard(dc);
    for (int n = 0; n < 16; ++n)
        blocks[n][0] = quantiser.coefficient(dc[4 * block_y(n) + block_x(n)], 0, 6);
}

void H264Coder::code_chroma_dc(const Quantiser& quantiser, std::span<Block> blocks,
                               std::int16_t* levels) {
    const auto transform = [](int a, int b, int c, int d) {
        return std::array{a + b + c + d, a - b + c - d, a + b - c - d, a - b - c + d};
    };
    auto dc = transform(blocks[0][0], blocks[1][0], blocks[2][0], blocks[3][0]);
    for (int i = 0; i < 4; ++i)
        levels[16 * i] = quantiser.level(dc[i], 0, 1);
    dc = transform(levels[0], levels[16], levels[32], levels[48]);
    for (int i = 0; i < 4; ++i)
        blocks[i][0] = quantiser.chroma_dc(dc[i]);
}

} // namespace chip::video
