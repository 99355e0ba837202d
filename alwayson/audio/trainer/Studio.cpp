/*
 * Chooses what is to be said, and turns each line into a varied recording with known bounds of the
 * phrase. Script draws the texts and speakers and has them all synthesised at the end of its
 * constructor; only then can a Studio use its lines. A take goes through spoken(), which resamples
 * it, and record(), which adds silence, echoes, a tilt, a level and background. All draws come
 * from random_, so the order of calls decides what each take sounds like.
 */
#include "alwayson/audio/trainer/Studio.h"

#include <array>
#include <cmath>

namespace trainer {

// Random is a copy, so the caller's own isn't advanced. A scale of 500 gives 5,000 phrases, 3,000
// near misses and 4,500 sentences.
Script::Script(const Speakers& speakers, Random random, std::size_t scale) {
    const std::array casts{speakers.of(Synthesiser::espeak), speakers.of(Synthesiser::festival)};
    // The synthesiser is drawn before the voice, so the one with more voices isn't heard more
    // often.
    const auto speaker = [&] { return random.pick(random.pick(casts)); };
    for (std::size_t i = 0; i < 6 * scale; ++i)
        phrases.push_back({Speakers::phrase(speaker(), random)});
    for (std::size_t i = 0; i < 6 * scale; ++i) {
        // Drawn in a statement of its own: speaker() advances random too, and C++ doesn't fix the
        // order in which arguments are evaluated.
        const std::string text = speakers.near_miss(random);
        near_misses.push_back(Speakers::line(speaker(), text, random));
    }
    for (std::size_t i = 0; i < 3 * scale; ++i) {
        const std::string text = speakers.sentence(random);
        sentences.push_back(Speakers::line(speaker(), text, random));
    }
    // The two words are synthesised apart, by the same speaker, so that Studio::take() can vary
    // the pause between them.
    for (std::size_t i = 0; i < 2 * scale; ++i) {
        const Speaker caller = speaker();
        phrases.push_back({Speakers::line(caller, caller.call + ",", random),
                           Speakers::line(caller, caller.called, random)});
    }
    // People don't swallow the last vowel, as most of the American voices do.
    std::vector<Speaker> clear = speakers.of(Synthesiser::festival);
    std::erase_if(clear, [](const Speaker& each) { return each.clearly.empty(); });
    for (Speaker& each : clear)
        each.called = each.clearly;
    for (std::size_t i = 0; i < 2 * scale; ++i)
        phrases.push_back({Speakers::phrase(random.pick(clear), random)});
    // "Derelicts" or "have legs" in the middle of a sentence is taken for the phrase most often.
    for (std::size_t i = 0; i < 6 * scale; ++i) {
        const std::string text = speakers.sentence(random, true);
        sentences.push_back(Speakers::line(speaker(), text, random));
    }
    std::vector<Line> all = near_misses;
    all.insert(all.end(), sentences.begin(), sentences.end());
    for (const std::vector<Line>& lines : phrases)
        all.insert(all.end(), lines.begin(), lines.end());
    // Speakers::say() only reads finished files and throws if one is absent, so every line has to
    // be rehearsed here.
    speakers.rehearse(all);
}

Take Studio::take(const std::vector<Line>& phrase, const std::vector<Line>& others) {
    const double speed = size();
    Audio said;
    for (const Line& line : phrase) {
        if (!said.empty()) append_silence(said, random_.between(0, 0.3));
        append(said, spoken(line, speed));
    }
    const Audio other = random_.one_in(3) ? spoken(random_.pick(others), speed) : Audio{};
    const bool comes_first = random_.one_in(2);
    // If the phrase comes second, it starts after the other line and the silence: with 8,000 and
    // 1,600 samples of these, offset is 9,600. record() may put 6,400 samples in front, and then
    // start is 16,000.
    Audio speech = comes_first ? said : other;
    append_silence(speech, random_.between(0, 0.15));
    const std::size_t offset = comes_first ? 0 : speech.size();
    append(speech, comes_first ? other : said);
    Take take = record(speech);
    take.start += offset;
    take.end = take.start + said.size();
    return take;
}

/// A smaller speaker has a higher speed, and so higher formants and a higher pitch.
Audio Studio::spoken(const Line& line, double speed) const {
    const Audio audio = speakers_.say(line);
    Audio result;
    // Starting at 1 and stopping two short of the end keeps p[-1] and p[2] inside the audio. A
    // speed of 1.15 turns 16,000 samples into 13,911.
    for (double at = 1; at + 2 < audio.size(); at += speed) {
        // the cubic through this sample and the next, with the slopes that their neighbours give
        const float* const p = &audio[static_cast<std::size_t>(at)];
        // The cubic gives p[0] at t = 0 and p[1] at t = 1, with equal slopes where two pieces
        // meet, so there are no steps or kinks.
        const float t = at - std::floor(at), slope = (p[1] - p[-1]) / 2, next = (p[2] - p[0]) / 2;
        const float rise = p[1] - p[0];
        result.push_back(
            p[0] + t * (slope + t * (3 * rise - 2 * slope - next + t * (slope + next - 2 * rise))));
    }
    return result;
}

/// What walls and things nearby throw back colours the sound, too.
Audio Studio::in_a_room(const Audio& audio) {
    const double loudness = random_.between(0, 0.35);
    const double decay = sample_rate * random_.between(0.005, 0.08);
    Audio result = audio;
    for (int echo = 0; echo < 24; ++echo) {
        // Most paths are short and few are long, at most 3.9 times the decay. Longer ones are
        // weaker, and the normal factor gives an echo either sign.
        const double path = -std::log(1 - random_.between(0, 0.98));
        const auto delay = 1 + static_cast<std::size_t>(decay * path);
        const float gain = loudness * random_.normal() * std::exp(-path / 2);
        // Reads the dry audio, not result, so that echoes aren't echoed again.
        for (std::size_t i = delay; i < audio.size(); ++i)
            result[i] += gain * audio[i - delay];
    }
    return result;
}

/// Gives the speech a room, a tilt, a level and noise.
Take Studio::record(const Audio& speech) {
    Audio audio;
    append_silence(audio, random_.between(0.3, 0.5));
    const std::size_t start = audio.size();
    append(audio, speech);
    append_silence(audio, 0.6); // while it lasts, the detector still hears the speech
    if (!random_.one_in(4)) audio = in_a_room(audio);
    const float tilt = random_.between(-0.4, 0.4);
    // Goes backwards so that audio[i - 1] is still unfiltered. A positive tilt favours low
    // frequencies, a negative one high frequencies.
    for (std::size_t i = audio.size() - 1; i > 0; --i)
        audio[i] += tilt * audio[i - 1];
    const double loudness = 3500 * std::pow(10, random_.between(-22, 0) / 20);
    // Measured on the speech alone, as the silence around it would lower the level and so raise
    // the gain.
    scale(audio, loudness / level(speech));
    add_surroundings(audio, loudness);
    // The phrase is still empty here; take() for phrases moves start and sets end.
    return {samples_of(audio), start, start, static_cast<float>(random_.between(0.88, 1.05))};
}

/// Half of all takes have music or talk behind them, and all have noise.
void Studio::add_surroundings(Audio& audio, double loudness) {
    const auto below = [&](double decibels) { return loudness * std::pow(10, -decibels / 20); };
    // 0 and 1 bring music, 2 brings talk, and 3 to 5 bring noise alone.
    const std::size_t kind = random_.below(6);
    if (kind < 3) {
        const Recordings& recordings = kind < 2 ? surroundings_.music : surroundings_.talk;
        add(audio, recordings.excerpt(audio.size(), below(random_.between(4, 22)), random_));
    }
    // Loud noise, 4 to 22 dB below the speech, comes only without music or talk, and then in four
    // of five takes.
    const bool is_quiet = kind < 3 || random_.one_in(5);
    add_noise(audio, below(is_quiet ? random_.between(25, 70) : random_.between(4, 22)), random_);
}

// Start and end are both 0, as there is no phrase in it.
Take Studio::surroundings() {
    const double loudness = 3500 * std::pow(10, random_.between(-30, 0) / 20);
    const std::size_t length = 4 * sample_rate;
    const Recordings& recordings = random_.one_in(2) ? surroundings_.music : surroundings_.talk;
    Audio audio = recordings.excerpt(length, loudness, random_);
    add_noise(audio, loudness * std::pow(10, -random_.between(10, 70) / 20), random_);
    return {samples_of(audio), 0, 0, static_cast<float>(random_.between(0.88, 1.05))};
}

} // namespace trainer
