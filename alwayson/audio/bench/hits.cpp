// voice-hits SPEECH-FOLDER BLOB: how well the firmware's detector hears voices and words that its
// model wasn't trained on, with white noise 20 dB below the speech.

#include "alwayson/audio/trainer/Detector.h"
#include "alwayson/audio/trainer/speech.h"

#include <cmath>
#include <cstdio>
#include <fstream>

using namespace trainer;

int main(int argc, char** argv) try {
    if (argc != 3) throw std::runtime_error("usage: voice-hits SPEECH-FOLDER BLOB");
    std::ifstream file(argv[2], std::ios::binary);
    const std::string blob(std::istreambuf_iterator<char>(file), {});
    Detector detector(std::as_bytes(std::span(blob)));
    if (!detector.accepted()) throw std::runtime_error("the detector refuses the blob");

    const Speakers speakers(Cast::kept_out, argv[1]);
    Random random(1000), noise(1001);
    // The pause before each outlasts the hold-off. Answers how far each trigger's start is from the
    // speech's, in milliseconds.
    const auto say = [&](const std::string& text, std::size_t speaker) {
        const auto& variants = speakers.variants();
        const Audio speech =
            speakers.say(text, Speakers::voice(variants[speaker % variants.size()], random));
        Audio audio;
        append_silence(audio, 1);
        const double start = detector.state.samples + audio.size();
        audio.insert(audio.end(), speech.begin(), speech.end());
        append_silence(audio, 0.4);
        add_noise(audio, level(speech) / 10, noise);
        std::vector<double> errors;
        for (const auto& trigger : detector.hear(samples_of(audio)))
            errors.push_back(std::abs(trigger.bestStart - start) * 1000 / sample_rate);
        return std::pair(errors, static_cast<double>(speech.size()) / sample_rate);
    };

    constexpr int phrases = 200, to_beat = 175;
    int hits = 0, placed = 0, false_triggers = 0, fooled = 0;
    for (int i = 0; i < phrases; ++i) {
        const auto errors = say(phrase, i).first;
        hits += !errors.empty();
        placed += !errors.empty() && errors[0] <= 100;
    }
    double seconds = 0;
    for (int i = 0; seconds < 30 * 60; ++i) {
        const auto [errors, length] = say(speakers.sentence(random), i);
        false_triggers += errors.size();
        seconds += length;
    }
    for (int i = 0; i < phrases; ++i)
        fooled += !say(speakers.near_miss(random), i).first.empty();

    std::printf("%zu voice variants that the model has never heard\n", speakers.variants().size());
    std::printf("  hits of %d phrases                          %4d   to beat: %d\n", phrases, hits,
                to_beat);
    std::printf("    of them placed within 100 ms               %4d\n", placed);
    std::printf("  false triggers in 30 minutes of other speech %4d   allowed: 0\n",
                false_triggers);
    std::printf("  triggers on %d near misses (\"Hey Alex\")     %4d\n", phrases, fooled);
    return hits > to_beat && false_triggers == 0 ? 0 : 1;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
