#pragma once
// Endpoint 3: the host reads the kernel's trace out of memory that both share.

#include "kernel/devices/device.h"

/// An operation besides the common ones: the ring runs full, and the host should read. The start
/// gets the ring (kernel/diagnostics/kdebug.h) as its output, and gives it its memory.
inline constexpr std::uint32_t KOR_KDEBUG_FLUSH = 12;

kor_status KOR_dev_kdebug_mbi_dispatch(kor_device* device, std::uint32_t operation,
                                       std::uint64_t argument, void* out);
