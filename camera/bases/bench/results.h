#pragma once
// What the benchmark's firmware counts.

#include <cstdint>

enum Operation : std::uint32_t { plain_command, filter_setting, filter_query, operations };
