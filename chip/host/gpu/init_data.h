#pragma once
// Everything that the GPU's firmware gets with its first message.

#include "chip/host/gpu/shared_memory.h"
#include "graphics/wire/firmware_area.h"
#include "graphics/wire/host_config.h"
#include "graphics/wire/init_record.h"
#include "graphics/wire/power_record.h"

namespace chip {

/// The host's view of the records. They start with settings that work: the firmware manages the
/// power, switches an idle GPU off and looks for hangs. Change them before the firmware starts.
struct GpuInitData {
    explicit GpuInitData(GpuSharedMemory& memory);

    /// Lists what is shared so far, for the firmware's start.
    void describe_memory(const GpuSharedMemory& memory) const;
    /// For a firmware that starts anew: settings and statistics stay, queues and work don't.
    void forget_work(const GpuSharedMemory& memory) const;

    graphics::wire::InitHeader* header;
    graphics::wire::MemoryDescriptor* descriptors;
    graphics::wire::SequenceRecord* sequence; ///< for every power-up; empty
    graphics::wire::InitRecord* record;
    graphics::wire::FirmwareArea* area;
    graphics::wire::MapRequestRing* map_requests;
    graphics::wire::HostConfig* config;
    graphics::wire::PowerRecord* power;
    graphics::wire::FirmwareStatus* status;
};

} // namespace chip
