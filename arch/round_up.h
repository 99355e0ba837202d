#pragma once

#include <cstddef>
#include <cstdint>

namespace arch {

/// To a multiple of any granule but 0.
constexpr std::size_t round_up(std::size_t value, std::size_t granule) {
    return (value + granule - 1) / granule * granule;
}
inline std::byte* round_up(std::byte* address, std::size_t granule) {
    const auto value = reinterpret_cast<std::uintptr_t>(address);
    return address + (round_up(value, granule) - value);
}

} // namespace arch
