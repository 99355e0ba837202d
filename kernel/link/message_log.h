#pragma once
// The latest messages between firmware and host, and the section with them in crash logs.

#include <cstddef>
#include <cstdint>

struct kor_mbi_route;

struct kor_mbi_log_entry {
    std::uint64_t endpoint;
    std::uint64_t message;
    std::uint64_t time; ///< in ticks; bits 0 and 1 tell the direction
};
static_assert(sizeof(kor_mbi_log_entry) == 24);

struct kor_mbi_log {
    std::uint32_t capacity;
    std::uint32_t count; ///< of all messages so far; the ring's place is this modulo the capacity
    std::uint32_t endpoint_mask; ///< bit n: endpoint n, n + 32 and so on
    kor_mbi_log_entry* entries;
};

enum class kor_mbi_direction : std::uint8_t { sent, received };

/// Does nothing without a log.
void _kor_mbi_log_add(kor_mbi_log* log, kor_mbi_direction direction, std::uint32_t endpoint,
                      std::uint64_t message);

/// Writes the section of a route, whose number is the argument.
std::size_t _kor_mbi_crashlog_callback(void* route, std::byte* out, std::size_t room);
