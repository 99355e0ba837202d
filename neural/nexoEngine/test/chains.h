#pragma once
// The random networks that are run natively, where XNNPACK judges them, and on the image.

#include <cstdint>

inline constexpr std::uint32_t chain_count = 300; ///< the seeds count from 0
/// The digest of all their outputs, as XNNPACK has them.
inline constexpr std::uint32_t chains_digest = 0x8D05A4E9;
