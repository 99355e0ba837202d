#pragma once
// Address translation at the firmware's own level: where the tables are, when changes to them take
// effect, and what an address leads to. Descriptors have the architecture's long format; who builds
// them decides on granule, sizes and attributes through control and attributes.

#include <cstdint>

namespace arch {

/// The two halves of the address space, each with a top-level table of its own.
enum class Half : std::uint8_t { lower, upper };

std::uint64_t translation_table(Half half); ///< physical address of the top-level table
void set_translation_table(Half half, std::uint64_t physical);
std::uint64_t translation_control(); ///< TCR_EL1
void set_translation_control(std::uint64_t value);
std::uint64_t memory_attributes(); ///< MAIR_EL1, one byte for each attribute index
void set_memory_attributes(std::uint64_t value);

/// SCTLR_EL1: translation, caches and checks.
std::uint64_t system_control();
void set_system_control(std::uint64_t value);
namespace system_control_bits {
inline constexpr std::uint64_t translation = 1u << 0;
inline constexpr std::uint64_t alignment_check = 1u << 1;
inline constexpr std::uint64_t data_cache = 1u << 2;
inline constexpr std::uint64_t instruction_cache = 1u << 12;
inline constexpr std::uint64_t write_implies_execute_never = 1u << 19;
inline constexpr std::uint64_t keep_privileged_access = 1u << 23; ///< SPAN
} // namespace system_control_bits

/// A changed descriptor counts from the next of these calls that covers its address. Each waits
/// until earlier table writes are seen and the old translation is gone.
void translation_invalidate(std::uintptr_t address);
void translation_invalidate_all();

/// How far physical addresses reach, as the translation control register wants to hear it.
std::uint64_t physical_address_size();

inline constexpr std::uint64_t not_mapped = ~std::uint64_t{0};
/// The physical address that a read of `address` would reach, or not_mapped.
std::uint64_t translate(std::uintptr_t address);

} // namespace arch

#ifdef FW_IMAGE
#include "arch/aarch64/translation.h"
#else
#include "arch/native/translation.h"
#endif
