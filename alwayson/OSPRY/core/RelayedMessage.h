#pragma once
// A short message of another service, as it waits in a queue.

#include "alwayson/OSPRY/core/request.h"
#include "kernel/threads/event_queue.h"

struct RelayedMessage {
    /// Nothing when it is too long.
    static std::optional<RelayedMessage> of(OSPRYBytes bytes) {
        RelayedMessage message;
        if (bytes.size() > sizeof message.data) return std::nullopt;
        message.size = bytes.size();
        std::ranges::copy(bytes, message.data);
        return message;
    }
    OSPRYBytes bytes() const { return {data, size}; }

    std::size_t size = 0;
    std::byte data[16] = {};
};
static_assert(sizeof(RelayedMessage) == kor_event_queue::item_size);
