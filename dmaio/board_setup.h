#pragma once
// What the host tells of the board: which devices there are, where the blocks are that only it
// knows, and settings of registers. A description that can't be right stops the firmware.

#include "dmaio/host_region.h"
#include "kernel/devices/device.h"

namespace dmaio {

extern host_region device_table;
extern host_region register_windows;

/// Creates the endpoints of all devices.
void device_table_load();
/// Places the power manager and the blocks that aren't built in.
void mmio_windows_apply();

/// Masked writes to a device's registers.
struct Tunables {
    host_region list;
    kor_device* const* device;
};
extern Tunables wrapper_tunables, shim_tunables;
/// Nothing without a list.
void tunables_apply(const Tunables& tunables);

/// Registers that have lost their values get them again.
void tunables_reapply();
void tunables_power_callback(void*, std::uint32_t previous, std::uint32_t next);

} // namespace dmaio
