#pragma once
// Synthetic speech from espeak-ng and sox, at 16 kHz. What has been spoken once is kept in a
// folder.

#include <cstdint>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

namespace trainer {

inline constexpr int sample_rate = 16000;
inline constexpr char phrase[] = "Hey Ellix";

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

struct Voice {
    std::string accent, variant;
    int words_a_minute, pitch;
};

/// The voice variants and the dictionary are split in two, and no model ever hears the second half.
enum class Cast { training, kept_out };

class Speakers {
  public:
    Speakers(Cast cast, std::filesystem::path folder);

    const std::vector<std::string>& variants() const { return variants_; }
    static Voice voice(const std::string& variant, Random& random);

    /// Without the silence at its ends.
    Audio say(const std::string& text, const Voice& voice) const;

    /// Words of the dictionary and the small words between them; some begin with "Hey".
    std::string sentence(Random& random) const;
    /// A few words that are close to the phrase, or parts of it.
    std::string near_miss(Random& random) const;

  private:
    std::filesystem::path folder_;
    std::vector<std::string> variants_, words_, similar_words_;
};

double level(const Audio& audio); ///< root mean square
void scale(Audio& audio, double gain);
void add_noise(Audio& audio, double deviation, Random& random);
void append_silence(Audio& audio, double seconds);
std::vector<std::int16_t> samples_of(const Audio& audio);

} // namespace trainer
