#pragma once
// The node that moves frames: at each event as many as fit, from the one node upstream to all nodes
// downstream. Its two switches are passed on to all of them.

#include "alwayson/OSPRY/sensors/Systick.h"
#include "alwayson/audio/graph/VemraZEPHAudioNode.h"

namespace audio {

/// Starts by itself at a wake hint, when the host has asked it to.
class VemraZEPHAudioIOHandler : public VemraZEPHAudioNode {
  public:
    VemraZEPHAudioIOHandler(Code identifier, VemraZEPHAudioPropertyTable& table,
                            const Wiring& wiring, const ZEPHChannelControl& channels);
    OSPRYResult wakeHint() override;

  protected:
    ~VemraZEPHAudioIOHandler() = default;
    OSPRYResult _setProperty(std::uint32_t id, OSPRYBytes data) override;

  private:
    OSPRYResult startAndTellHost();
};

class VemraZEPHAudioEventIO : public VemraZEPHAudioIOHandler {
    using super = VemraZEPHAudioIOHandler;

  public:
    struct Transfers {
        std::span<std::byte> buffer;
        std::uint32_t mostPerEvent;
    };
    VemraZEPHAudioEventIO(Code identifier, VemraZEPHAudioPropertyTable& table, const Wiring& wiring,
                          const ZEPHChannelControl& channels, const Transfers& transfers)
        : super(identifier, table, wiring, channels), mAudioBuffer(transfers.buffer),
          mostTransfers_(transfers.mostPerEvent) {}

    OSPRYResult init(AudioProvider* inProvider, RunLoop* inRunLoop) override;

  protected:
    ~VemraZEPHAudioEventIO() = default;
    OSPRYResult _setProperty(std::uint32_t inProperty, OSPRYBytes inPropertyData) override;
    /// On the run loop.
    void eventEntry();

  private:
    OSPRYResult _propagate(std::uint32_t id, std::uint32_t on);
    bool _transfer(bool& endOfStream);

    const std::span<std::byte> mAudioBuffer;
    const std::uint32_t mostTransfers_;

  protected:
    std::uint32_t unloggedEvents_ = 0; ///< to come, while it isn't running
};

/// Its events are ticks.
class VemraZEPHAudioTimerEventIO final : public VemraZEPHAudioEventIO, SystickUser {
  public:
    VemraZEPHAudioTimerEventIO(Code identifier, VemraZEPHAudioPropertyTable& table,
                               const Wiring& wiring, const ZEPHChannelControl& channels,
                               const Transfers& transfers, std::uint32_t milliseconds)
        : VemraZEPHAudioEventIO(identifier, table, wiring, channels, transfers),
          period_(milliseconds * 1000) {}

  private:
    OSPRYResult _performStateChange(Transition inTy, bool& outPending) override {
        return _performAudioStep(inTy, outPending);
    }
    OSPRYResult _startAudio(bool&) override;
    OSPRYResult _stopAudio(bool&) override;
    void tick(std::uint64_t) override { eventEntry(); }

    const std::uint32_t period_; ///< microseconds
    bool knowsSource_ = false;
};

} // namespace audio
