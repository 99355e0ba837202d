#pragma once

#include "chip/devices/isp/job.h"

#include <map>

namespace camera::test {

/// What a frame's jobs find, by offset. A table stands at its port, with a sum of its entries.
using Registers = std::map<std::uint32_t, std::uint32_t>;

void note_registers(const chip::isp::Job& job, Registers& found);

} // namespace camera::test
