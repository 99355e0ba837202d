#pragma once
// Finds the phrase in a network's outputs as the firmware's decoder does, and which way it took.

#include "alwayson/audio/keyword/blob_wire.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <vector>

namespace trainer {

struct Match {
    float score = -INFINITY;            ///< of a step, as the detector reports it
    std::size_t first = 0;              ///< step
    std::vector<std::uint32_t> outputs; ///< that the phrase's states take, from the first step on
};

template <std::size_t Outputs>
Match best_match(const std::vector<std::array<float, Outputs>>& steps,
                 std::span<const nde::StateEntry> keyword) {
    struct Path {
        float score = -INFINITY;
        std::size_t length = 0;
    };
    std::vector<Path> paths(keyword.size() + 1); // the first is the filler's, the reference
    paths[0].score = 0;
    std::vector<std::vector<bool>> entered(steps.size(), std::vector<bool>(keyword.size()));
    const auto stay = [&](std::size_t s) { return std::log(1 - 1 / keyword[s].duration); };
    const auto leave = [&](std::size_t s) { return -std::log(keyword[s].duration); };

    Match best;
    std::size_t end = 0, length = 0;
    for (std::size_t t = 0; t < steps.size(); ++t) {
        const float largest = std::ranges::max(steps[t]);
        for (std::size_t s = keyword.size(); s-- > 0;) {
            Path entering = paths[s], &path = paths[s + 1];
            if (s > 0) entering.score += leave(s - 1);
            path.score += stay(s);
            entered[t][s] = !(path.score > entering.score);
            if (entered[t][s]) path = entering;
            path.score += steps[t][keyword[s].output] - largest;
            ++path.length;
        }
        const Path& last = paths.back();
        const float score = (last.score + leave(keyword.size() - 1)) / last.length;
        if (score > best.score) best.score = score, end = t + 1, length = last.length;
    }

    best.first = end - length;
    best.outputs.resize(length);
    for (std::size_t t = end, s = keyword.size() - 1; t-- > best.first;) {
        best.outputs[t - best.first] = keyword[s].output;
        if (entered[t][s] && s > 0) --s;
    }
    return best;
}

} // namespace trainer
