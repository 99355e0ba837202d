#pragma once
// Values that the host may read at any time: each is described once, and refreshed when the host
// asks for it.

#include "kernel/containers/list.h"
#include "kernel/link/wire.h"
#include "kernel/status.h"

#include <cstdint>
#include <span>

struct kor_reporter {
    using Kind = kor_io_record::Kind;
    using enum kor_io_record::Kind;

    std::uint64_t key; ///< eight characters, the first in the top byte
    Kind kind;
    const char* name; ///< the host sees 16 characters, of the group as well
    const char* group;
    std::uint32_t unit; ///< both for the host alone
    std::uint64_t scale;
    std::uint32_t values; ///< 1 unless they have names
    /// On the thread that serves the host. May store 16 bytes at `detail`, of which the host sees
    /// the first 8.
    std::uint64_t (*value)(const kor_reporter& reporter, std::uint32_t index, void* detail);

    kor_link<kor_reporter> link{};
    std::uint32_t place = 0; ///< in the buffer
};

// KOR_ST_NOT_ACTIVE while the host lends no memory for reports, as without an endpoint for them.

/// The description stays where it is. When the coprocessor or the host has been off, reports must
/// be added anew: a power callback that is registered after the start of the platform comes in
/// time. KOR_ST_NO_MEMORY when the buffer is full.
kor_status _kor_ioreporting_add(kor_reporter* reporter);

/// Names values, from `first` on; 8 characters at most. KOR_ST_NOT_SUPPORTED for a single value.
kor_status _kor_ioreporting_update(std::uint64_t key, std::uint32_t first,
                                   std::span<const char* const> names);
kor_status _kor_ioreporting_update_one(std::uint64_t key, std::uint32_t index, const char* name);
