// keyword-trainer SPEECH-FOLDER BLOB: trains the keyword model and writes its blob.
//
// The phrase is cut into twelve states. A network learns to tell them from each other and from all
// other sound, on the features of the firmware's own front end. Then it learns from whole takes
// what the detector makes of them. The threshold comes from the firmware's own detector, on speech
// that the network hasn't heard.

#include "alwayson/audio/keyword/FrontEnd.h"
#include "alwayson/audio/keyword/MeanNormaliser.h"
#include "alwayson/audio/trainer/Dense.h"
#include "alwayson/audio/trainer/Detector.h"
#include "alwayson/audio/trainer/Studio.h"
#include "alwayson/audio/trainer/match.h"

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

struct Stage {
    int epochs;
    std::size_t batches;       ///< in a quarter of an epoch
    std::size_t groups, takes; ///< in a batch; groups of frames
    double rate;
};
constexpr Stage frame_by_frame{
    .epochs = 48, .batches = 312, .groups = 8, .takes = 0, .rate = 0.001};
/// Without frames among them the network would call silence the phrase's end, and the detector's
/// hold-off would last.
constexpr Stage whole_takes{.epochs = 20, .batches = 200, .groups = 1, .takes = 32, .rate = 0.0005};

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

enum class Said { phrase, near_miss, sentence };

/// All takes' frames, one after another.
struct Corpus {
    struct Range {
        std::size_t first, end;
    };
    std::vector<float> features;
    std::vector<std::uint8_t> labels;
    std::vector<Range> phrases;
    struct Heard {
        Range frames;
        Said said;
    };
    std::vector<Heard> takes;
    std::array<float, cepstra> mean{}, deviation{};

    void add(const Take& take, Said said) {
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
        takes.push_back({{first, labels.size()}, said});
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
        const auto moved = [before = labels.size()](const Range& range) {
            return Range{before + range.first, before + range.end};
        };
        for (const Range& range : more.phrases)
            phrases.push_back(moved(range));
        for (const Heard& take : more.takes)
            takes.push_back({moved(take.frames), take.said});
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

    template <std::size_t Count>
    std::array<Scores, Count> scores(const std::array<Input, Count>& x) const {
        return last.forward(clipped(second.forward(clipped(first.forward(x)))));
    }

    /// `to_errors` turns the examples' scores into errors.
    void learn(const std::array<Input, group>& x, const auto& to_errors) {
        const auto a = clipped(first.forward(x)), b = clipped(second.forward(a));
        auto error = last.forward(b);
        to_errors(error);
        const auto error_b = unless_clipped(last.backward(error), b);
        last.learn(b, error);
        second.learn(a, error_b);
        first.learn(x, unless_clipped(second.backward(error_b), a));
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

/// The phrase's states, which last as long as the labels say.
std::vector<nde::StateEntry> keyword_of(const Corpus& corpus) {
    std::vector<nde::StateEntry> keyword;
    for (std::uint32_t s = 0; s < states; ++s) {
        const float frames = std::ranges::count(corpus.labels, s);
        keyword.push_back({s, frames / corpus.phrases.size() / (frame_skip + 1)});
    }
    return keyword;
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

/// Learns what the detector should make of a take: a phrase's score belongs above the middle, that
/// of other words below it.
void learn_take(Network& network, const Corpus& corpus, std::span<const nde::StateEntry> keyword,
                Random& random) {
    constexpr float middle = -4, steepness = 1.5f;
    // Of a phrase, a near miss and a sentence: a false trigger is the worst, but "Hey Alex" may.
    constexpr float weights[] = {4, 1, 120};

    const auto& [frames, said] = corpus.takes[random.below(corpus.takes.size())];
    const Colour colour(random);
    std::vector<std::array<Input, group>> x;
    std::vector<Network::Scores> steps;
    const std::size_t end = frames.end - stacked / 2;
    for (std::size_t at = frames.first + stacked / 2 + random.below(frame_skip + 1); at < end;) {
        std::array<Input, group>& some = x.emplace_back();
        std::size_t count = 0;
        for (; count < group && at < end; at += frame_skip + 1)
            some[count++] = colour(corpus.around(at));
        const auto scores = network.scores(some);
        steps.insert(steps.end(), scores.begin(), scores.begin() + count);
    }

    const Match match = best_match(steps, keyword);
    const float wrong = said == Said::phrase ? middle - match.score : match.score - middle;
    const float error = weights[static_cast<int>(said)] / (1 + std::exp(-steepness * wrong)) /
                        match.outputs.size() * (said == Said::phrase ? -1 : 1);
    // A step scores with its output's distance from the largest.
    const std::size_t last = match.first + match.outputs.size();
    for (std::size_t i = match.first / group; i * group < last; ++i)
        network.learn(x[i], [&](auto& scores) {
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
    const std::vector<nde::StateEntry> keyword = keyword_of(corpus);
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
        .models = {keyword_of(corpus)},
    };
}

/// Halfway between the best of an hour's other speech and what nine tenths of the phrases reach.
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
    const float threshold = std::max(other.back(), (other.back() + said[said.size() / 10]) / 2);
    const auto above = [&](const std::vector<float>& all) {
        return all.end() - std::ranges::upper_bound(all, threshold);
    };
    std::printf("threshold %.3f passes %td of %zu phrases and %td of %zu near misses; other speech "
                "reaches %.3f\n",
                threshold, above(said), said.size(), above(near), near.size(), other.back());
    return threshold;
}

Corpus gather(const std::vector<Script>& scripts, const Speakers& speakers) {
    std::array<Corpus, workers> parts;
    side_by_side([&](std::size_t worker) {
        Corpus& part = parts[worker];
        Studio studio(speakers, 99 - worker);
        const auto add = [&](Said said, const auto& lines, const auto&... others) {
            for (std::size_t i = worker; i < lines.size(); i += workers)
                part.add(studio.take(lines[i], others...), said);
        };
        for (int round = 0; round < 3; ++round)
            for (const Script& script : scripts) {
                add(Said::phrase, script.phrases, script.near_misses);
                add(Said::near_miss, script.near_misses);
                add(Said::sentence, script.sentences);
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
    Corpus corpus =
        gather({Script(speakers, Random(1), 500), Script(speakers, Random(4), 500)}, speakers);
    Random random(2);
    const auto network = std::make_unique<Network>(random);
    for (const Stage& stage : {frame_by_frame, whole_takes})
        train(*network, corpus, stage, random);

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
