#pragma once
// The way to another service of the hub: hands it every block, reduced to some channels.

#include "alwayson/audio/capture/AudioPacket.h"
#include "alwayson/audio/capture/VemraZEPHAudioChannelExtractor.h"
#include "alwayson/audio/data_callback.h"
#include "alwayson/audio/graph/VemraZEPHAudioNode.h"

namespace audio {

class VemraZEPHDataCallback final : public VemraZEPHAudioNode {
  public:
    VemraZEPHDataCallback(VemraZEPHAudioPropertyTable& table, const Wiring& wiring);

    OSPRYResult setPropertyForHost(std::uint32_t id, OSPRYBytes data) override;
    /// When the channels change, the next packet is marked as a discontinuity.
    void setExtractor(const VemraZEPHAudioChannelExtractor& extractor);

  private:
    static constexpr std::size_t room =
        DataCallbackRegistration::largest_packet - sizeof(AudioPacketHeader);

    OSPRYResult _performStateChange(Transition inTy, bool& outPending) override {
        return _performAudioStep(inTy, outPending);
    }
    OSPRYResult _startAudio(bool&) override;
    std::uint32_t _outputFramesAvailable() override { return room / sizeof(std::int16_t); }
    OSPRYResult _writeOutputFrames(OSPRYBytes frames, const StreamPlace& place) override;

    alignas(4) AudioPacket<room> ring_[4];
    std::size_t next_ = 0;
    bool discontinuity_ = false;
    VemraZEPHAudioChannelExtractor extractor_;
    DataCallbackRegistration registration_;
};

} // namespace audio
