/*
 * Runs a model blob over recorded samples and collects the triggers. Ask accepted before reset or
 * hear, as creation can fail. hear does not reset, so a second call carries on from the first
 * unless reset comes between.
 */
#pragma once
// The firmware's detector with a buffer of its own, fed as the hub feeds it.

#include "alwayson/audio/keyword/nde.h"
#include "alwayson/audio/trainer/blob_writer.h"

#include <algorithm>

namespace trainer {

class Detector {
  public:
    explicit Detector(std::span<const std::byte> blob) : buffer_(BlobDescription::buffer_size) {
        // The blob goes to the front of the buffer and must not be larger than it.
        std::ranges::copy(blob, buffer_.begin());
        context_ = nde_create(buffer_, blob.size());
    }
    // A copy would destroy the same context twice.
    Detector(const Detector&) = delete;
    ~Detector() { nde_destroy(context_); }

    bool accepted() const { return context_ != nullptr; }
    void reset() { nde_reset(context_); }

    /// The states at the triggers.
    std::vector<VoiceTriggerEngineState> hear(std::span<const std::int16_t> samples,
                                              std::size_t packet = 320) {
        std::vector<VoiceTriggerEngineState> triggers;
        for (std::size_t at = 0; at < samples.size(); at += packet) {
            // The last packet may be short: 1000 samples go in as 320, 320, 320 and 40.
            const int count = static_cast<int>(std::min(packet, samples.size() - at));
            bool triggered = false;
            nde_process(context_, &samples[at], count, &triggered, &state);
            if (triggered) triggers.push_back(state);
        }
        return triggers;
    }

    VoiceTriggerEngineState state{};

  private:
    Blob buffer_;
    nde_context* context_;
};

} // namespace trainer
