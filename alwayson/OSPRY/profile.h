#pragma once
// What the rest of the hub tells the profiling service.

#include <cstdint>

/// The host is being woken, for the reason with that index.
void OSPRY_profile_wake(std::uint32_t index, std::uint64_t value);
