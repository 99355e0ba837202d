// Debian builds LAPACK with the stack protector, whose part in picolibc needs an operating system.

#include <cstdint>

extern "C" {

std::uintptr_t __stack_chk_guard = 0x5ca1ab1e0dd5ee00;

[[noreturn]] void __stack_chk_fail() { __builtin_trap(); }
}
