#pragma once
// Endpoint 4: reports in memory that firmware and host share.

#include "kernel/status.h"

#include <cstdint>

kor_status _kor_ioreporting_start(std::uint32_t handle);
