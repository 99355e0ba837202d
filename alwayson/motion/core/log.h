#pragma once
// How motion code logs and traces. Nothing is formatted here: a record is the address of its
// format, which has to be a literal, and a word for each argument (two for 64 bits).

#include <array>
#include <bit>
#include <cstdint>
#include <span>
#include <type_traits>

/// The firmware fills this in. The algorithms also run without it, in tools and benchmarks.
struct VQDiagnostics {
    void (*log)(const char* format, std::span<const std::uint32_t> words) = nullptr;
    void (*trace)(std::uint32_t event, std::span<const std::uint32_t> values) = nullptr;
    std::int8_t level = 1; ///< details are kept from 2 on
};
inline constinit VQDiagnostics VQ_diagnostics;

template <typename... Arguments>
[[gnu::noinline]] void VQ_log(const char* format, Arguments... arguments) {
    std::array<std::uint32_t, 2 * sizeof...(Arguments)> words{};
    std::size_t count = 0;
    [[maybe_unused]] const auto add = [&]<typename T>(T value) {
        if constexpr (std::is_floating_point_v<T>) {
            words[count++] = std::bit_cast<std::uint32_t>(static_cast<float>(value));
        } else {
            words[count++] = static_cast<std::uint32_t>(value);
            if constexpr (sizeof(T) == 8) words[count++] = static_cast<std::uint32_t>(value >> 32);
        }
    };
    (add(arguments), ...);
    if (VQ_diagnostics.log) VQ_diagnostics.log(format, {words.data(), count});
}

/// A record of level 2.
template <typename... Arguments>
void VQ_log_detail(const char* format, Arguments... arguments) {
    if (VQ_diagnostics.level >= 2) VQ_log(format, arguments...);
}

template <typename... Values>
void VQ_trace(std::uint32_t event, Values... values) {
    const std::array<std::uint32_t, sizeof...(Values)> words{static_cast<std::uint32_t>(values)...};
    if (VQ_diagnostics.trace) VQ_diagnostics.trace(event, words);
}

/// For a command whose numbers would spoil an estimate.
template <typename Opcode>
void VQ_log_unusable(Opcode opcode) {
    VQ_log("Ignoring command 0x%02x: a value is out of range.", opcode);
}
