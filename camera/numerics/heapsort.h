#pragma once

#include <cstdint>

/// Sorts records in place, without further memory; fewer than seven keep the order of equals.
/// `compare` is positive when its first record belongs after its second. -1 for records without a
/// size.
std::int32_t bmHeapsort(void* base, std::int64_t count, std::uint64_t size,
                        std::int32_t (*compare)(const void*, const void*));
