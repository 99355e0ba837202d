#pragma once
// The files of data/, for tests, demonstrations and benchmarks. Empty when one can't be read.

#include "chip/files.h"

#include <cstdint>
#include <cstring>

namespace audio_data {

inline std::vector<std::byte> keyword_blob() {
    return chip::read_file("../alwayson/audio/data/hey_ellix.bin")
        .value_or(std::vector<std::byte>());
}

inline std::vector<std::int16_t> recording(const char* path) {
    const auto bytes = chip::read_file(path);
    if (!bytes) return {};
    std::vector<std::int16_t> samples(bytes->size() / 2);
    std::memcpy(samples.data(), bytes->data(), 2 * samples.size());
    return samples;
}

// At 16 kHz, in a voice that the model wasn't trained on.
inline auto phrase() { return recording("../alwayson/audio/data/hey_ellix.s16"); }
/// "Hey Alex, is it late?"
inline auto other_words() { return recording("../alwayson/audio/data/other_words.s16"); }

} // namespace audio_data
