#pragma once
// Something to call each built-in network with: a card where it would look for one.

#include "chip/host/neural/builtin/pictures.h"

namespace chip::builtin {

/// The inputs of a procedure. Each object has its card at another place, and so has each variant.
std::vector<Bytes> sample_inputs(std::uint32_t slot, std::uint32_t procedure,
                                 std::uint32_t variant = 0);

} // namespace chip::builtin
