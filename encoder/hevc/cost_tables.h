#pragma once

#include "encoder/hevc/quantisation_matrices.h"
#include "encoder/ratecontrol/qscale.h"

#include <algorithm>
#include <array>
#include <cstdint>

// What bits cost in the H.265 pipe's decisions, by QP, and the weights of its quantisers. All of it
// is worked out by the compiler.
namespace hevc_cost {

/// In sixteenths: for squared differences, and its root for absolute ones.
struct Lambda {
    std::uint32_t squared;
    std::uint32_t absolute;
};
using LambdaRow = std::array<Lambda, 64>;

constexpr LambdaRow lambdaRow(double factor) {
    double root = 1;
    for (int step = 0; step < 8; ++step)
        root = (root + factor / root) / 2;
    LambdaRow row = {};
    for (std::uint32_t qp = 0; qp < row.size(); ++qp) {
        const std::uint32_t n = std::max(qp, 12u) - 12;
        row[qp] = {std::min(static_cast<std::uint32_t>(16 * factor * sixthPower(2 * n)), 0xFFFFFu),
                   static_cast<std::uint32_t>(16 * root * sixthPower(n))};
    }
    return row;
}

/// Mode decision's, for I, P and B slices. The loop filters take the first row.
inline constexpr LambdaRow kDecisionLambdas[] = {lambdaRow(0.57), lambdaRow(0.66), lambdaRow(0.73)};
/// Reconstruction's, for I slices and for the others. Placeholders: nobody has tuned them.
inline constexpr const LambdaRow* kReconstructionLambdas[] = {kDecisionLambdas, kDecisionLambdas};

inline std::uint32_t searchScale(std::uint32_t qp) {
    static constexpr auto scales = [] {
        std::array<std::uint8_t, 40> all = {};
        for (std::uint32_t n = 0; n < all.size(); ++n)
            all[n] = static_cast<std::uint8_t>(sixthPower(n) + 0.5);
        return all;
    }();
    return scales[std::clamp(qp, 12u, 51u) - 12];
}

/// A weight with its reciprocal, which spares the hardware a division.
constexpr std::uint32_t weightWord(std::uint32_t weight) {
    return (weight & 0xFF) | (weight ? 65536 / weight & 0x3FFF : 0) << 16;
}

/// Line by line; intra, then inter.
struct ScalingWeights {
    std::array<std::uint32_t, 16> small[2];
    std::array<std::uint32_t, 64> large[2];
};

template <std::uint32_t Size>
constexpr auto weightWords(const std::uint8_t (&matrix)[Size][Size]) {
    std::array<std::uint32_t, Size* Size> words = {};
    for (std::uint32_t i = 0; i < words.size(); ++i)
        words[i] = weightWord(matrix[i / Size][i % Size]);
    return words;
}

template <std::uint32_t Size>
constexpr auto flatWords() {
    std::array<std::uint32_t, Size* Size> words = {};
    words.fill(weightWord(16));
    return words;
}

/// By a picture's scalingWeightMode. Null for a mode that leaves the client's weights as they are.
inline const ScalingWeights* scalingWeights(std::uint32_t mode) {
    static constexpr ScalingWeights modes[] = {
        {{flatWords<4>(), flatWords<4>()}, {flatWords<8>(), flatWords<8>()}},
        {{flatWords<4>(), flatWords<4>()},
         {weightWords(kDefaultIntraMatrix8x8), weightWords(kDefaultInterMatrix8x8)}},
        {{weightWords(kIntraMatrix4x4), weightWords(kInterMatrix4x4)},
         {weightWords(kIntraMatrix8x8), weightWords(kInterMatrix8x8)}},
    };
    if (mode == 8 || mode == 9) return &modes[0]; // placeholders: nobody has tuned them
    return mode < std::size(modes) ? &modes[mode] : nullptr;
}

} // namespace hevc_cost
