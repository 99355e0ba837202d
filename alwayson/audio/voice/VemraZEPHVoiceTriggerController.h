#pragma once
// The voice trigger's states, commands and counters, and the way of a packet to the engine and of
// an event to the host. One lock covers all of it, so a command waits while a packet is analysed.
//
//     "null" -> "init" -> "redy" -configure-> "cnfg" -start-> "runn" -reset-> "cnfg"

#include "alwayson/OSPRY/core/RunLoop.h"
#include "alwayson/audio/voice/VemraZEPHVoiceTriggerEngine.h"
#include "alwayson/audio/voice/VemraZEPHVoiceTriggerKORQueue.h"
#include "kernel/sync/lock.h"

namespace voice {

using VoiceTriggerLock = kor_lock;

class VemraZEPHVoiceTriggerController {
  public:
    using SendTrigger = OSPRYResult (*)(void* context, std::uint16_t reportType, OSPRYBytes event,
                                        std::uint32_t count);

    VemraZEPHVoiceTriggerController();

    void init() { mProperties[kPropertyState] = state::initialised; }
    OSPRYResult start(SendTrigger inSendTriggerFunc, void* context);
    void systemReady(RunLoop& loop);

    // OSPRY_ERR_UNSUPPORTED leaves the request to the service's base.
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request);
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request);
    OSPRYResult setProperty(std::uint32_t id) const;

    OSPRYResult enqueueData(const VoiceTriggerQueueMessage& message);
    OSPRYResult setKeshamInfo(const audio::KeshamInfo& info);

  private:
    using Self = VemraZEPHVoiceTriggerController;

    OSPRYResult _ping(OSPRYRequest& request);
    OSPRYResult _hello(OSPRYRequest& request);
    OSPRYResult _configure(OSPRYRequest& request);
    OSPRYResult _start();
    OSPRYResult _reset();
    OSPRYResult _offline(const char* format) const;

    void _processMsg(const VoiceTriggerQueueMessage& message);
    OSPRYResult _processAudio(const VoiceTriggerQueueMessage& message, std::size_t length);
    OSPRYResult _process(OSPRYBytes payload, TriggerPlace place);
    OSPRYResult _handleEvents(TriggerEvent event, const TriggerPlace& place);
    OSPRYResult _sendTriggerEvent(const TriggerPlace& place);
    OSPRYResult _sendTriggerEventV2(const TriggerPlace& place);
    OSPRYResult _sendEarlyTriggerEvent(const TriggerPlace& place);
    OSPRYResult _sendTimeoutEvent(const TriggerPlace& place);
    OSPRYResult _invokeTimeoutCB(const TriggerPlace& place);
    OSPRYResult _send(TriggerEvent event, std::uint16_t reportType, const TriggerPlace& place,
                      std::uint32_t count);
    void _autoShutoff();

    /// Lets the host try its side out: a trigger after some seconds, with nothing spoken.
    struct TestHarness {
        void init(RunLoop& loop);
        OSPRYResult processCommand(OSPRYRequest& request);
        OSPRYResult triggerAfter(std::uint8_t seconds);
        void triggerTimerEntry();

        Self* const mController;
        RunLoop* mRunLoop = nullptr;
        TimerRunLoopEventSource timer{};
    };

    VoiceTriggerLock mLock{};
    std::uint32_t mProperties[kPropertyCount] = {};
    SendTrigger mSendTrigger = nullptr;
    void* mSendTriggerContext = nullptr;
    TimerRunLoopEventSource autoShutoff_;
    TestHarness mTestHarness{this};
};

/// Holds the engine's configuration, and its tables behind that.
std::span<std::byte> OSPRY_scratch_buffer_get();

} // namespace voice
