#pragma once
// Small networks for tests, the same on every processor.

#include "chip/host/neural/network.h"

#include <cstddef>
#include <span>

namespace chip {

/// One to six convolutions and poolings, with scales that keep their results from being all
/// clamped.
Network random_network(std::uint32_t seed);
void fill_randomly(std::span<std::byte> bytes, std::uint32_t seed);

/// FNV-1a: goes on from an earlier digest.
std::uint32_t digest(std::span<const std::byte> bytes, std::uint32_t earlier = 0x811C9DC5);

} // namespace chip
