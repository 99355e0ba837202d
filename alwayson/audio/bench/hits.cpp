// voice-hits SPEECH-FOLDER BLOB: how well the firmware's detector hears speech that its model
// wasn't trained on, with white noise 20 and 10 dB below it.

#include "alwayson/audio/trainer/Detector.h"
#include "alwayson/audio/trainer/speech.h"

#include <array>
#include <cmath>
#include <cstdio>
#include <fstream>

using namespace trainer;

namespace {

constexpr std::array noise_levels{20, 10}; ///< dB below the speech
constexpr int phrases = 200, to_reach = 180;

constexpr struct {
    Synthesiser synthesiser;
    const char* about;
    bool is_known;
} synthesisers[] = {
    {Synthesiser::espeak, "espeak-ng, in other variants than the model's", true},
    {Synthesiser::festival, "festival, in the model's voices", true},
    {Synthesiser::flite, "flite, which the model has never heard", false},
};

class Listener {
  public:
    Listener(const Speakers& speakers, std::span<const std::byte> blob)
        : speakers_(speakers), detector_(blob) {
        if (!detector_.accepted()) throw std::runtime_error("the detector refuses the blob");
    }

    struct Tally {
        int heard = 0, placed = 0, triggers = 0; ///< lines, those within 100 ms, and all triggers
        double seconds = 0;
    };
    Tally hear(const std::vector<Line>& lines, int noise_below) {
        Tally tally;
        for (const Line& line : lines) {
            const Audio speech = speakers_.say(line);
            Audio audio;
            append_silence(audio, 1); // outlasts the hold-off
            const double start = detector_.state.samples + audio.size();
            append(audio, speech);
            append_silence(audio, 0.8); // a trigger is half a second late
            add_noise(audio, level(speech) * std::pow(10, -noise_below / 20.0), noise_);
            const auto triggers = detector_.hear(samples_of(audio));
            tally.heard += !triggers.empty();
            tally.placed +=
                !triggers.empty() && std::abs(triggers[0].bestStart - start) <= sample_rate / 10;
            tally.triggers += triggers.size();
            tally.seconds += static_cast<double>(speech.size()) / sample_rate;
        }
        return tally;
    }

  private:
    const Speakers& speakers_;
    Detector detector_;
    Random noise_{1001};
};

} // namespace

int main(int argc, char** argv) try {
    if (argc != 3) throw std::runtime_error("usage: voice-hits SPEECH-FOLDER BLOB");
    std::ifstream file(argv[2], std::ios::binary);
    const std::string blob(std::istreambuf_iterator<char>(file), {});
    const Speakers speakers(Cast::kept_out, argv[1]);
    Listener listener(speakers, std::as_bytes(std::span(blob)));
    Random random(1000);
    bool is_good = true;

    std::printf("%-50s", "noise below the speech");
    for (const int below : noise_levels)
        std::printf("%4d dB", below);
    std::printf("\nhits of %d phrases\n", phrases);
    std::vector<Line> sentences, near_misses;
    std::array<int, noise_levels.size()> placed{};
    for (const auto& [synthesiser, about, is_known] : synthesisers) {
        const std::vector<Speaker> cast = speakers.of(synthesiser);
        std::vector<Line> lines;
        for (int i = 0; i < phrases; ++i) {
            const Speaker& speaker = cast[i % cast.size()];
            lines.push_back(Speakers::phrase(speaker, random));
            sentences.push_back(Speakers::line(speaker, speakers.sentence(random), random));
            near_misses.push_back(Speakers::line(speaker, speakers.near_miss(random), random));
        }
        speakers.rehearse(lines);
        std::printf("  %-48s", about);
        for (std::size_t i = 0; i < noise_levels.size(); ++i) {
            const auto tally = listener.hear(lines, noise_levels[i]);
            std::printf("%7d", tally.heard);
            placed[i] += tally.placed;
            is_good = is_good && (!is_known || tally.heard >= to_reach);
        }
        std::printf(is_known ? "   to reach: %d\n" : "\n", to_reach);
    }
    std::printf("  %-48s%7d%7d\n", "of all these, placed within 100 ms", placed[0], placed[1]);
    speakers.rehearse(sentences);
    speakers.rehearse(near_misses);

    const Listener::Tally other[] = {listener.hear(sentences, noise_levels[0]),
                                     listener.hear(sentences, noise_levels[1])};
    std::printf("false triggers in %2.0f minutes of other speech       %7d%7d   allowed: 0\n",
                other[0].seconds / 60, other[0].triggers, other[1].triggers);
    std::printf("triggers on %zu near misses (\"Hey Alex\")          %7d%7d\n", near_misses.size(),
                listener.hear(near_misses, noise_levels[0]).heard,
                listener.hear(near_misses, noise_levels[1]).heard);
    return is_good && other[0].triggers + other[1].triggers == 0 ? 0 : 1;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
