// keyword-trainer SPEECH-FOLDER BLOB: trains the keyword model and writes its blob.
//
// The phrase is cut into twelve states. A network learns to tell them from each other and from all
// other sound, on the features of the firmware's own front end. The threshold then comes from the
// firmware's own detector, on speech that the network hasn't heard.

#include "alwayson/audio/keyword/FrontEnd.h"
#include "alwayson/audio/keyword/MeanNormaliser.h"
#include "alwayson/audio/trainer/Dense.h"
#include "alwayson/audio/trainer/Detector.h"
#include "alwayson/audio/trainer/Studio.h"

#include <cstdio>
#include <fstream>
#include <future>
#include <memory>
#include <numbers>

namespace trainer {
namespace {

constexpr std::uint32_t cepstra = 13;
/// The network sees every second of the frames around one.
constexpr std::uint32_t stacked = 25, stride = 2, inputs = cepstra * ((stacked + 1) / stride);
constexpr std::size_t hidden = 64;
constexpr std::size_t states = 12, classes = states + 1, filler = states;
constexpr std::size_t shift = 160, frame_middle = 200; ///< samples
constexpr std::uint32_t frame_skip = 2;
/// The deviations of a feature, and the range of a hidden unit, that fit into a byte.
constexpr float input_span = 8, hidden_span = 6;

constexpr nde::FrontEndParameters front_end{.usePower = 1, .lowFreq = 60, .highFreq = 7600};
/// Takes out what a voice and a microphone always do to the spectrum.
constexpr nde::NormParameters normalisation{.window = 81};

constexpr int epochs = 48;
constexpr double colouring = 0.25; ///< in the features' deviations

constexpr std::size_t workers = 4;

/// However fast each of them is, the result is the same.
void side_by_side(const auto& work) {
    std::array<std::future<void>, workers> running;
    for (std::size_t worker = 0; worker < workers; ++worker)
        running[worker] = std::async(std::launch::async, work, worker);
    for (std::future<void>& each : running)
        each.get();
}

/// The features around a frame.
using Input = std::array<float, inputs>;
/// Examples that are learned from together, which is faster.
constexpr std::size_t group = 32;

/// All takes' frames, one after another.
struct Corpus {
    struct Range {
        std::size_t first, end;
    };
    std::vector<float> features;
    std::vector<std::uint8_t> labels;
    std::vector<Range> phrases;
    std::array<float, cepstra> mean{}, deviation{};

    void add(const Take& take) {
        Blob memory(BlobDescription::buffer_size);
        nde::Arena arena(memory);
        nde::FrontEnd stage;
        nde::MeanNormaliser normaliser;
        if (!stage.setup(front_end, sample_rate, arena) ||
            !normaliser.setup(normalisation, cepstra, arena))
            throw std::runtime_error("no front end");
        const std::size_t first = labels.size();
        for (std::size_t at = 0; at + shift <= take.samples.size(); at += shift)
            if (stage.feed({&take.samples[at], shift})) {
                const std::span<const float> frame = normaliser.normalise(stage.features());
                features.insert(features.end(), frame.begin(), frame.end());
            }
        labels.resize(features.size() / cepstra, filler);
        if (take.start == take.end) return;

        const auto frame = [&](std::size_t at) {
            return first + (at - frame_middle + shift / 2) / shift;
        };
        const Range range{frame(take.start), frame(take.end)};
        for (std::size_t i = range.first; i < range.end; ++i)
            labels[i] = (i - range.first) * states / (range.end - range.first);
        phrases.push_back(range);
    }

    void append(const Corpus& more) {
        for (const Range& range : more.phrases)
            phrases.push_back({labels.size() + range.first, labels.size() + range.end});
        features.insert(features.end(), more.features.begin(), more.features.end());
        labels.insert(labels.end(), more.labels.begin(), more.labels.end());
    }

    void normalise() {
        for (std::size_t c = 0; c < cepstra; ++c) {
            double sum = 0, squares = 0;
            for (std::size_t i = c; i < features.size(); i += cepstra)
                sum += features[i], squares += features[i] * features[i];
            mean[c] = sum / labels.size();
            deviation[c] = std::sqrt(squares / labels.size() - mean[c] * mean[c]);
            for (std::size_t i = c; i < features.size(); i += cepstra)
                features[i] = std::clamp((features[i] - mean[c]) / deviation[c], -input_span / 2,
                                         input_span / 2);
        }
    }

    Input around(std::size_t frame) const {
        Input x;
        const float* from = &features[(frame - stacked / 2) * cepstra];
        for (auto to = x.begin(); to != x.end(); from += stride * cepstra)
            to = std::copy_n(from, cepstra, to);
        return x;
    }
};

struct Network {
    using Hidden = std::array<float, hidden>;
    using Scores = std::array<float, classes>;

    explicit Network(Random& random) : first(random), second(random), last(random) {}

