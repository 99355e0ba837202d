// keyword-trainer SPEECH-FOLDER BLOB: trains the keyword model and writes its blob.
//
// The phrase is cut into twelve states. A network learns to tell them from each other and from all
// other sound, on the features of the firmware's own front end. Then it learns from whole takes
// what the detector makes of them, and in the last rounds only from those sentences that still
// sound like the phrase to it. The threshold comes from the firmware's own detector, on speech
// that the network hasn't heard.

#include "alwayson/audio/trainer/Detector.h"
#include "alwayson/audio/trainer/Network.h"
#include "alwayson/audio/trainer/side_by_side.h"

#include <cmath>
#include <cstdio>
#include <fstream>
#include <memory>

namespace trainer {
namespace {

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
        .models = {corpus.keyword()},
    };
}

/// One of 1,000 takes of other speech scores higher. Most of these sentences are made of words that
/// are close to the phrase.
float choose_threshold(const BlobDescription& description, const Script& script, Studio studio) {
    Detector detector(description.write());
    if (!detector.accepted()) throw std::runtime_error("the detector refuses the blob");
    const auto scores = [&](int takes, const auto& lines, const auto&... others) {
        std::vector<float> all;
        for (; takes > 0; --takes)
            for (const auto& line : lines) {
                detector.reset();
                detector.hear(studio.take(line, others...).samples);
                all.push_back(detector.state.bestScore);
            }
        std::ranges::sort(all, std::greater{});
        return all;
    };
    const auto other = scores(3, script.sentences);
    const float threshold = other[other.size() / 1000];
    const auto passed = [&](const std::vector<float>& all) {
        return std::ranges::lower_bound(all, threshold, std::greater{}) - all.begin();
    };
    const auto said = scores(1, script.phrases, script.near_misses),
               near = scores(1, script.near_misses);
    std::printf("threshold %.3f passes %td of %zu phrases and %td of %zu near misses\n", threshold,
                passed(said), said.size(), passed(near), near.size());
    return threshold;
}

Corpus gather(const std::vector<Script>& scripts, const Speakers& speakers,
              const Surroundings& surroundings) {
    std::array<Corpus, workers> parts;
    side_by_side([&](std::size_t worker) {
        Corpus& part = parts[worker];
        Studio studio(speakers, surroundings, 99 - worker);
        const auto add = [&](Said said, const auto& lines, const auto&... others) {
            for (std::size_t i = worker; i < lines.size(); i += workers)
                part.add(studio.take(lines[i], others...), said);
        };
        for (int round = 0; round < 3; ++round)
            for (const Script& script : scripts) {
                add(Said::phrase, script.phrases, script.near_misses);
                add(Said::near_miss, script.near_misses);
                add(Said::sentence, script.sentences);
                for (std::size_t i = worker; i < script.sentences.size() / 6; i += workers)
                    part.add(studio.surroundings(), Said::sentence);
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
    const Surroundings surroundings(argv[1]);
    Corpus corpus = gather({Script(speakers, Random(1), 500), Script(speakers, Random(4), 500)},
                           speakers, surroundings);
    Random random(2);
    const auto network = std::make_unique<Network>(random);
    train(*network, corpus, random);

    BlobDescription description = describe(*network, corpus);
    description.model.threshold = choose_threshold(description, Script(speakers, Random(3), 200),
                                                   Studio(speakers, surroundings, 100));
    const Blob blob = description.write();
    std::ofstream file(argv[2], std::ios::binary);
    if (!file.write(reinterpret_cast<const char*>(blob.data()), blob.size()).flush())
        throw std::runtime_error(std::string("can't write ") + argv[2]);
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
