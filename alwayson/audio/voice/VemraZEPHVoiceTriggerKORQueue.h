#pragma once
// Carries packets from the audio run loop to the thread "voicetrigger", which is less urgent. The
// audio service soon reuses a packet's buffer, so the queue keeps a copy.

#include "alwayson/audio/data_callback.h"
#include "kernel/containers/queue.h"

namespace voice {

struct VoiceTriggerQueueMessage {
    std::uint64_t timeStamp, sampleTime;
    OSPRYBytes packet;
};
static_assert(sizeof(VoiceTriggerQueueMessage) == 32);

class VemraZEPHVoiceTriggerKORQueue {
  public:
    using Callback = void (*)(void* context, const VoiceTriggerQueueMessage& message);
    static constexpr std::uint32_t stackSize = 6144, priority = 13;

    /// The first call starts the thread.
    static VemraZEPHVoiceTriggerKORQueue& Get();

    void setCallback(Callback callback, void* context) { context_ = context, callback_ = callback; }
    std::uint32_t count() const { return KOR_queue_count(&queue_); }
    /// Never waits. One thread at a time.
    OSPRYResult tryAdd(VoiceTriggerQueueMessage message);

  private:
    static constexpr std::uint32_t capacity = 8;

    VemraZEPHVoiceTriggerKORQueue();
    void run();

    Callback callback_ = nullptr;
    void* context_ = nullptr;
    kor_queue queue_;
    /// One more than may wait, for the packet that the thread is working on.
    alignas(4) std::byte copies_[capacity + 1][audio::DataCallbackRegistration::largest_packet];
    std::size_t nextCopy_ = 0;
    alignas(16) std::byte stack_[stackSize];
};

} // namespace voice
