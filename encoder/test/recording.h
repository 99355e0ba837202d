#pragma once

#include "chip/host/encoder/encoder_system.h"

#include <functional>
#include <map>

/// A session that remembers what went in and what the model reconstructed, and has ffmpeg judge
/// what came out.
class Recording : public chip::EncoderSession {
  public:
    Recording(chip::EncoderSystem& system, const chip::SessionSettings& settings);

    /// The next so many pictures of `clip`.
    bool encodeNext(unsigned count = 1);
    /// Opens, encodes and finishes.
    bool record(unsigned count) { return open() && encodeNext(count) && finish(); }

    /// Empty if every frame was answered with success, the stream decodes without a word to the
    /// model's reconstructions, and each is within the quantiser step of this QP of its source.
    /// Dropped frames are left out.
    std::string fault(int qp, bool alsoInWavefronts = true) const;
    /// The test fails unless there is none.
    void expectRight(int qp, bool alsoInWavefronts = true) const;
    void expectRight() const { expectRight(settings().qp); }

    /// Numbered pictures unless a test sets another; each client has a clip of its own.
    std::function<chip::VideoPicture(unsigned number)> clip;
    std::map<unsigned, chip::VideoPicture> sources, reconstructions; ///< by number
};
