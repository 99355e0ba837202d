#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

/// Tells whether records have changed, without keeping them. Of a span it is what that shows.
std::uint64_t fingerprint(const auto&... records) {
    std::uint64_t hash = 0xCBF29CE484222325;
    const auto add = [&](std::span<const std::byte> bytes) {
        for (const std::byte byte : bytes)
            hash = (hash ^ static_cast<std::uint8_t>(byte)) * 0x100000001B3;
    };
    const auto bytesOf = [](const auto& record) -> std::span<const std::byte> {
        if constexpr (requires { std::as_bytes(record); })
            return std::as_bytes(record);
        else
            return std::as_bytes(std::span(&record, 1));
    };
    (add(bytesOf(records)), ...);
    return hash;
}
