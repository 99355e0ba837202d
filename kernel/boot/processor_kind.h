#pragma once
// The processors that this kernel knows, by their identification register.

/// Stops the kernel on a processor that it doesn't know.
unsigned _kor_arch_cpu_kind();
/// Puts the processor's own settings right, at start and after a sleep that lost them.
void _kor_arch_cpu_tune();
