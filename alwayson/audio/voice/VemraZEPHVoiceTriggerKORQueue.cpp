#include "alwayson/audio/voice/VemraZEPHVoiceTriggerKORQueue.h"

#include "alwayson/audio/dsp/lanes.h"
#include "alwayson/audio/wire.h"
#include "kernel/threads/thread.h"

namespace voice {

VemraZEPHVoiceTriggerKORQueue& VemraZEPHVoiceTriggerKORQueue::Get() {
    static VemraZEPHVoiceTriggerKORQueue queue;
    return queue;
}

VemraZEPHVoiceTriggerKORQueue::VemraZEPHVoiceTriggerKORQueue() {
    if (const auto status = KOR_queue_init(&queue_, capacity, sizeof(VoiceTriggerQueueMessage)))
        KOR_abort("VemraZEPHVoiceTriggerKORQueue::ctor() failed to create KOR_queue, status: 0x%x",
                  status);
    const auto entry = [](void* self) { static_cast<VemraZEPHVoiceTriggerKORQueue*>(self)->run(); };
    if (KOR_thread_create("voicetrigger", entry, this, stack_, stackSize, priority)) return;
    KOR_queue_destroy(&queue_);
    KOR_abort("VemraZEPHVoiceTriggerKORQueue::ctor() failed to create KOR_thread");
}

void VemraZEPHVoiceTriggerKORQueue::run() {
    for (VoiceTriggerQueueMessage message;;)
        if (KOR_queue_remove(&queue_, &message) == KOR_ST_OK && callback_)
            callback_(context_, message);
}

OSPRYResult VemraZEPHVoiceTriggerKORQueue::tryAdd(VoiceTriggerQueueMessage message) {
    const std::span<std::byte> copy = copies_[nextCopy_];
    if (count() >= capacity || message.packet.size() > copy.size()) return OSPRY_ERR_NO_RESOURCES;
    message.packet = {copy.data(),
                      dsp::copy(copy.data(), message.packet.data(), message.packet.size())};
    if (KOR_queue_try_add(&queue_, &message) != KOR_ST_OK) return OSPRY_ERR_NO_RESOURCES;
    nextCopy_ = (nextCopy_ + 1) % std::size(copies_);
    return OSPRY_OK;
}

} // namespace voice
