#pragma once
// Readable words for what the GPU's firmware reports.

#include "chip/devices/gpu/job.h"
#include "graphics/wire/reports.h"

namespace chip {

const char* gpu_data_master_name(GpuDataMaster data_master);
/// Without the end of the line.
void print_gpu_event(const graphics::wire::EventRecord& event);

} // namespace chip
