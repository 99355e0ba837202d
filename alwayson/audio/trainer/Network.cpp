#include "alwayson/audio/trainer/Network.h"
#include "alwayson/audio/trainer/match.h"
#include "alwayson/audio/trainer/side_by_side.h"

#include <cstdio>
#include <numbers>

namespace trainer {
namespace {

struct Stage {
    int epochs;
    std::size_t batches;       ///< in a quarter of an epoch
    std::size_t groups, takes; ///< in a batch; groups of frames
    double rate;
};
constexpr Stage frame_by_frame{
    .epochs = 24, .batches = 312, .groups = 8, .takes = 0, .rate = 0.001};
/// Without frames among them the network would call silence the phrase's end, and the detector's
/// hold-off would last. With few of them it would find the phrase's start too late.
constexpr Stage whole_takes{.epochs = 12, .batches = 200, .groups = 4, .takes = 32, .rate = 0.0005};
constexpr int rounds = 3; ///< of whole takes

constexpr double colouring = 0.35; ///< in the features' deviations

/// Moves the borders between a phrase's states to where the network hears them. A state keeps the
/// frames of one step of the decoder at least.
void realign(Corpus& corpus, const Corpus::Range& range, const Network& network) {
    constexpr std::size_t shortest = frame_skip + 1;
    const std::size_t length = range.end - range.first;
    if (length < states * shortest) return;
    std::vector<std::array<float, states>> sums(length + 1); // of the frames before each
    for (std::size_t t = 0; t < length; ++t) {
        const std::array<Input, 1> x{corpus.around(range.first + t)};
        const auto p = Network::softmax(network.scores(x)[0]);
        for (std::size_t s = 0; s < states; ++s)
            sums[t + 1][s] = sums[t][s] + std::log(p[s]);
    }
    struct Way {
        float score = -INFINITY;
        std::size_t from = 0;
    };
    std::vector<std::array<Way, states + 1>> best(length + 1); // so many states in so many frames
    best[0][0].score = 0;
    for (std::size_t s = 0; s < states; ++s)
        for (std::size_t end = shortest; end <= length; ++end)
            for (std::size_t from = 0; from + shortest <= end; ++from) {
                const float score = best[from][s].score + sums[end][s] - sums[from][s];
                if (score > best[end][s + 1].score) best[end][s + 1] = {score, from};
            }
    for (std::size_t s = states, end = length; s > 0; end = best[end][s--].from)
        std::fill(&corpus.labels[range.first + best[end][s].from],
                  &corpus.labels[range.first + end], s - 1);
}

/// Every voice and every microphone colours the spectrum in its own way, and there are more of them
/// than have spoken here.
class Colour {
  public:
    explicit Colour(Random& random) {
        for (float& offset : offsets_)
            offset = colouring * random.normal();
    }
    Input operator()(Input x) const {
        for (std::size_t i = 0; i < inputs; ++i)
            x[i] += offsets_[i % cepstra];
        return x;
    }

  private:
    std::array<float, cepstra> offsets_;
};

/// Learns from a group of frames, and answers their mean cross entropy.
float learn_frames(Network& network, const Corpus& corpus, Random& random) {
    std::array<Input, group> x;
    std::array<std::uint8_t, group> labels;
    for (std::size_t i = 0; i < group; ++i) {
        const std::size_t frame = stacked + random.below(corpus.labels.size() - 2 * stacked);
        x[i] = Colour(random)(corpus.around(frame));
        labels[i] = corpus.labels[frame];
    }
    float loss = 0;
    network.learn(x, [&](auto& scores) {
        for (std::size_t i = 0; i < group; ++i) {
            scores[i] = Network::softmax(scores[i]);
            loss -= std::log(scores[i][labels[i]]) / group;
            scores[i][labels[i]] -= 1;
        }
    });
    return loss;
}

/// What the detector makes of a take in some colour.
struct Hearing {
    Hearing(const Network& network, const Corpus& corpus, const Corpus::Range& frames,
            Random& random) {
        const Colour colour(random);
        const std::size_t end = frames.end - stacked / 2;
        std::size_t at = frames.first + stacked / 2 + random.below(frame_skip + 1);
        while (at < end) {
            std::array<Input, group>& some = inputs_of_steps.emplace_back();
            std::size_t count = 0;
            for (; count < group && at < end; at += frame_skip + 1)
                some[count++] = colour(corpus.around(at));
            const auto scores = network.scores(some);
            steps.insert(steps.end(), scores.begin(), scores.begin() + count);
        }
    }

