#pragma once

#include <cstdint>

namespace lindu {

/// Goes on under these tables, with all caches on.
void start_translation(std::uint64_t tables);
/// Every address is its own from here on, and nothing is cached. Only for code whose stack and data
/// stand at their own addresses.
void stop_translation();

} // namespace lindu
