#pragma once
// What a chain has to tell others. It waits here until the chain's lock is released, so that a
// receiver may call the chain again.

#include "alwayson/audio/graph/VemraZEPHAudioNodeBase.h"

#include <variant>

namespace audio {

struct DeferredEvent {
    /// Kinds come in pairs that share a body.
    enum Kind : std::uint32_t {
        none,
        first_callback,
        second_callback,
        notify_2, ///< the node hears of event 2
        notify_1,
        completion,
        second_completion,
    };
    struct Callbacks {
        using Data = std::array<std::uint8_t, 24>;
        using Function = void (*)(std::uint32_t value, void* argument, const Data* data);

        Data data{};
        Function first = nullptr;
        void* argument = nullptr;
        Function second = nullptr;
    };

    /// One whose body doesn't suit its kind is ignored.
    void deliver() const;

    Kind kind = none;
    std::variant<ClientPowerRequest, Callbacks, VemraZEPHAudioNodeBase*> body{};
    std::uint32_t value = 0; ///< of a completion, the status
};

class DeferredEventRing {
  public:
    /// A full ring drops the event.
    void add(const DeferredEvent& event);
    std::optional<DeferredEvent> take();

  private:
    kor_lock lock_{};
    std::array<DeferredEvent, 5> events_{};
    std::size_t first_ = 0, count_ = 0;
};

} // namespace audio
