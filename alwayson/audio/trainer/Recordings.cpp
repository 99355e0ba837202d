/*
 * Decodes packaged music or talk into one long run of samples and cuts random excerpts from it.
 * The constructor finds the row for its cast and subject, runs a shell pipeline if the folder has
 * no decoded file yet, and loads that file whole. Afterwards excerpt() only reads samples_, and
 * its choices come from the caller's Random.
 */
#include "alwayson/audio/trainer/Recordings.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <stdexcept>

namespace trainer {
namespace {

// Without headers, the outputs of several runs can be joined, and every two bytes are a sample.
#define SOUND " -ac 1 -ar 16000 -f s16le - "

/// Commands that decode a list of files.
constexpr const char* songs =
    "while read -r file; do ffmpeg -v fatal -nostdin -i \"$file\"" SOUND "; done";
// Raw G.722 can be joined and decoded as one stream. Songs need an ffmpeg each, with -nostdin, or
// it would eat the list that the loop reads.
constexpr const char* prompts = "xargs cat | ffmpeg -v fatal -f g722 -i -" SOUND;

struct Collection {
    Cast cast;
    Subject subject;
    const char *file, *packages, *decoder;
};
// Talk has no kept-out row, so asking for it throws.
constexpr Collection collections[] = {
    {Cast::training, Subject::music, "music", "hyperrogue-music singularity-music", songs},
    {Cast::training, Subject::talk, "talk",
     "asterisk-core-sounds-en-g722 asterisk-core-sounds-ru-g722", prompts},
    {Cast::kept_out, Subject::music, "other-music", "asc-music", songs},
};

} // namespace

Recordings::Recordings(Cast cast, Subject subject, const std::filesystem::path& folder) {
    const auto* const found = std::ranges::find_if(collections, [&](const Collection& each) {
        return each.cast == cast && each.subject == subject;
    });
    if (found == std::end(collections)) throw std::runtime_error("there are no such recordings");

    // The final name appears only once the decoder reports success, so a broken run isn't taken
    // for a finished one.
    const std::string file = folder / found->file, partial = file + ".part";
    // The packages are large, and nothing else needs them.
    const std::string command =
        std::string("'" SETUP "' ") + found->packages + " && dpkg -L " + found->packages +
        " | grep -E '[.](g722|mp3|ogg)$' | LC_ALL=C sort | " + found->decoder + " >'" + partial +
        "' && mv '" + partial + "' '" + file + "'";
    if (!std::filesystem::exists(file) && std::system(command.c_str()) != 0)
        throw std::runtime_error("failed: " + command);
    samples_.resize(std::filesystem::file_size(file) / 2);
    std::ifstream(file, std::ios::binary)
        .read(reinterpret_cast<char*>(samples_.data()), 2 * samples_.size());
}

Audio Recordings::excerpt(std::size_t length, double loudness, Random& random) const {
    constexpr double silent = 100;
    for (int tries = 0; length < samples_.size() && tries < 1000; ++tries) {
        const auto from = samples_.begin() + random.below(samples_.size() - length);
        Audio audio(from, from + length);
        const double own = level(audio);
        // Scaling up near-silence would give little but noise: from level 10 to 3500 is a gain of
        // 350.
        if (own < silent) continue;
        scale(audio, loudness / own);
        return audio;
    }
    throw std::runtime_error("nothing is heard in the recordings");
}

} // namespace trainer
