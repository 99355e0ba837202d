#pragma once
// What a data master's registers held when its work ended or was stopped.

#include "graphics/wire/field.h"

#include <array>

namespace graphics::wire {

/// For the host, which sizes parameter buffers by them.
union RenderStatistics {
    WIRE_SIZE(36);
    WIRE_AT(0, most_pages, u32); ///< that a render has needed
    WIRE_AT(4, most_pages_in_use, u32);
    WIRE_AT(8, restores, u32);
    WIRE_AT(12, resumes, u32);
    WIRE_AT(32, reset, u32); ///< the host wants them to start anew
};

/// Where vertex work has left its geometry: its render starts from that, and after a partial render
/// the vertex work itself.
union WorkRecord {
    WIRE_SIZE(200);
    /// Registers of the slot. The first counts blocks of four pages, the second single pages.
    WIRE_AT(0, values, std::array<u64, 14>);
    WIRE_AT(160, resume_address, u64);
    WIRE_AT(176, state_address, u64);
    WIRE_AT(184, statistics, Pointer<RenderStatistics>);
    WIRE_AT(192, total_pages, u32); ///< over all partial renders
};
static_assert(sizeof(WorkRecord) == 200);

/// What is kept of work that was stopped and will go on.
union kqoSavedContext {
    WIRE_SIZE(280);
    WIRE_AT(0, valid, u32);
    // pixel work
    WIRE_AT(4, progress, std::array<u64, 2>);
    WIRE_AT(264, buffer_state, std::array<u64, 2>);
    // vertex work
    WIRE_AT(36, restart_address, u64); ///< the host's
    WIRE_AT(44, stream_state, std::array<u64, 2>);
    WIRE_AT(68, first_bank, std::array<u64, 4>);
    WIRE_AT(100, second_bank, std::array<u64, 4>);
    WIRE_AT(132, bank_state, u64);
};
static_assert(sizeof(kqoSavedContext) == 280);

} // namespace graphics::wire
