#pragma once

#include "kernel/devices/timebase.h"

#include <cstdint>

namespace dmaio {

inline constexpr std::uint64_t never = ~std::uint64_t{0};

/// Ticks of the timebase.
inline std::uint64_t now() { return KOR_DEV_CALL("dmaio", kor_time::get_ticks, KOR_DEV_TIMEBASE); }

} // namespace dmaio
