#pragma once

#include "arch/mmio.h"

#include <type_traits>

namespace arch {

/// Clears some bits of a register, then sets some. Not atomic.
template <RegisterWord T>
void change(std::uintptr_t address, std::type_identity_t<T> cleared, std::type_identity_t<T> set) {
    write<T>(address, static_cast<T>((read<T>(address) & ~cleared) | set));
}
inline void change32(std::uintptr_t address, std::uint32_t cleared, std::uint32_t set) {
    change<std::uint32_t>(address, cleared, set);
}
inline void change64(std::uintptr_t address, std::uint64_t cleared, std::uint64_t set) {
    change<std::uint64_t>(address, cleared, set);
}

} // namespace arch
