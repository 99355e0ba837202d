#pragma once
// The wrapper around a coprocessor core: starting it starts the platform, device by device.

#include "kernel/devices/device.h"

/// Its register window may be moved with KOR_dev_configure_mmio before the start.
extern kor_device* const KOR_DEV_WISPWRAP;

kor_status KOR_dev_wispwrap_v2_dispatch(kor_device* device, std::uint32_t operation,
                                        std::uint64_t argument, void* out);
