#pragma once

#include <cstdint>

namespace lindu {

/// What chip::Machine runs: as the processor's reset leads into the image.
void reset(std::uint64_t argument);

} // namespace lindu
