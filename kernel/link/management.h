#pragma once
// Endpoint 0, over which the firmware and its host agree on everything else: the protocol's
// version, which endpoints are open, and power states.

#include "kernel/status.h"
#include "kernel/threads/workloop.h"

#include <cstdint>

/// Waits until the host has done its part and runs.
void KOR_mgmt_wait_for_services();

/// Tells the host what has become of the coprocessor's own state, or that it has followed the
/// host's. KOR_ST_NOT_PRESENT without the endpoint.
kor_status KOR_platform_ack_local_power_state(std::uint32_t state);
kor_status KOR_platform_ack_remote_power_state(std::uint32_t state);

struct kor_management_endpoint {
    enum Link : std::uint32_t {
        reset = 1,
        hello_sent,
        version_accepted,
        up,
        version_refused = 0x1000,
    };
    std::uint32_t state = reset;
    std::uint32_t route = 0;
    std::uint32_t handle = 0;
    std::uint32_t hello = 0;        ///< the low half of the host's reply
    std::uint32_t host_options = 0; ///< 20 bits of the same
    std::uint32_t power_state = 0;  ///< of the coprocessor, as the link knows it
    kor_event_source loop{};
    std::uint8_t services_ready = 0;
    bool started = false;
};
extern kor_management_endpoint management_endpoint;

/// Attaches the endpoint and its event source, and lets the link follow the power state.
kor_status _kor_management_start(std::uint32_t handle);
