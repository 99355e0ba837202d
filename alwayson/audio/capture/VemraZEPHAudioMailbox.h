#pragma once
// The way to the host: every block goes there as a report, and into a history that the host gets
// whenever it wakes.

#include "alwayson/audio/capture/AudioPacket.h"
#include "alwayson/audio/capture/VemraZEPHAudioChannelExtractor.h"
#include "alwayson/audio/graph/VemraZEPHAudioNode.h"

namespace audio {

/// The latest frames, reduced to some channels.
class VemraZEPHAudioLocalCircularBuffer {
  public:
    explicit VemraZEPHAudioLocalCircularBuffer(std::span<std::byte> storage) : storage_(storage) {}

    /// Another layout of the frames empties it.
    void setExtractor(const VemraZEPHAudioChannelExtractor& extractor);
    void clear();
    void append(OSPRYBytes frames);
    /// The older one first.
    std::array<OSPRYBytes, 2> pieces() const;

  private:
    const std::span<std::byte> storage_;
    VemraZEPHAudioChannelExtractor extractor_;
    std::size_t capacity_ = 0; ///< of whole frames
    std::size_t write_ = 0;
    bool wrapped_ = false;
};

class VemraZEPHAudioMailbox final : public VemraZEPHAudioNode {
    using super = VemraZEPHAudioNode;

  public:
    static constexpr std::uint32_t largest_payload = 3584;

    VemraZEPHAudioMailbox(VemraZEPHAudioPropertyTable& table, const Wiring& wiring,
                          std::span<std::byte> history);

    OSPRYResult init(AudioProvider* inProvider, RunLoop* inRunLoop) override;
    OSPRYResult notificationCallback(OSPRYService::EndpointEvent event,
                                     std::uint64_t argument) override;
    void setHistoryExtractor(const VemraZEPHAudioChannelExtractor& extractor);

  private:
    OSPRYResult _setProperty(std::uint32_t id, OSPRYBytes data) override;
    OSPRYResult _performStateChange(Transition inType, bool& outPending) override;
    OSPRYResult _startAudio(bool&) override;
    OSPRYResult _stopAudio(bool&) override;
    std::uint32_t _outputFramesAvailable() override;
    OSPRYResult _writeOutputFrames(OSPRYBytes frames, const StreamPlace& place) override;
    OSPRYResult _buildReport(OSPRYBytes frames, const StreamPlace& place);
    OSPRYResult _dispatchLiveData();

    struct [[gnu::packed, gnu::aligned(8)]] {
        AudioReportPrefix prefix;
        AudioPacket<largest_payload> packet;
    }
    outgoing_;
    std::uint32_t sequence_ = 0;
    std::optional<std::uint64_t> failureLoggedAt_;
    VemraZEPHAudioLocalCircularBuffer history_;
    AudioReportPrefix historyEnd_; ///< of its last block
};

} // namespace audio
