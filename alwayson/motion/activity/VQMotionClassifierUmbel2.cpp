/*
 * Turns a feature vector into one motion class by Bayes' rule. likelihoods() keeps no state; its
 * result goes to classify(), which multiplies it by the priors left from the last call,
 * normalises, and lets decide() accept or refuse the winner. An accepted result becomes the next
 * priors, while a refused one puts them back to uniform, so evidence builds up only over clear
 * passes.
 */
#include "alwayson/motion/activity/VQMotionClassifierUmbel2.h"

#include <numeric>
#include <utility>

using Classifier = VQMotionClassifierUmbel2;

Classifier::PerClass Classifier::likelihoods(const VQClassifierModel& model,
                                             const VQFeatures& features) {
    const auto product = [](const auto& a, const auto& b) {
        return std::inner_product(a.begin(), a.end(), b.begin(), 0.f);
    };
    VQClassifierModel::Point point, way;
    for (std::size_t i = 0; i < point.size(); ++i)
        point[i] = product(model.projection[i], features);

    PerClass result;
    for (std::size_t k = 0; k < classes.size(); ++k) {
        std::ranges::transform(point, model.gaussians[k].mean, way.begin(), std::minus{});
        float distance = 0;
        for (std::size_t i = 0; i < way.size(); ++i)
            distance += way[i] * product(model.gaussians[k].precision[i], way);
        // The distance is a squared Mahalanobis distance: at the mean the factor is 1, and at a
        // distance of 2 it is e^-1, about 0.37.
        result[k] = classes[k].constant * std::exp(-std::fabs(distance) / 2);
    }
    return result;
}

std::uint32_t Classifier::classify(const PerClass& likelihoods, std::uint64_t now) {
    constexpr std::uint64_t memory = 12'800'000; // five passes; then the past counts less and less
    const std::uint64_t pause = vq::age(now, std::exchange(fUpdatedAt, now));
    if (pause > memory) {
        // A pause of 140.8 s exceeds the memory by 128 s, so kept is e^-1 and the rest is filled
        // from the uniform prior.
        const float kept = std::exp(-vq::seconds_in((pause - memory) / 128));
        for (float& prior : fPriors)
            prior = kept * prior + (1 - kept) * model_prior;
    }
    PerClass posteriors;
    std::ranges::transform(fPriors, likelihoods, posteriors.begin(), std::multiplies{});
    const float sum = std::accumulate(posteriors.begin(), posteriors.end(), 0.f);
    // Negated so that a NaN sum also resets the filter instead of spreading into the priors.
    if (!(sum >= 1e-40f)) {
        reset();
        return 0;
    }
    for (float& posterior : posteriors)
        posterior /= sum;

    const std::uint32_t code = decide(posteriors);
    if (code == 0) {
        reset();
        return 0;
    }
    // No class may become impossible for good.
    constexpr float certainty = 0.9999999f;
    fPriors = posteriors;
    if (std::ranges::max(posteriors) > certainty)
        for (float& prior : fPriors)
            prior = certainty * prior + 1e-7f * model_prior;
    return code;
}

std::uint32_t Classifier::decide(const PerClass& posteriors) {
    std::array<std::size_t, classes.size()> ranks;
    std::iota(ranks.begin(), ranks.end(), 0);
    VQ_sort(ranks, [&](std::size_t k) { return -posteriors[k]; });
    const Class &best = classes[ranks[0]], &second = classes[ranks[1]];
    if (posteriors[ranks[0]] > best.threshold) return best.code;
    // Say the best has 0.45 and the second 0.35: 0.45 misses a threshold of 0.5, but with the
    // right groups the sum of 0.8 is enough.
    const bool are_close = (second.code & vq::word::vehicle_group) &&
                           (best.code & (vq::word::vehicle_group | vq::word::pedestrian_group));
    return are_close && posteriors[ranks[0]] + posteriors[ranks[1]] > 0.75f ? best.code : 0;
}
