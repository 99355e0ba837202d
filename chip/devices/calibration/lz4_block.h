#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace chip::calibration {

/// Packs data into a block of LZ4's format, with the first match that comes along.
std::vector<std::byte> lz4_block(std::span<const std::byte> data);

} // namespace chip::calibration
