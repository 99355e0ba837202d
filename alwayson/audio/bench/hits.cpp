// voice-hits SPEECH-FOLDER BLOB: how well the firmware's detector hears speech that its model
// wasn't trained on, with white noise and with music 20 and 10 dB below it, and in quiet.

#include "alwayson/audio/trainer/Detector.h"
#include "alwayson/audio/trainer/Recordings.h"

#include <array>
#include <cmath>
#include <cstdio>
#include <fstream>

using namespace trainer;

namespace {

struct Background {
    bool is_music;
    int below;    ///< dB, the speech
    int to_reach; ///< hits of each synthesiser that the model knows
};
// Out of 200 phrases: 180 hits are 90 %, 165 are 82.5 %.
constexpr Background backgrounds[] = {
    {false, 20, 180}, {false, 10, 170}, {true, 20, 180}, {true, 10, 165}};
// White noise at a thousandth of the speech's amplitude. With 0 to reach, it can't fail the run.
constexpr Background quiet{false, 60, 0};
constexpr int phrases = 200;

// Only the hits of known synthesisers count towards the exit code; the others' are just printed.
constexpr struct {
    Synthesiser synthesiser;
    const char* about;
    bool is_known;
} synthesisers[] = {
    {Synthesiser::espeak, "espeak-ng, in other variants than the model's", true},
    {Synthesiser::festival, "festival, in the model's voices", true},
    {Synthesiser::flite, "flite, which the model has never heard", false},
};

// One detector hears everything in turn, so its state and its sample count run on from line to
// line and from one background to the next. The speakers and the music are held by reference and
// must outlive it.
class Listener {
  public:
    Listener(const Speakers& speakers, const Recordings& music, std::span<const std::byte> blob)
        : speakers_(speakers), music_(music), detector_(blob) {
        // main() catches this, prints it and returns 1.
        if (!detector_.accepted()) throw std::runtime_error("the detector refuses the blob");
    }

    struct Tally {
        int heard = 0, placed = 0, triggers = 0; ///< lines, those within 100 ms, and all triggers
    };
    // Plays each line with silence before and after it and the background over the whole, silences
    // included.
    Tally hear(const std::vector<Line>& lines, const Background& background) {
        Tally tally;
        for (const Line& line : lines) {
            const Audio speech = speakers_.say(line);
            Audio audio;
            append_silence(audio, 1); // outlasts the hold-off
            // Counted in the detector's own samples, like bestStart: all that it has heard before,
            // plus the silence just added. It must be taken before the speech is appended.
            const double start = detector_.state.samples + audio.size();
            append(audio, speech);
            append_silence(audio, 0.8); // a trigger is half a second late
            // Decibels of amplitude: 20 below gives a tenth, 10 below about 0.316. The level is
            // that of the speech alone, as the silences would lower it.
            const double loudness = level(speech) * std::pow(10, -background.below / 20.0);
            if (background.is_music)
                add(audio, music_.excerpt(audio.size(), loudness, random_));
            else
                add_noise(audio, loudness, random_);
            const auto triggers = detector_.hear(samples_of(audio));
            // A line counts once here, however often it triggers.
            tally.heard += !triggers.empty();
            // Only the first trigger is compared, and the test for an empty list must come before
            // it is read.
            tally.placed +=
                !triggers.empty() && std::abs(triggers[0].bestStart - start) <= sample_rate / 10;
            tally.triggers += triggers.size();
        }
        return tally;
    }
    // The recordings go in as one piece, at their own level.
    std::size_t triggers_of_music() { return detector_.hear(music_.samples()).size(); }

  private:
    const Speakers& speakers_;
    const Recordings& music_;
    Detector detector_;
    Random random_{1001};
};

} // namespace

int main(int argc, char** argv) try {
    if (argc != 3) throw std::runtime_error("usage: voice-hits SPEECH-FOLDER BLOB");
    std::ifstream file(argv[2], std::ios::binary);
    const std::string blob(std::istreambuf_iterator<char>(file), {});
    const Speakers speakers(Cast::kept_out, argv[1]);
    const Recordings music(Cast::kept_out, Subject::music, argv[1]);
    Listener listener(speakers, music, std::as_bytes(std::span(blob)));
    // Fixed seeds, here and in the listener, keep the figures of two runs comparable.
    Random random(1000);
    bool is_good = true;

    std::printf("%-50s%7s%7s%7s%7s\n%-50s", "", "noise", "noise", "music", "music",
                "below the speech");
    for (const Background& background : backgrounds)
        std::printf("%4d dB", background.below);
    std::printf("\nhits of %d phrases\n", phrases);
    std::vector<Line> sentences, near_misses;
    std::vector<std::vector<Line>> said; // by each synthesiser
    std::array<int, std::size(backgrounds)> placed{};
    for (const auto& [synthesiser, about, is_known] : synthesisers) {
        const std::vector<Speaker> cast = speakers.of(synthesiser);
        std::vector<Line> lines;
        // The speakers take turns, so a cast needs at least one. Over the three synthesisers this
        // collects 600 sentences and 600 near misses, in the same voices as the phrases.
        for (int i = 0; i < phrases; ++i) {
            const Speaker& speaker = cast[i % cast.size()];
            lines.push_back(Speakers::phrase(speaker, random));
            sentences.push_back(Speakers::line(speaker, speakers.sentence(random), random));
            near_misses.push_back(Speakers::line(speaker, speakers.near_miss(random), random));
        }
        // The lines are handed over as a batch before hear() asks for them one by one.
        speakers.rehearse(lines);
        said.push_back(lines);
        std::printf("  %-48s", about);
        for (std::size_t i = 0; i < placed.size(); ++i) {
            const auto tally = listener.hear(lines, backgrounds[i]);
            std::printf("%7d", tally.heard);
            // Summed over all synthesisers, so the most a column can show is 600, not 200.
            placed[i] += tally.placed;
            // One missed target decides the result, but the table is still finished.
            is_good = is_good && (!is_known || tally.heard >= backgrounds[i].to_reach);
        }
        std::printf("\n");
    }
    std::printf("  %-48s", "to reach, by the first two");
    for (const Background& background : backgrounds)
        std::printf("%7d", background.to_reach);
    std::printf("\n  %-48s", "of all these, placed within 100 ms");
    for (const int count : placed)
        std::printf("%7d", count);
    speakers.rehearse(sentences);
    speakers.rehearse(near_misses);

    std::size_t false_triggers = 0;
    std::printf("\n%-50s", "false triggers in an hour of other speech");
    for (const Background& background : backgrounds) {
        // Every trigger counts here, also several in one sentence. For the near misses below it is
        // the lines with a trigger, and these don't affect the exit code.
        const auto tally = listener.hear(sentences, background);
        std::printf("%7d", tally.triggers);
        false_triggers += tally.triggers;
    }
    std::printf("   allowed: 0\n%-50s", "triggers on 600 near misses (\"Hey Alex\")");
    for (const Background& background : backgrounds)
        std::printf("%7d", listener.hear(near_misses, background).heard);
    const std::size_t of_music = listener.triggers_of_music();
    std::printf("\nfalse triggers in %.0f minutes of music alone: %zu   allowed: 0\n"
                "hits in quiet, of the three synthesisers:",
                music.samples().size() / 60.0 / sample_rate, of_music);
    // One figure for each synthesiser, in the order of the table.
    for (const std::vector<Line>& lines : said)
        std::printf(" %d", listener.hear(lines, quiet).heard);
    std::printf("\n");
    // Success needs every target reached and not one false trigger, in sentences under any
    // background or in music.
    return is_good && false_triggers + of_music == 0 ? 0 : 1;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
