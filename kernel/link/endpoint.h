#pragma once
// What an image's record says about an endpoint of the host link.

#include <cstdint>

struct kor_endpoint {
    std::uint32_t number;
    std::uint32_t capacity; ///< messages from the host that can wait
    const char* name;
    std::uint8_t flag = 0; ///< for the image's own use
};

/// The numbers that the kernel serves by itself.
namespace kor_endpoints {
inline constexpr std::uint32_t management = 0;
inline constexpr std::uint32_t crashlog = 1;
inline constexpr std::uint32_t syslog = 2;
inline constexpr std::uint32_t kdebug = 3;
inline constexpr std::uint32_t io_reporting = 4;
inline constexpr std::uint32_t last_system = 5;
} // namespace kor_endpoints
