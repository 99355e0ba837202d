#pragma once

#include <cstdint>

/// Where the benchmark's firmware has its mailbox: the model's own place plus this. In between the
/// host listens.
inline constexpr std::uint32_t mailbox_place = 0x10000;
