#pragma once
// Music and other people's talk, from Debian's packages. The benchmark plays other music than the
// trainer.

#include "alwayson/audio/trainer/speech.h"

namespace trainer {

enum class Subject { music, talk };

class Recordings {
  public:
    /// Keeps them in the folder, at 16 kHz.
    Recordings(Cast cast, Subject subject, const std::filesystem::path& folder);

    /// From anywhere in them, at this level.
    Audio excerpt(std::size_t length, double loudness, Random& random) const;
    const std::vector<std::int16_t>& samples() const { return samples_; }

  private:
    std::vector<std::int16_t> samples_;
};

} // namespace trainer
