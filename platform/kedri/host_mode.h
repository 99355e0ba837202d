#pragma once

#include <cstddef>
#include <span>

namespace kedri {

/// For bringing a board up: memory in the shared window, set before the environment is created.
/// The firmware then runs without a host, lends this to itself and prints on the serial port.
extern std::span<std::byte> memory_without_host;

} // namespace kedri
