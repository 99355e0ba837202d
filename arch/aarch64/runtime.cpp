// What C++ expects of its surroundings besides a heap, for images: nothing ever ends in order.

#include "arch/processor.h"

#include <new>

const std::nothrow_t std::nothrow = std::nothrow_t{};

extern "C" {
[[gnu::weak]] void* __dso_handle = nullptr; // the C library has one, too
int __wrap___cxa_atexit(void (*)(void*), void*, void*) { return 0; }
[[noreturn]] void __cxa_pure_virtual() { arch::stop(); }
[[noreturn]] void _exit(int) { arch::stop(); }
}
