/*
 * Keeps a fixed table of clients and sends them events as service messages. Each entry holds one
 * client, with a bit for each kind it subscribed to and another for each kind it has yet to hear.
 * A send walks the table, takes the lock for one entry at a time to pick its client, and lets go
 * of it before the message leaves. State events go to everybody when the value changes, and
 * otherwise to newcomers alone.
 */
#include "alwayson/proximity/QuentiZephClientManager.h"

#include "alwayson/proximity/log.h"

#include <utility>

OSPRYResult QuentiZephClientManager::subscribe(OSPRYServiceRecord* client, Kind kind) {
    const kor_lock_guard guard(lock_);
    auto entry = std::ranges::find(entries_, client, &Entry::client);
    if (entry == entries_.end()) {
        entry = std::ranges::find(entries_, nullptr, &Entry::client);
        if (entry == entries_.end()) return OSPRY_ERR_NO_SPACE;
        QUENTI_LOG(debug, "Adding client : %p", static_cast<void*>(client));
        *entry = {client};
    }
    // The shift binds tighter than the mask, so this tests a single bit. A second subscription to
    // the same kind is refused.
    if (entry->subscriptions >> kind & 1) return OSPRY_ERR_GENERAL;
    entry->subscriptions |= 1 << kind;
    // Lets a newcomer get the next state event even if the value stays as it was.
    entry->pending |= 1 << kind;
    return OSPRY_OK;
}

void QuentiZephClientManager::unsubscribe(OSPRYServiceRecord* client, Kind kind) {
    const kor_lock_guard guard(lock_);
    const auto entry = std::ranges::find(entries_, client, &Entry::client);
    // The condition itself clears the bit. The entry is given up only when no other kind is left
    // in it.
    if (entry == entries_.end() || (entry->subscriptions &= ~(1 << kind)) != 0) return;
    QUENTI_LOG(debug, "Removing client : %p", static_cast<void*>(client));
    *entry = {};
}

std::uint8_t QuentiZephClientManager::stateSubscribers() {
    const kor_lock_guard guard(lock_);
    return static_cast<std::uint8_t>(std::ranges::count_if(
        entries_, [](const Entry& entry) { return entry.subscriptions >> state & 1; }));
}

std::optional<std::uint64_t> QuentiZephClientManager::send(Kind kind, bool toAll,
                                                           OSPRYBytes event) {
    const std::uint64_t began = OSPRY_get_current_timestamp();
    bool has_sent = false;
    for (Entry& entry : entries_) {
        OSPRYServiceRecord* client = nullptr;
        {
            const kor_lock_guard guard(lock_);
            // With subscriptions 0b11 and pending 0b01, kind 0 passes but kind 1 doesn't, unless
            // the event is for all.
            if ((entry.subscriptions & (toAll ? ~0 : entry.pending)) >> kind & 1)
                client = entry.client;
            entry.pending &= ~(1 << kind);
        }
        if (!client) continue;
        OSPRY_service_send_message(client, event.data(), event.size(), this);
        has_sent = true;
    }
    return has_sent ? std::optional(OSPRY_get_current_timestamp() - began) : std::nullopt;
}

void QuentiZephClientManager::sendMode(zeph::proximity::Mode requested) {
    if (const auto took = send(mode, true, OSPRY_bytes_of(ModeEvent{mode, requested})))
        QUENTI_LOG(debug, "Detection mode event dispatched to Zeph clients, took %llu us",
                   Quenti_llu(*took));
}

void QuentiZephClientManager::sendState(std::uint8_t sequence, std::uint64_t scanStart,
                                        std::uint16_t value) {
    const StateEvent event{
        state, {{zeph::proximity::StateReport::id, sequence, 0, 0, scanStart}, value, 0}};
    if (const auto took =
            send(state, std::exchange(last_value_, value) != value, OSPRY_bytes_of(event)))
        QUENTI_LOG(debug, "Prox state event dispatched to Zeph clients, took %llu us",
                   Quenti_llu(*took));
}
