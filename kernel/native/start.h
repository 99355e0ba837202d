#pragma once

/// What the image's start code and bootstrap do: after this the kernel's services work, on the boot
/// context with interrupts masked.
void _kor_native_start();

/// After a sleep: goes on where the state was saved.
[[noreturn]] void _kor_native_resume();
