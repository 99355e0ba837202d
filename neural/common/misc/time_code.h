#pragma once
// The accelerator's own clock, which stamps events and trace lines. For tasks.

#include <cstdint>

std::uint64_t IspTimeCodeGet();
std::uint32_t IspTimestampFrequency(); ///< ticks a microsecond
std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks);
