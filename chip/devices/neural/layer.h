#pragma once
// One layer, worked out from its registers.

#include "chip/devices/neural/layer_registers.h"

#include <cstddef>
#include <functional>
#include <optional>
#include <span>

namespace chip::layer {

enum class Access : std::uint8_t { read, write };
/// Empty where the engine gets nothing.
using Memory = std::function<std::span<std::byte>(Place place, std::uint64_t size, Access access)>;

/// Answers the number of elementary steps that it took. Nothing, and no byte written, when the
/// registers make no sense or name memory that isn't there.
std::optional<std::uint64_t> compute(const Registers& layer, const Memory& memory);

} // namespace chip::layer
