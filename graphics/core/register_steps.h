#pragma once
// Sequences of register accesses as data.

#include "graphics/wire/host_config.h"

#include <cstdint>
#include <span>

namespace graphics {

/// The register becomes (old & keep) | value; it is read only if something is kept.
struct RegisterStep {
    std::uint32_t offset;
    std::uint8_t bytes;
    std::uint64_t keep;
    std::uint64_t value;
};

constexpr RegisterStep write32(std::uint32_t offset, std::uint32_t value) {
    return {offset, 4, 0, value};
}
constexpr RegisterStep write64(std::uint32_t offset, std::uint64_t value) {
    return {offset, 8, 0, value};
}
constexpr RegisterStep replace32(std::uint32_t offset, std::uint32_t mask, std::uint32_t value) {
    return {offset, 4, ~mask, value};
}
constexpr RegisterStep replace64(std::uint32_t offset, std::uint64_t mask, std::uint64_t value) {
    return {offset, 8, ~mask, value};
}
constexpr RegisterStep set32(std::uint32_t offset, std::uint32_t bits) {
    return replace32(offset, bits, bits);
}
constexpr RegisterStep set64(std::uint32_t offset, std::uint64_t bits) {
    return replace64(offset, bits, bits);
}

void run(const RegisterStep& step, wire::Window window = wire::Window::gpu);
void run(std::span<const RegisterStep> steps, wire::Window window = wire::Window::gpu);

} // namespace graphics
