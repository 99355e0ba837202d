#pragma once
// Endpoint 1: the host lends memory for crash logs, is told when there is one, and may ask for one.

#include "kernel/status.h"

#include <cstddef>
#include <cstdint>

kor_status _kor_crashlog_endpoint_start(std::uint32_t handle);

/// Tells the host where a crash log is. Waits while the mailbox is full, in every context.
kor_status _kor_crashlog_buffer_flush(const std::byte* buffer, std::size_t size);
