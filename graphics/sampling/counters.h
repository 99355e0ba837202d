#pragma once
// The counters that the host has chosen, in the GPU and in the samples.

#include "graphics/wire/command.h"

#include <cstdint>
#include <span>

namespace graphics {

/// At the start of sampling, and at every power-up.
void kqoSetUpCounters();

/// How many of them a work sample has.
std::uint32_t entries_in_use();

/// Whether the values have to be frozen before they are read.
bool needs_snapshot();

/// One value for each entry in use, at the place that the entry names. False when all are zero and
/// nobody wants to see that.
bool read_counters(std::span<std::uint64_t> values, const wire::RenderCommand* finished_render);

/// Four words for each counter block that is there. Answers how many.
std::size_t read_counter_blocks(std::span<std::uint64_t> values);

} // namespace graphics
