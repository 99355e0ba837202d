// keyword-trainer SPEECH-FOLDER BLOB: trains the keyword model and writes its blob.
//
// The phrase is cut into twelve states. A network learns to tell them from each other and from all
// other sound, on the features of the firmware's own front end. The threshold then comes from the
// firmware's own detector, on speech that the network hasn't heard.

#include "alwayson/audio/keyword/FrontEnd.h"
#include "alwayson/audio/trainer/Dense.h"
#include "alwayson/audio/trainer/Detector.h"

#include <cstdio>
#include <fstream>
#include <memory>
#include <numbers>

namespace trainer {
namespace {

constexpr std::size_t cepstra = 13, stacked = 25, inputs = cepstra * stacked, hidden = 48;
constexpr std::size_t states = 12, classes = states + 1, filler = states;
constexpr std::size_t shift = 160, frame_middle = 200; ///< samples
constexpr std::uint32_t frame_skip = 2;
/// The deviations of a feature, and the range of a hidden unit, that fit into a byte.
constexpr float input_span = 8, hidden_span = 6;

constexpr int phrases = 3000, near_misses = 3000, sentences = 1500, epochs = 24;
constexpr nde::FrontEndParameters front_end{.usePower = 1, .lowFreq = 60, .highFreq = 7600};

/// Speech between two pauses, as a microphone might hear it.
struct Take {
    std::vector<std::int16_t> samples;
    std::size_t start = 0, end = 0; ///< of the phrase, if it has one
};

/// Gives the speech a level, a tilt and noise.
Take record(const Audio& speech, Random& random) {
    Audio audio;
    append_silence(audio, random.between(0.3, 0.5));
    const std::size_t start = audio.size();
    audio.insert(audio.end(), speech.begin(), speech.end());
    const float tilt = random.between(-0.4, 0.4);
    for (std::size_t i = audio.size() - 1; i > 0; --i)
        audio[i] += tilt * audio[i - 1];
    append_silence(audio, 0.3);
    const double loudness = 3500 * std::pow(10, random.between(-22, 0) / 20);
    scale(audio, loudness / level(speech));
    const double below = random.one_in(5) ? random.between(30, 70) : random.between(12, 30);
    add_noise(audio, loudness * std::pow(10, -below / 20), random);
    return {samples_of(audio), start, start};
}

class Studio {
  public:
    Studio(const char* folder, std::uint64_t seed)
        : speakers_(Cast::training, folder), random_(seed) {}

    /// Some have other words before or after them.
    Take phrase_take() {
        constexpr const char* endings[] = {"", "", "!", "?", ","};
        const Voice voice = next_voice();
        const Audio spoken = speakers_.say(phrase + std::string(random_.pick(endings)), voice);
        const Audio other = random_.one_in(3) ? speakers_.say("what time is it", voice) : Audio{};
        const bool comes_first = random_.one_in(2);
        Audio speech = comes_first ? spoken : other;
        append_silence(speech, random_.between(0, 0.15));
        const std::size_t offset = comes_first ? 0 : speech.size();
        append(speech, comes_first ? other : spoken);
        Take take = record(speech, noise_);
        take.start += offset;
        take.end = take.start + spoken.size();
        return take;
    }
    Take near_miss_take() { return take_of(speakers_.near_miss(random_)); }
    Take sentence_take() { return take_of(speakers_.sentence(random_)); }

    /// The same speech again, with other noise.
    void repeat(std::uint64_t seed) { random_ = Random(seed); }

  private:
    static void append(Audio& to, const Audio& more) {
        to.insert(to.end(), more.begin(), more.end());
    }
    Voice next_voice() { return Speakers::voice(random_.pick(speakers_.variants()), random_); }
    Take take_of(const std::string& text) {
        return record(speakers_.say(text, next_voice()), noise_);
    }

    Speakers speakers_;
    Random random_, noise_{99};
};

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
        if (!stage.setup(front_end, sample_rate, arena)) throw std::runtime_error("no front end");
        const std::size_t first = labels.size();
        for (std::size_t at = 0; at + shift <= take.samples.size(); at += shift)
            if (stage.feed({&take.samples[at], shift}))
                features.insert(features.end(), stage.features().begin(), stage.features().end());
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

    std::array<float, inputs> around(std::size_t frame) const {
        std::array<float, inputs> x;
        std::copy_n(&features[(frame - stacked / 2) * cepstra], inputs, x.begin());
        return x;
    }
};

struct Network {
    using Hidden = std::array<float, hidden>;
    using Scores = std::array<float, classes>;

    explicit Network(Random& random) : first(random), second(random), last(random) {}

