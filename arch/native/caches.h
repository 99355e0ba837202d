#pragma once
// A data cache that nobody else sees into.
//
// What the firmware maps cached shows it a second copy of the memory. A line goes from one to the
// other only when the firmware cleans or invalidates it: host and devices see nothing before the
// clean, the firmware sees nothing of theirs before the invalidation. A real cache also writes
// lines back and drops them when it likes; this one never does, so that a forgotten step always
// shows. Nor does it see a store that writes what the line has already: the line stays clean. The
// program's own text, data and stacks stay coherent.

#include "arch/cache.h"
#include "arch/native/memory.h"

namespace arch::native {

/// What stands behind a cached mapping of a physical address.
std::byte* cache_view(std::uint64_t physical);
bool is_in_cache(std::uint64_t physical);

/// Takes those pages into the cache that aren't yet.
void fill_cache(Range physical);
/// Without writing anything back: memory is gone, or the processor has lost its power.
void empty_cache(Range physical);

/// See go_on_after_fork().
void separate_cache();

} // namespace arch::native
