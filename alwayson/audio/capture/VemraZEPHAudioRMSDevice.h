#pragma once
// The level meter: for each channel a running mean of the squared samples. Full scale reads 10^2.5.

#include "alwayson/audio/graph/VemraZEPHAudioNode.h"

namespace audio {

class VemraZEPHAudioRMSDevice final : public VemraZEPHAudioNode {
    using super = VemraZEPHAudioNode;

  public:
    VemraZEPHAudioRMSDevice(VemraZEPHAudioPropertyTable& table, const Wiring& wiring);
    OSPRYResult init(AudioProvider* inProvider, RunLoop* inRunLoop) override;

  private:
    OSPRYResult _setProperty(std::uint32_t id, OSPRYBytes data) override;
    std::uint32_t _outputFramesAvailable() override { return INT32_MAX; }
    OSPRYResult _writeOutputFrames(OSPRYBytes frames, const StreamPlace&) override;
    std::int32_t square(OSPRYBytes frames, std::size_t frame, std::size_t channel) const;

    float levels_[4] = {};
};

} // namespace audio
