#pragma once

/// What the image's start code and bootstrap do: after this the kernel's services work, on the boot
/// context with interrupts masked.
void _kor_native_start();