    static Hidden clipped(Hidden values) {
        for (float& value : values)
            value = std::clamp(value, 0.0f, hidden_span);
        return values;
    }
    static Hidden unless_clipped(Hidden error, const Hidden& values) {
        for (std::size_t i = 0; i < hidden; ++i)
            error[i] = values[i] > 0 && values[i] < hidden_span ? error[i] : 0;
        return error;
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

    Scores probabilities(const std::array<float, inputs>& x) const {
        return softmax(last.forward(clipped(second.forward(clipped(first.forward(x))))));
    }

    /// Answers the cross entropy.
    float learn(const std::array<float, inputs>& x, std::size_t label) {
        const Hidden a = clipped(first.forward(x)), b = clipped(second.forward(a));
        Scores error = softmax(last.forward(b));
        const float loss = -std::log(error[label]);
        error[label] -= 1;
        const Hidden error_b = unless_clipped(last.backward(error), b);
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

void train(Network& network, Corpus& corpus, Random& random) {
    constexpr int batch = 256, batches = 5000;
    for (int epoch = 0; epoch < epochs; ++epoch) {
        double loss = 0;
        for (int done = 0; done < batches; ++done) {
            for (int i = 0; i < batch; ++i) {
                const std::size_t frame =
                    stacked + random.below(corpus.labels.size() - 2 * stacked);
                loss += network.learn(corpus.around(frame), corpus.labels[frame]);
            }
            const double progress = (epoch + static_cast<double>(done) / batches) / epochs;
            network.update(std::min(progress * 100, 1.0) * 0.001 *
                           (1 + std::cos(std::numbers::pi * progress)));
        }
        std::printf("epoch %2d: cross entropy %.4f\n", epoch + 1, loss / batch / batches);
        if (epoch % 3 == 0 && epoch < epochs / 2)
            for (const Corpus::Range& range : corpus.phrases)
                realign(corpus, range, network);
    }
}

BlobDescription describe(const Network& network, const Corpus& corpus) {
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
                  .holdOffSeconds = 1},
        .frontEnd = front_end,
        .network = {.inputs = inputs, .stackedFrames = stacked},
        .layers = {{shift_and_scale, inputs, bytes_of(into_range)},
                   {clip, inputs},
                   {quantised, hidden, network.first.quantised(0.5f, input_span, hidden_span)},
                   {clip, hidden},
                   {quantised, hidden, network.second.quantised(0, hidden_span, hidden_span)},
                   {clip, hidden},
                   {quantised_log_softmax, classes, network.last.quantised(0, hidden_span, 1)}},
        .models = {keyword},
    };
}

/// Halfway between the best of an hour's other speech and what all but a twentieth of the phrases
/// reach.
float choose_threshold(const BlobDescription& description, Studio& studio) {
    Detector detector(description.write());
    if (!detector.accepted()) throw std::runtime_error("the detector refuses the blob");
    const auto scores = [&](int count, Take (Studio::*next)()) {
        std::vector<float> all;
        while (count-- > 0) {
            detector.reset();
            detector.hear((studio.*next)().samples);
            all.push_back(detector.state.bestScore);
        }
        std::ranges::sort(all);
        return all;
    };
    const auto said = scores(400, &Studio::phrase_take),
               other = scores(600, &Studio::sentence_take),
               near = scores(400, &Studio::near_miss_take);
    const float threshold = std::max(other.back(), (other.back() + said[said.size() / 20]) / 2);
    const auto above = [&](const std::vector<float>& all) {
        return all.end() - std::ranges::upper_bound(all, threshold);
    };
    std::printf("threshold %.3f passes %td of %zu phrases and %td of %zu near misses; other speech "
                "reaches %.3f\n",
                threshold, above(said), said.size(), above(near), near.size(), other.back());
    return threshold;
}

Corpus gather(Studio& studio) {
    Corpus corpus;
    for (int round = 0; round < 3; ++round) {
        studio.repeat(1);
        for (int i = 0; i < phrases; ++i)
            corpus.add(studio.phrase_take());
        for (int i = 0; i < near_misses; ++i)
            corpus.add(studio.near_miss_take());
        for (int i = 0; i < sentences; ++i)
            corpus.add(studio.sentence_take());
        std::printf("%zu minutes of sound\n", corpus.labels.size() / 6000);
    }
    corpus.normalise();
    return corpus;
}

} // namespace
} // namespace trainer

int main(int argc, char** argv) try {
    using namespace trainer;
    if (argc != 3) throw std::runtime_error("usage: keyword-trainer SPEECH-FOLDER BLOB");
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    Studio studio(argv[1], 1);
    Corpus corpus = gather(studio);
    Random random(2);
    const auto network = std::make_unique<Network>(random);
    train(*network, corpus, random);

    BlobDescription description = describe(*network, corpus);
    studio.repeat(3);
    description.model.threshold = choose_threshold(description, studio);
    const Blob blob = description.write();
    std::ofstream file(argv[2], std::ios::binary);
    if (!file.write(reinterpret_cast<const char*>(blob.data()), blob.size()).flush())
        throw std::runtime_error(std::string("can't write ") + argv[2]);
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
