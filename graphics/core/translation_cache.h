#pragma once
// The GPU's caches of its address spaces.

#include <array>
#include <cstdint>

namespace graphics {

/// The address spaces that belong to each slot; the first is the one of its work.
using SlotContexts = std::array<std::array<std::uint32_t, 3>, 3>;
extern SlotContexts kqoSlotContexts;

/// Drops everything that the GPU has cached.
void kqoFlushGPUCaches();
/// Drops what the GPU knows of one address space.
void invalidate_context(std::uint32_t context);
/// The same for the one that a hardware slot uses, when the host wants that.
void kqoInvalidateContextTLB(bool skip, std::uint32_t slot);
/// Drops as much as the host has changed in an address space since the last time.
void refresh_context(std::uint32_t context);

/// The host's notes on all address spaces count as known.
void copy_translation_words();

/// Gives the GPU the page tables of an address space.
void load_context(std::uint32_t context);

} // namespace graphics
