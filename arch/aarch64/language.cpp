// What C++ expects of its surroundings, for images: new and delete are the image's malloc and free,
// and nothing ever ends in order.

#include "arch/processor.h"

#include <cstdlib>
#include <new>

const std::nothrow_t std::nothrow = std::nothrow_t{};

void* operator new(std::size_t size, const std::nothrow_t&) noexcept { return std::malloc(size); }
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept { return std::malloc(size); }
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete[](void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
void operator delete[](void* memory, std::size_t) noexcept { std::free(memory); }

// Any malloc will do: the block's own address stands in front of the aligned one.
void* operator new(std::size_t size, std::align_val_t alignment, const std::nothrow_t&) noexcept {
    const auto granule = static_cast<std::uintptr_t>(alignment);
    void* const block = std::malloc(size + granule + sizeof(void*));
    if (block == nullptr) return nullptr;
    const auto first = reinterpret_cast<std::uintptr_t>(block) + sizeof(void*);
    auto** const memory = reinterpret_cast<void**>((first + granule - 1) & ~(granule - 1));
    memory[-1] = block;
    return memory;
}
void operator delete(void* memory, std::align_val_t) noexcept {
    if (memory != nullptr) std::free(static_cast<void**>(memory)[-1]);
}
void operator delete(void* memory, std::size_t, std::align_val_t alignment) noexcept {
    operator delete(memory, alignment);
}

extern "C" {
[[gnu::weak]] void* __dso_handle = nullptr; // the C library has one, too
int __wrap___cxa_atexit(void (*)(void*), void*, void*) { return 0; }
[[noreturn]] void __cxa_pure_virtual() { arch::stop(); }
[[noreturn]] void _exit(int) { arch::stop(); }
}
