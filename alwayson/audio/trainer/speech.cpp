/*
 * Makes up sentences, has speech synthesisers say them, and offers the arithmetic on samples that
 * the rest of the trainer uses. Speakers splits voice variants and dictionary words between the
 * casts, and line() turns a speaker and a text into a shell or Festival command. The command's
 * hash names its sound file: rehearse() runs the commands whose files are absent, and say() later
 * loads and trims the result. So rehearse() has to come before say(), and lines drawn again from
 * the same seed reuse their files.
 */
#include "alwayson/audio/trainer/speech.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>
#include <map>
#include <numbers>
#include <numeric>
#include <regex>
#include <stdexcept>

namespace trainer {
namespace {

// Festival's voices of other languages speak with an accent. Two voices of flite's are recordings
// of people whom Festival has, too, and so aren't here.
const Speaker speakers[] = {
    {Synthesiser::festival, "kal_diphone", "Hey", "Ellix", "Ell icks"},
    {Synthesiser::festival, "ked_diphone", "Hey", "Ellix", "Ell icks"},
    {Synthesiser::festival, "cmu_us_slt_arctic_hts", "Hey", "Ellix", "Ell icks"},
    {Synthesiser::festival, "suo_fi_lj_diphone", "Hei", "Elliks"},
    {Synthesiser::festival, "hy_fi_mv_diphone", "Hei", "Eliks"},
    {Synthesiser::festival, "lp_diphone", "Ei", "Elics"},
    {Synthesiser::festival, "pc_diphone", "Ei", "Elics"},
    {Synthesiser::festival, "czech_dita", "Hej", "Eliks"},
    {Synthesiser::festival, "czech_krb", "Hej", "Eliks"},
    {Synthesiser::festival, "czech_machac", "Hej", "Eliks"},
    {Synthesiser::festival, "czech_ph", "Hej", "Eliks"},
    {Synthesiser::flite, "awb"},
    {Synthesiser::flite, "rms"},
};

// One is picked evenly, so the accent that stands here twice is heard twice as often.
constexpr const char* accents[] = {"en-us",          "en-us",     "en-gb",
                                   "en-gb-x-rp",     "en-us-nyc", "en-gb-scotland",
                                   "en-gb-x-gbclan", "en-029",    "en-gb-x-gbcwmd"};

constexpr const char* small_words[] = {
    "the", "a",    "and",  "of",   "to",   "in",   "is",    "it",    "that", "they", "we",
    "you", "he",   "she",  "was",  "for",  "on",   "with",  "at",    "by",   "this", "have",
    "say", "well", "tell", "will", "make", "next", "likes", "takes", "day",  "way",  "six"};

/// They have a vowel, an L or an X of the phrase.
constexpr const char* close_words[] = {
    "they",  "say",   "day",    "way",   "a",     "the",   "have", "well",  "tell",
    "will",  "next",  "likes",  "takes", "six",   "licks", "legs", "lakes", "lacks",
    "looks", "links", "locks",  "lists", "lips",  "let",   "less", "left",  "live",
    "leaks", "hello", "else",   "elbow", "all",   "ill",   "fell", "sell",  "bell",
    "mix",   "fix",   "sticks", "kicks", "checks"};

constexpr const char* close_names[] = {
    "Alex", "Alexa", "Felix", "Ellen", "Ella", "Ellie", "Elliot",  "Alice", "Eric", "Elvis",
    "Alan", "Helen", "Emma",  "Max",   "Nick", "Lex",   "Phoenix", "Onyx",  "Elsa", "Eddie"};

// Throws if the command can't start, reports failure or prints nothing. In a pipeline, the shell
// reports the status of the last command. Lines of 255 characters or more would come back in
// pieces.
std::vector<std::string> lines_of(const std::string& command) {
    std::vector<std::string> lines;
    std::FILE* const pipe = popen(command.c_str(), "r");
    for (char line[256]; pipe && std::fgets(line, sizeof line, pipe);)
        lines.emplace_back(line, std::strcspn(line, "\n"));
    if (!pipe || pclose(pipe) != 0 || lines.empty()) throw std::runtime_error("failed: " + command);
    return lines;
}

/// From the first to the last 10 ms that come within 32 dB of the loudest.
Audio trimmed(const Audio& audio) {
    constexpr std::size_t block = sample_rate / 100;
    std::vector<double> levels;
    // An incomplete block at the end is left out.
    for (auto at = audio.begin(); audio.end() - at >= std::ptrdiff_t{block}; at += block)
        levels.push_back(level({at, at + block}));
    if (levels.empty()) throw std::runtime_error("a synthesiser has said nothing");
    // A factor of 40 is 32 dB: if the loudest block has 4,000, those from 100 on count. The
    // loudest itself passes, so both searches below find something.
    const auto audible = [least = std::ranges::max(levels) / 40](double v) { return v >= least; };
    const auto first = std::ranges::find_if(levels, audible) - levels.begin();
    // base() points one past the last audible block. With levels of 10, 4,000, 50, 200 and 20,
    // first is 1 and end is 4, and the weak block between the loud ones stays.
    const auto end = std::find_if(levels.rbegin(), levels.rend(), audible).base() - levels.begin();
    return {audio.begin() + first * block, audio.begin() + end * block};
}

} // namespace

// The Box-Muller transform, which turns two even draws into a normal one. Taking the draw from 1
// keeps a draw of 0 from giving the logarithm of 0.
double Random::normal() {
    const double radius = std::sqrt(-2 * std::log(1 - between(0, 1)));
    return radius * std::cos(between(0, 2 * std::numbers::pi));
}

// Both casts go through the same sorted list of variants and the same dictionary and take opposite
// parts, so they share neither. The table of Festival's and flite's voices isn't split.
Speakers::Speakers(Cast cast, std::filesystem::path folder) : folder_(std::move(folder)) {
    std::filesystem::create_directories(folder_);
    const bool kept_out = cast == Cast::kept_out;

    // Every fifth variant is kept out, twenty of them.
    const auto all = lines_of("espeak-ng --voices=variant | grep -o '!v/[A-Za-z0-9]*' | cut -c4- |"
                              " grep -vx Mr | LC_ALL=C sort");
    for (std::size_t i = 0; i < all.size(); ++i)
        if ((i % 5 == 2 && i < 100) == kept_out) variants_.push_back(all[i]);

    // The dictionary is split in runs, so that a word's inflections mostly stay together.
    const auto dictionary =
        lines_of("LC_ALL=C grep -xE '[A-Za-z][a-z]{2,9}' /usr/share/dict/words");
    // For example, "help", "index" and "talks" match. Such words go into similar_words_ and stay
    // in words_ as well.
    const std::regex similar(
        "^h?el|^al[ei]|l[eiy]x|[aei]l+[iy]c|ell[ie]|licks|[ie]x$|[eai]l.*[kc]s$",
        std::regex::icase);
    // Words 0 to 15 are kept out, 16 to 47 are for training, 48 to 63 are kept out again, and so
    // on.
    for (std::size_t i = 0; i < dictionary.size(); ++i) {
        if ((i / 16 % 3 == 0) != kept_out) continue;
        words_.push_back(dictionary[i]);
        if (std::regex_search(dictionary[i], similar)) similar_words_.push_back(dictionary[i]);
    }
}

std::vector<Speaker> Speakers::of(Synthesiser synthesiser) const {
    std::vector<Speaker> found;
    if (synthesiser == Synthesiser::espeak)
        for (const std::string& variant : variants_)
            found.push_back({synthesiser, variant});
    // The table has no voices of espeak's, so this adds nothing to the variants.
    std::ranges::copy_if(speakers, std::back_inserter(found), [&](const Speaker& speaker) {
        return speaker.synthesiser == synthesiser;
    });
    return found;
}

// The command leaves its output's name open as the variable "file", which rehearse() sets in front
// of it. The text is put between quotes, single ones for the shell and double ones for Festival,
// and so mustn't contain them.
Line Speakers::line(const Speaker& speaker, const std::string& text, Random& random) {
    // Four characters are enough: 0.873412 becomes "0.87". The numbers are part of the command,
    // and so of the file's name.
    const auto number = [&](double low, double high) {
        return std::to_string(random.between(low, high)).substr(0, 4);
    };
    // -D turns dither off, which would add random noise, and the lower volume leaves room for
    // peaks that resampling raises.
    const std::string into_file = " | sox -V1 -D -v 0.8 -t wav - -t s16 -r 16000 $file";
    switch (speaker.synthesiser) {
    case Synthesiser::espeak: {
        // These are drawn one after another in statements of their own, so that a seed gives the
        // same command with any compiler.
        const std::string pitch = number(30, 70), speed = number(130, 210);
        const std::string accent = random.pick(accents);
        return {"sh", "espeak-ng --stdout -v " + accent + "+" + speaker.name + " -s " + speed +
                          " -p " + pitch + " '" + text + "'" + into_file};
    }
    case Synthesiser::flite:
        return {"sh", "flite -voice " + speaker.name + " --setf duration_stretch=" +
                          number(0.85, 1.3) + " -o /dev/stdout -t '" + text + "'" + into_file};
    case Synthesiser::festival:
        break;
    }
    // Festival takes Scheme, not shell. It resamples and writes raw samples itself, so sox isn't
    // needed.
    return {"festival",
            "(voice_" + speaker.name + ") (Parameter.set 'Duration_Stretch " + number(0.7, 1.3) +
                ") (let ((said (utt.synth (Utterance Text \"" + text +
                "\")))) (utt.wave.resample said 16000) (utt.save.wave said file 'raw))"};
}

Line Speakers::phrase(const Speaker& speaker, Random& random) {
    constexpr const char* pauses[] = {" ", " ", ", "};
    constexpr const char* endings[] = {"", "", "!", "?", ","};
    // Two of three have no comma between the words, and two of five end without punctuation.
    const std::string pause = random.pick(pauses), ending = random.pick(endings);
    return line(speaker, speaker.call + pause + speaker.called + ending, random);
}

// Anything that changes the command, even the pitch alone, gives another file. std::hash may
// differ between standard libraries, and then the files are made anew.
std::filesystem::path Speakers::file_of(const Line& line) const {
    return folder_ / std::to_string(std::hash<std::string>{}(line.command));
}

// Deals the lines out in turn to four scripts for each program, runs all scripts at once and waits
// for them. Lines that have a file already are skipped, so a run that was broken off goes on where
// it stopped.
void Speakers::rehearse(const std::vector<Line>& lines) const {
    constexpr std::size_t at_once = 4;
    std::map<std::string, std::ofstream> scripts;
    std::string performance = "cd '" + folder_.string() + "'; ";
    std::size_t count = 0;
    for (const Line& line : lines) {
        if (exists(file_of(line))) continue;
        const std::string name = line.program + std::to_string(count++ % at_once);
        std::ofstream& script = scripts[name];
        // The first line for a script also adds the script to the performance, so each is started
        // once and none is empty.
        if (!script.is_open()) {
            script.open(folder_ / name);
            performance += line.program + " " + name + " </dev/null >/dev/null 2>&1 & ";
        }
        // Names without a folder will do, as the performance changes into the folder first. A file
        // gets its final name only after it is written, so exists() doesn't take half a file for a
        // whole one.
        const std::string file = file_of(line).filename(), partial = file + ".part";
        const std::string move = "mv " + partial + " " + file;
        if (line.program == "festival")
            // The Czech voices vary at random, but a line sounds the same whenever it is spoken.
            script << "(set! czech-rand-range 1) (srand " << line.command.size()
                   << ") (set! file \"" << partial << "\") " << line.command << " (system \""
                   << move << "\")\n";
        else
            script << "file=" << partial << "; " << line.command << " && " << move << '\n';
    }
    // Destroying the streams writes out and closes the scripts, which has to happen before the
    // shell reads them.
    scripts.clear();
    // What fails leaves no file, and say() tells so.
    if (std::system((performance + "wait").c_str()) != 0)
        throw std::runtime_error("failed: " + performance);
}

// Throws if the line was never rehearsed or its command failed, and also if the sound is shorter
// than 10 ms.
Audio Speakers::say(const Line& line) const {
    const std::filesystem::path file = file_of(line);
    if (!exists(file)) throw std::runtime_error("failed: " + line.command);
    std::vector<std::int16_t> samples(file_size(file) / 2);
    std::ifstream(file, std::ios::binary)
        .read(reinterpret_cast<char*>(samples.data()), 2 * samples.size());
    return trimmed({samples.begin(), samples.end()});
}

// Makes 8 to 19 words, half of them from a fixed list and half from the dictionary. If it is to be
// close, the fixed list is close_words, and about half of the dictionary's words are similar ones.
std::string Speakers::sentence(Random& random, bool is_close) const {
    std::string text = random.one_in(8) ? "Hey " : "";
    for (std::size_t count = 8 + random.below(12); count > 0; --count) {
        if (random.one_in(2))
            text += is_close ? random.pick(close_words) : random.pick(small_words);
        else
            text += random.pick(is_close && random.one_in(2) ? similar_words_ : words_);
        text += random.one_in(12) ? ", " : " ";
    }
    return text + (random.one_in(4) ? "?" : ".");
}

// Of eight, one has the name without its call, three have another name, one has a word before
// "licks" or "likes", and three have a similar word.
std::string Speakers::near_miss(Random& random) const {
    constexpr const char* calls[] = {"Hey", "Hey", "Hey", "Hey", "they", "say", "a", "okay", "the"};
    const std::string call = random.pick(calls);
    switch (random.below(8)) {
    case 0:
        return (random.one_in(2) ? "" : std::string("with ")) + "Ellix";
    case 1:
    case 2:
    case 3:
        return call + " " + random.pick(close_names);
    // The call isn't said here; it only decides between the two endings, four times in nine for
    // "licks".
    case 4:
        return random.pick(words_) + (call == "Hey" ? " licks" : " likes");
    default:
        return call + " " + random.pick(similar_words_);
    }
}

// The root of the mean square. The 0.0 makes the sum a double, as a float would lose precision
// over long audio. Empty audio gives NaN.
double level(const Audio& audio) {
    return std::sqrt(std::inner_product(audio.begin(), audio.end(), audio.begin(), 0.0) /
                     audio.size());
}

void scale(Audio& audio, double gain) {
    for (float& sample : audio)
        sample *= gain;
}

// Stops at the end of the shorter one, so audio keeps its length.
void add(Audio& audio, const Audio& other) {
    std::ranges::transform(audio, other, audio.begin(), std::plus{});
}

// The deviation of this noise is also its level(), so it can be set against the loudness of
// speech.
void add_noise(Audio& audio, double deviation, Random& random) {
    for (float& sample : audio)
        sample += deviation * random.normal();
}

void append(Audio& to, const Audio& more) { to.insert(to.end(), more.begin(), more.end()); }

// resize() fills with zeros. Parts of a sample are dropped: 0.15 s are 2,400 samples at 16 kHz.
void append_silence(Audio& audio, double seconds) {
    audio.resize(audio.size() + static_cast<std::size_t>(seconds * sample_rate));
}

// Loud sums can leave the range of 16 bits. Clamping turns 40,000 into 32,767, where the bare
// conversion would wrap it to -25,536, a loud click.
std::vector<std::int16_t> samples_of(const Audio& audio) {
    std::vector<std::int16_t> samples;
    for (const float sample : audio)
        samples.push_back(
            static_cast<std::int16_t>(std::lrint(std::clamp(sample, -32768.0f, 32767.0f))));
    return samples;
}

} // namespace trainer
