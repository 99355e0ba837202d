#pragma once
// Access to device registers. The monitor that runs the images decodes exactly the instructions
// that this header emits, and the native build hands each access to the device models, so no other
// code may reach a register. Addresses are the firmware's own (translated) ones.

#include <concepts>
#include <cstdint>

namespace arch {

template <typename T>
concept RegisterWord = std::same_as<T, std::uint8_t> || std::same_as<T, std::uint16_t> ||
    std::same_as<T, std::uint32_t> || std::same_as<T, std::uint64_t>;

/// One 128-bit entry: always moved by a single paired access, never as two halves.
struct Word128 {
    std::uint64_t low = 0;
    std::uint64_t high = 0;
    bool operator==(const Word128&) const = default;
};

template <RegisterWord T>
T read(std::uintptr_t address);
template <RegisterWord T>
void write(std::uintptr_t address, T value);
Word128 read128(std::uintptr_t address);
void write128(std::uintptr_t address, Word128 value);

inline std::uint32_t read32(std::uintptr_t address) { return read<std::uint32_t>(address); }
inline std::uint64_t read64(std::uintptr_t address) { return read<std::uint64_t>(address); }
inline void write32(std::uintptr_t address, std::uint32_t value) { write(address, value); }
inline void write64(std::uintptr_t address, std::uint64_t value) { write(address, value); }

} // namespace arch

#ifdef FW_IMAGE
#include "arch/aarch64/mmio.h"
#else
#include "arch/native/mmio.h"
#endif
