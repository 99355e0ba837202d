// The compiler's check that a function's frame is intact when it returns.

#include "kernel/aarch64/stack_guard.h"

#include "kernel/abort.h"
#include "kernel/boot/patchbay.h"

extern "C" {
std::uintptr_t __stack_chk_guard;
[[noreturn]] void __stack_chk_fail() { KOR_abort("stk_fail"); }
}

void _kor_stack_guard_init() { __stack_chk_guard = _kor_patch__kor_stack_guard.get(); }
