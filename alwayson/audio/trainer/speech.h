#pragma once
// Synthetic speech at 16 kHz. What has been spoken once is kept in a folder.

#include <cstdint>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

namespace trainer {

inline constexpr int sample_rate = 16000;

using Audio = std::vector<float>; ///< full scale is 32768

/// The same numbers for a seed with every standard library.
class Random {
  public:
    explicit Random(std::uint64_t seed) : engine_(seed) {}
    double between(double low, double high) {
        return low + (high - low) * 0x1p-53 * (engine_() >> 11);
    }
    std::size_t below(std::size_t count) { return engine_() % count; }
    bool one_in(std::size_t count) { return below(count) == 0; }
    double normal();
    const auto& pick(const auto& choices) { return choices[below(std::size(choices))]; }

  private:
    std::mt19937_64 engine_;
};

/// The model hears the first two while it learns, and never the third.
enum class Synthesiser { espeak, festival, flite };

struct Speaker {
    Synthesiser synthesiser;
    std::string name;
    /// The phrase as the speaker's language spells it.
    std::string call = "Hey", called = "Ellix";
    /// How one writes it for a speaker who would swallow its last vowel.
    std::string clearly = {};
};

/// What one speaker says in one way, as a command that writes it into a file.
struct Line {
    std::string program, command;
};

/// espeak-ng's variants and the dictionary are split in two, and no model ever hears the second
/// half.
enum class Cast { training, kept_out };

class Speakers {
  public:
    Speakers(Cast cast, std::filesystem::path folder);

    std::vector<Speaker> of(Synthesiser synthesiser) const;

    /// In one of the speaker's ways to speak.
    static Line line(const Speaker& speaker, const std::string& text, Random& random);
    static Line phrase(const Speaker& speaker, Random& random);
    /// Words of the dictionary and the small words between them; some begin with "Hey". Many words
    /// of a close one share sounds with the phrase.
    std::string sentence(Random& random, bool is_close = false) const;
    /// A few words that are close to the phrase, or parts of it.
    std::string near_miss(Random& random) const;

    /// Has the synthesisers speak what the folder lacks, several at a time.
    void rehearse(const std::vector<Line>& lines) const;
    /// A rehearsed line without the silence at its ends.
    Audio say(const Line& line) const;

  private:
    std::filesystem::path file_of(const Line& line) const;

    std::filesystem::path folder_;
    std::vector<std::string> variants_, words_, similar_words_;
};

double level(const Audio& audio); ///< root mean square
void scale(Audio& audio, double gain);
void add(Audio& audio, const Audio& other); ///< of the same length
void add_noise(Audio& audio, double deviation, Random& random);
void append(Audio& to, const Audio& more);
void append_silence(Audio& audio, double seconds);
std::vector<std::int16_t> samples_of(const Audio& audio);

} // namespace trainer
