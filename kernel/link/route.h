#pragma once
// A mailbox interface and its endpoints, as the kernel keeps them.

#include "kernel/containers/queue.h"
#include "kernel/devices/mailbox.h"
#include "kernel/link/endpoint.h"
#include "kernel/link/mbi.h"
#include "kernel/link/message_log.h"

#include <cstdint>
#include <span>

struct kor_mbi_endpoint {
    static constexpr std::uint32_t started = 1 << 0; ///< by the host
    static constexpr std::uint32_t held = 1 << 1;    ///< nothing may be sent for now
    static constexpr std::uint32_t overflowed = 1 << 24;

    std::uint32_t state;
    const char* name;
    std::uint8_t flag;
    kor_queue queue; ///< of messages that nobody has taken yet
    kor_mbi_callback callback;
    void* argument;

    bool may_send() const { return (state & (started | held)) == started; }
};

struct kor_mbi_route {
    static constexpr std::uint32_t enabled = 1 << 0;
    static constexpr std::uint32_t unknown_endpoint = 1 << 30; ///< a message for one was dropped

    std::uint32_t state;
    kor_device* outbox;
    kor_device* inbox;
    kor_mailbox_kind kind;
    std::uint32_t highest;        ///< endpoint number
    std::uint64_t bitmap;         ///< bit n: there is an endpoint n
    kor_mbi_endpoint** endpoints; ///< by number; null where there is none
    kor_mbi_log* log;

    /// Null when there is no such endpoint.
    kor_mbi_endpoint* endpoint(std::uint32_t number) const {
        return number <= highest ? endpoints[number] : nullptr;
    }
};

inline constexpr std::uint32_t kor_mbi_route_count = 8;
extern kor_mbi_route* _mbi_routes[kor_mbi_route_count]; ///< null where none is built

constexpr std::uint32_t _kor_mbi_route_of(std::uint32_t handle) { return handle >> 8; }
constexpr std::uint32_t _kor_mbi_number_of(std::uint32_t handle) { return handle & 0xff; }

/// The route of that number, or why there is none.
kor_status _kor_mbi_find(std::uint32_t number, kor_mbi_route** route);
kor_status _kor_mbi_find(std::uint32_t handle, kor_mbi_route** route, kor_mbi_endpoint** endpoint);

/// Builds the first route, with these endpoints.
kor_status _kor_mbi_route_build(std::span<const kor_endpoint> table);
/// Switches the mailbox and its interrupts on or off.
kor_status _kor_mbi_route_enable(std::uint32_t number, bool on);

/// The host lets the endpoint send, or no longer. Safe in interrupt handlers.
kor_status _kor_mbi_endpoint_start(std::uint32_t handle);
kor_status _kor_mbi_endpoint_stop(std::uint32_t handle);
