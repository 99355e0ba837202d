#pragma once
// The smallest firmware with a host link: it answers every message of its endpoint.

#include "kernel/link/endpoint.h"

#include <cstdint>

namespace korvo_demo {

/// The endpoints of the kernel, most of which only keep messages here, and the firmware's own.
inline constexpr kor_endpoint endpoints[] = {
    {0, 32, "management"}, {1, 8, "crashlog"},    {2, 256, "syslog"},
    {3, 8, "kdebug"},      {4, 8, "ioreporting"}, {6, 64, "demo"},
};
inline constexpr std::uint32_t endpoint = 6;

constexpr std::uint64_t answer_to(std::uint64_t message) { return message + 1; }

/// Never returns.
void main();

} // namespace korvo_demo
