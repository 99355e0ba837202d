#pragma once
// Endpoints: numbered channels of 64-bit messages between the firmware and its host, all through
// one mailbox. A handle is an endpoint's number, with the number of its mailbox interface from
// bit 8 on.

#include "kernel/status.h"
#include "kernel/sync/wait.h"

#include <cstdint>

/// Gets each message as it arrives, in interrupt context. With bit 0 of the answer set it is done
/// with; otherwise it waits to be received.
using kor_mbi_callback = std::uint32_t (*)(void* argument, std::uint64_t message);

// KOR_ST_NOT_FOUND for an endpoint that the image doesn't have, KOR_ST_NOT_PRESENT for a mailbox
// interface that isn't there, KOR_ST_NOT_ACTIVE for one that is switched off.
kor_status KOR_mbi_endpoint_attach(std::uint32_t handle, kor_mbi_callback callback, void* argument);

/// At most `time` microseconds: 0 never waits and is the only time for interrupt handlers,
/// KOR_FOREVER never gives up. Waits until the host has started the endpoint (KOR_ST_NOT_ACTIVE if
/// it doesn't) and until there is room in the mailbox (KOR_ST_FULL, KOR_ST_TIMED_OUT).
kor_status KOR_mbi_endpoint_send_msg(std::uint32_t handle, std::uint64_t message,
                                     std::uint32_t time);
/// The same for the next message from the host: KOR_ST_EMPTY without waiting, KOR_ST_TIMED_OUT
/// after it.
kor_status KOR_mbi_endpoint_receive_msg(std::uint32_t handle, std::uint64_t* message,
                                        std::uint32_t time);

/// Keeps the latest messages of the endpoints whose bits are set, for crash logs.
kor_status KOR_mbi_create_log(std::uint32_t route, std::uint32_t entries,
                              std::uint32_t endpoint_mask);
