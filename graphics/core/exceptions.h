#pragma once

namespace graphics {

/// Before a fault stops the firmware, the host gets to see all that the cache still holds.
void kqoRegisterCacheFlushHooks();

/// All of the data cache, or as much as may matter when that is too large.
void clean_whole_cache();

} // namespace graphics
