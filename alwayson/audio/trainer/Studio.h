#pragma once
// Speech as a microphone hears it: from people of other sizes, in rooms, with noise.

#include "alwayson/audio/trainer/Recordings.h"

namespace trainer {

/// What is said for the model. A phrase of two lines has a pause between its words.
struct Script {
    Script(const Speakers& speakers, Random random, std::size_t scale);

    std::vector<std::vector<Line>> phrases;
    std::vector<Line> near_misses, sentences;
};

/// Speech between two pauses.
struct Take {
    std::vector<std::int16_t> samples;
    std::size_t start = 0, end = 0; ///< of the phrase, if it has one
    float throat = 1;               ///< its length, which moves the formants alone
};

/// What else may be heard.
struct Surroundings {
    explicit Surroundings(const std::filesystem::path& folder)
        : music(Cast::training, Subject::music, folder),
          talk(Cast::training, Subject::talk, folder) {}

    Recordings music, talk;
};

/// Every take of a line differs.
class Studio {
  public:
    Studio(const Speakers& speakers, const Surroundings& surroundings, std::uint64_t seed)
        : speakers_(speakers), surroundings_(surroundings), random_(seed) {}

    Take take(const Line& line) { return record(spoken(line, size())); }
    /// Some have one of the other lines before or after them.
    Take take(const std::vector<Line>& phrase, const std::vector<Line>& others);
    /// Nobody speaks to the microphone.
    Take surroundings();

  private:
    double size() { return random_.between(0.85, 1.15); }
    Audio spoken(const Line& line, double speed) const;
    Audio in_a_room(const Audio& audio);
    void add_surroundings(Audio& audio, double loudness);
    Take record(const Audio& speech);

    const Speakers& speakers_;
    const Surroundings& surroundings_;
    Random random_;
};

} // namespace trainer
