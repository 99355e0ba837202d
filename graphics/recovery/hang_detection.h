#pragma once

#include "graphics/core/shared.h"

#include <cstdint>

namespace graphics {

/// The group of slots has work, and doesn't wait for memory that others have to free.
bool should_move(DataMaster kind, std::uint32_t group);

/// Looks at the progress registers of every data master that has work. Those that stand still are
/// reported to the recovery thread.
void detect_hangs();

} // namespace graphics