    std::vector<std::array<Input, group>> inputs_of_steps;
    std::vector<Network::Scores> steps;
};

/// Learns what the detector should make of a take: a phrase's score belongs above the middle, that
/// of other words below it.
void learn_take(Network& network, const Corpus& corpus, std::span<const nde::StateEntry> keyword,
                Random& random) {
    constexpr float middle = -4, steepness = 1.5f;
    // Of a phrase, a near miss and a sentence: a false trigger is the worst, but "Hey Alex" may.
    constexpr float weights[] = {4, 1, 40};

    const auto& [frames, said] = random.pick(corpus.takes);
    const Hearing heard(network, corpus, frames, random);
    const Match match = best_match(heard.steps, keyword);
    const float wrong = said == Said::phrase ? middle - match.score : match.score - middle;
    const float error = weights[static_cast<int>(said)] / (1 + std::exp(-steepness * wrong)) /
                        match.outputs.size() * (said == Said::phrase ? -1 : 1);
    // A step scores with its output's distance from the largest.
    const std::size_t last = match.first + match.outputs.size();
    for (std::size_t i = match.first / group; i * group < last; ++i)
        network.learn(heard.inputs_of_steps[i], [&](auto& scores) {
            for (std::size_t j = 0; j < group; ++j) {
                const std::size_t step = i * group + j;
                const auto largest = std::ranges::max_element(scores[j]) - scores[j].begin();
                scores[j] = {};
                if (step < match.first || step >= last) continue;
                scores[j][match.outputs[step - match.first]] += error;
                scores[j][largest] -= error;
            }
        });
}

/// Learns from some batches, and answers the mean cross entropy of their frames. `progress` is that
/// of the whole stage.
float learn(Network& network, const Corpus& corpus, const Stage& stage, Random random,
            double progress) {
    const std::vector<nde::StateEntry> keyword = corpus.keyword();
    float loss = 0;
    for (std::size_t i = 0; i < stage.batches; ++i) {
        for (std::size_t j = 0; j < stage.groups; ++j)
            loss += learn_frames(network, corpus, random) / (stage.groups * stage.batches);
        for (std::size_t j = 0; j < stage.takes; ++j)
            learn_take(network, corpus, keyword, random);
        network.update(std::min(progress * 100, 1.0) * stage.rate *
                       (1 + std::cos(std::numbers::pi * progress)));
    }
    return loss;
}

/// Copies of the network learn side by side, and meet at their mean four times an epoch.
void train(Network& network, Corpus& corpus, const Stage& stage, Random& random) {
    constexpr int meetings = 4;
    for (int epoch = 0; epoch < stage.epochs; ++epoch) {
        std::array<float, workers> losses{};
        for (int meeting = 0; meeting < meetings; ++meeting) {
            std::vector<Network> copies(workers, network);
            const std::uint64_t seed = random.below(1 << 30);
            const double progress =
                (epoch + static_cast<double>(meeting) / meetings) / stage.epochs;
            side_by_side([&](std::size_t worker) {
                losses[worker] +=
                    learn(copies[worker], corpus, stage, Random(seed + worker), progress);
            });
            network.average(copies);
        }
        std::printf("epoch %2d: cross entropy %.4f\n", epoch + 1,
                    std::accumulate(losses.begin(), losses.end(), 0.0f) / workers / meetings);
        if (stage.takes == 0 && epoch % 3 == 0 && epoch < stage.epochs / 2)
            side_by_side([&](std::size_t worker) {
                for (std::size_t i = worker; i < corpus.phrases.size(); i += workers)
                    realign(corpus, corpus.phrases[i], network);
            });
    }
}

/// Most sentences are nothing like the phrase. The others come up more often without them.
void forget_easy_sentences(Corpus& corpus, const Network& network, Random& random) {
    constexpr float easy = -7;
    const std::vector<nde::StateEntry> keyword = corpus.keyword();
    std::erase_if(corpus.takes, [&](const Corpus::Heard& take) {
        if (take.said != Said::sentence) return false;
        const Hearing heard(network, corpus, take.frames, random);
        return best_match(heard.steps, keyword).score < easy;
    });
}

} // namespace

void train(Network& network, Corpus& corpus, Random& random) {
    train(network, corpus, frame_by_frame, random);
    for (int round = 0; round < rounds; ++round) {
        if (round > 0) forget_easy_sentences(corpus, network, random);
        train(network, corpus, whole_takes, random);
    }
}

} // namespace trainer
