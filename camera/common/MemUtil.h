#pragma once

#include <cstdint>

/// A cheap value to know a buffer's contents again by, from at most `limit` bytes at its start.
std::uint16_t CRC16Truncated(const std::uint32_t* pData, std::uint64_t sizeInByte,
                             std::uint64_t limit);
