#pragma once
// The other services that want to hear of the detection's state or mode. Thread-safe; no lock is
// held while a client is told.

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/proximity/wire.h"

class QuentiZephClientManager {
  public:
    enum Kind : std::uint8_t { state, mode, kinds };
    struct ModeEvent {
        Kind kind;
        zeph::proximity::Mode mode;
    };
    struct [[gnu::packed]] StateEvent {
        Kind kind = state;
        zeph::proximity::StateReport report;
    };

    OSPRYResult subscribe(OSPRYServiceRecord* client, Kind kind);
    void unsubscribe(OSPRYServiceRecord* client, Kind kind);
    std::uint8_t stateSubscribers();

    void sendMode(zeph::proximity::Mode requested);
    /// To those who haven't heard this value yet.
    void sendState(std::uint8_t sequence, std::uint64_t scanStart, std::uint16_t value);

  private:
    struct Entry {
        OSPRYServiceRecord* client = nullptr;        ///< null: free
        std::uint8_t subscriptions = 0, pending = 0; ///< a bit for each kind
    };

    /// The microseconds that it has taken; nothing when nobody was told.
    std::optional<std::uint64_t> send(Kind kind, bool toAll, OSPRYBytes event);

    kor_lock lock_{};
    std::array<Entry, 4> entries_{};
    std::uint16_t last_value_ = 0;
};