    template <std::size_t Count>
    static std::array<Hidden, Count> clipped(std::array<Hidden, Count> examples) {
        for (Hidden& values : examples)
            for (float& value : values)
                value = std::clamp(value, 0.0f, hidden_span);
        return examples;
    }
    template <std::size_t Count>
    static std::array<Hidden, Count> unless_clipped(std::array<Hidden, Count> errors,
                                                    const std::array<Hidden, Count>& examples) {
        for (std::size_t i = 0; i < Count; ++i)
            for (std::size_t j = 0; j < hidden; ++j)
                if (examples[i][j] <= 0 || examples[i][j] >= hidden_span) errors[i][j] = 0;
        return errors;
    }
    static Scores softmax(Scores values) {
        const float largest = std::ranges::max(values);
        float sum = 0;
        for (float& value : values)
            sum += value = std::exp(std::max(value - largest, -30.0f));
        for (float& value : values)
            value /= sum;
        return values;
    }

    Scores probabilities(const Input& x) const {
        return softmax(last.forward(
            clipped(second.forward(clipped(first.forward(std::array<Input, 1>{x})))))[0]);
    }

    /// Answers the sum of the cross entropies.
    float learn(const std::array<Input, group>& x, const std::array<std::uint8_t, group>& labels) {
        const auto a = clipped(first.forward(x)), b = clipped(second.forward(a));
        auto error = last.forward(b);
        float loss = 0;
        for (std::size_t i = 0; i < group; ++i) {
            error[i] = softmax(error[i]);
            loss -= std::log(error[i][labels[i]]);
            error[i][labels[i]] -= 1;
        }
        const auto error_b = unless_clipped(last.backward(error), b);
        last.learn(b, error);
        second.learn(a, error_b);
        first.learn(x, unless_clipped(second.backward(error_b), a));
        return loss;
    }
    void update(float rate) {
        constexpr float decay = 0.02f;
        first.update(rate, decay);
        second.update(rate, decay);
        last.update(rate, decay);
    }

    void average(const std::vector<Network>& all) {
        first.average(all, &Network::first);
        second.average(all, &Network::second);
        last.average(all, &Network::last);
    }

