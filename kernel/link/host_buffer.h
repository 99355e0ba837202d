#pragma once
// Memory that firmware and host share for an endpoint.

#include "kernel/link/wire.h"
#include "kernel/memory/mc.h"
#include "kernel/sync/wait.h"

#include <cstddef>
#include <cstdint>
#include <optional>

struct kor_mbi_endpoint;

/// A buffer of the host's, as the firmware uses it.
struct kor_host_buffer {
    std::byte* data = nullptr; ///< null: there is none
    std::size_t size = 0;
    kor_mc_cookie cookie = KOR_MC_INVALID_COOKIE;
    std::optional<std::uint64_t> offer{}; ///< the host's last answer, which may be all zeros

    /// Asks the host for so much, and maps what it offers. KOR_ST_NOT_ACTIVE when it stops the
    /// endpoint instead.
    kor_status borrow(std::uint32_t handle, std::size_t bytes, std::uint32_t flags);
    /// For the endpoint's callback.
    void take_offer(const kor_mbi_endpoint& endpoint, std::uint64_t message);
    /// The address may be that of any 64-bit word in a page. Replaces the buffer before.
    kor_status map(std::uint64_t physical, std::size_t bytes, std::uint32_t flags);
    void unmap();
};

/// Tells the host of memory that the endpoint shares with it. Without data it asks the host for so
/// much instead.
kor_status _kor_announce_memory(std::uint32_t endpoint, const std::byte* data, std::size_t size,
                                std::uint32_t time = KOR_FOREVER);
