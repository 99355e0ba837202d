#pragma once
// The registers of the selected slot, to the host's memory and back.

#include "graphics/wire/context.h"

#include <cstdint>

namespace graphics {

// Where the geometry is in the parameter buffer.
void store_vertex_geometry(wire::WorkRecord& work);
void load_vertex_geometry(const wire::WorkRecord& work);
void load_pixel_geometry(const wire::WorkRecord& work);
/// For vertex work that has written nothing yet.
void start_geometry(wire::WorkRecord& work);
/// Adds the pages that the geometry takes to the work's total, and answers that.
std::uint32_t count_pages(wire::WorkRecord& work);

/// Names the work in the trace.
struct TracedWork {
    std::uint32_t value;
    std::uint64_t owner;
};

// Saves pixel work.
void kqoSaveContextDirect(wire::kqoSavedContext& saved, TracedWork work);
void kqoRestoreContextDirect(const wire::kqoSavedContext& saved, TracedWork work);
// Saves vertex work, where the slot has to do its part.
void kqoSaveContextHandshake(wire::kqoSavedContext& saved, TracedWork work);
void kqoRestoreContextHandshake(const wire::kqoSavedContext& saved, const wire::WorkRecord& record,
                                TracedWork work);
/// Compute work saves itself: only the host's word says so.
void kqoMarkDone(wire::u32& word, TracedWork work);

} // namespace graphics
