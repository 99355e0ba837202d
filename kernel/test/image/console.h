#pragma once
// Words of a test image to its host.

#include <cstdint>

[[gnu::format(printf, 1, 2)]] void say(const char* format, ...);