    Dense<inputs, hidden> first;
    Dense<hidden, hidden> second;
    Dense<hidden, classes> last;
};

/// Moves the borders between a phrase's states to where the network hears them. A state keeps the
/// frames of one step of the decoder at least.
void realign(Corpus& corpus, const Corpus::Range& range, const Network& network) {
    constexpr std::size_t shortest = frame_skip + 1;
    const std::size_t length = range.end - range.first;
    if (length < states * shortest) return;
    std::vector<std::array<float, states>> sums(length + 1); // of the frames before each
    for (std::size_t t = 0; t < length; ++t) {
        const auto p = network.probabilities(corpus.around(range.first + t));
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
Input recoloured(Input x, Random& random) {
    for (std::size_t c = 0; c < cepstra; ++c) {
        const float offset = colouring * random.normal();
        for (std::size_t i = c; i < inputs; i += cepstra)
            x[i] += offset;
    }
    return x;
}

/// Learns from some batches. `progress` is that of the whole training.
float learn(Network& network, const Corpus& corpus, Random random, double progress) {
    constexpr std::size_t groups = 8, batches = 312;
    float loss = 0;
    for (std::size_t i = 0; i < batches; ++i) {
        for (std::size_t j = 0; j < groups; ++j) {
            std::array<Input, group> x;
            std::array<std::uint8_t, group> labels;
            for (std::size_t k = 0; k < group; ++k) {
                const std::size_t frame =
                    stacked + random.below(corpus.labels.size() - 2 * stacked);
                x[k] = recoloured(corpus.around(frame), random);
                labels[k] = corpus.labels[frame];
            }
            loss += network.learn(x, labels) / (groups * group * batches);
        }
        network.update(std::min(progress * 100, 1.0) * 0.001 *
                       (1 + std::cos(std::numbers::pi * progress)));
    }
    return loss;
}

/// Copies of the network learn side by side, and meet at their mean four times an epoch.
void train(Network& network, Corpus& corpus, Random& random) {
    constexpr int meetings = 4;
    for (int epoch = 0; epoch < epochs; ++epoch) {
        std::array<float, workers> losses{};
        for (int meeting = 0; meeting < meetings; ++meeting) {
            std::vector<Network> copies(workers, network);
            const std::uint64_t seed = random.below(1 << 30);
            side_by_side([&](std::size_t worker) {
                losses[worker] += learn(copies[worker], corpus, Random(seed + worker),
                                        (epoch + static_cast<double>(meeting) / meetings) / epochs);
            });
            network.average(copies);
        }
        std::printf("epoch %2d: cross entropy %.4f\n", epoch + 1,
                    std::accumulate(losses.begin(), losses.end(), 0.0f) / workers / meetings);
        if (epoch % 3 == 0 && epoch < epochs / 2)
            side_by_side([&](std::size_t worker) {
                for (std::size_t i = worker; i < corpus.phrases.size(); i += workers)
                    realign(corpus, corpus.phrases[i], network);
            });
    }
}

BlobDescription describe(const Network& network, const Corpus& corpus) {
    std::vector<std::uint32_t> picks; // runs of the stacked frames' values, and an empty one
    for (std::uint32_t i = 0; i < stacked; i += stride)
        picks.insert(picks.end(), {i * std::uint32_t{cepstra}, cepstra});
    picks.insert(picks.end(), {0, 0});
    std::vector<float> into_range;
    for (std::size_t i = 0; i < inputs; ++i) {
        const float span = input_span * corpus.deviation[i % cepstra];
        into_range.insert(into_range.end(), {span / 2 - corpus.mean[i % cepstra], 1 / span});
    }
    std::vector<nde::StateEntry> keyword;
    for (std::uint32_t s = 0; s < states; ++s) {
        const float frames = std::ranges::count(corpus.labels, s);
        keyword.push_back({s, frames / corpus.phrases.size() / (frame_skip + 1)});
    }
    using enum nde::LayerKind;
    return {
        .model = {.latencyFrames = 0,
                  .frameSkip = frame_skip,
                  .threshold = INFINITY,
                  .holdOffSeconds = 1,
                  .normalises = 1},
        .frontEnd = front_end,
        .norm = normalisation,
        .network = {.inputs = cepstra * stacked, .stackedFrames = stacked},
        .layers = {{gather, inputs, bytes_of(picks)},
                   {shift_and_scale, inputs, bytes_of(into_range)},
                   {clip, inputs},
                   {quantised, hidden, network.first.quantised(0.5f, input_span, hidden_span)},
                   {clip, hidden},
                   {quantised, hidden, network.second.quantised(0, hidden_span, hidden_span)},
                   {clip, hidden},
                   {quantised_log_softmax, classes, network.last.quantised(0, hidden_span, 1)}},
        .models = {keyword},
    };
}

/// Halfway between the best of some hours' other speech and what all but a twentieth of the phrases
/// reach.
float choose_threshold(const BlobDescription& description, const Script& script, Studio studio) {
    Detector detector(description.write());
    if (!detector.accepted()) throw std::runtime_error("the detector refuses the blob");
    const auto scores = [&](const auto& lines, const auto&... others) {
        std::vector<float> all;
        for (const auto& line : lines) {
            detector.reset();
            detector.hear(studio.take(line, others...).samples);
            all.push_back(detector.state.bestScore);
        }
        std::ranges::sort(all);
        return all;
    };
    const auto said = scores(script.phrases, script.near_misses), other = scores(script.sentences),
               near = scores(script.near_misses);
    const float threshold = std::max(other.back(), (other.back() + said[said.size() / 20]) / 2);
    const auto above = [&](const std::vector<float>& all) {
        return all.end() - std::ranges::upper_bound(all, threshold);
    };
    std::printf("threshold %.3f passes %td of %zu phrases and %td of %zu near misses; other speech "
                "reaches %.3f\n",
                threshold, above(said), said.size(), above(near), near.size(), other.back());
    return threshold;
}

Corpus gather(const Script& script, const Speakers& speakers) {
    std::array<Corpus, workers> parts;
    side_by_side([&](std::size_t worker) {
        Corpus& part = parts[worker];
        Studio studio(speakers, 99 - worker);
        const auto add = [&](const auto& lines, const auto&... others) {
            for (std::size_t i = worker; i < lines.size(); i += workers)
                part.add(studio.take(lines[i], others...));
        };
        for (int round = 0; round < 3; ++round) {
            add(script.phrases, script.near_misses);
            add(script.near_misses);
            add(script.sentences);
        }
    });
    Corpus corpus;
    for (const Corpus& part : parts)
        corpus.append(part);
    std::printf("%zu minutes of sound\n", corpus.labels.size() / 6000);
    corpus.normalise();
    return corpus;
}

} // namespace
} // namespace trainer

int main(int argc, char** argv) try {
    using namespace trainer;
    if (argc != 3) throw std::runtime_error("usage: keyword-trainer SPEECH-FOLDER BLOB");
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    const Speakers speakers(Cast::training, argv[1]);
    Corpus corpus = gather(Script(speakers, Random(1), 500), speakers);
    Random random(2);
    const auto network = std::make_unique<Network>(random);
    train(*network, corpus, random);

    BlobDescription description = describe(*network, corpus);
    description.model.threshold =
        choose_threshold(description, Script(speakers, Random(3), 200), Studio(speakers, 100));
    const Blob blob = description.write();
    std::ofstream file(argv[2], std::ios::binary);
    if (!file.write(reinterpret_cast<const char*>(blob.data()), blob.size()).flush())
        throw std::runtime_error(std::string("can't write ") + argv[2]);
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
