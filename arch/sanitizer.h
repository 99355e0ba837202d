#pragma once
// Heaps and pools tell here which of their bytes nobody may touch. With AddressSanitizer an access
// to them is then reported like one to freed memory; without it these calls are nothing.

#include <cstddef>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace arch {

/// Both work on granules of 8 bytes: an incomplete first granule stays as it is.
inline void poison([[maybe_unused]] const void* address, [[maybe_unused]] std::size_t size) {
#ifdef __SANITIZE_ADDRESS__
    __asan_poison_memory_region(address, size);
#endif
}
inline void unpoison([[maybe_unused]] const void* address, [[maybe_unused]] std::size_t size) {
#ifdef __SANITIZE_ADDRESS__
    __asan_unpoison_memory_region(address, size);
#endif
}

} // namespace arch
