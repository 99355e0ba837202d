#pragma once
// The processor natively walks the same page tables as the real one. What they show becomes true in
// this process: pages of the memory space appear at their virtual addresses, with their rights, and
// register accesses find their device through the tables.

#include "arch/native/memory.h"

namespace arch::native {

/// Where an access to `address` goes on the bus; not_mapped where it faults. The program itself and
/// its stacks need no mapping.
std::uint64_t bus_address(std::uintptr_t address);

/// Whether the tables let `address` go through the cache.
bool is_cached(std::uintptr_t address);

/// Pages of the memory space have been opened or closed.
void show_anew(Range physical);

/// As after the processor's reset: translation is off.
void reset_translation();

} // namespace arch::native
