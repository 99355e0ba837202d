#pragma once
// Every thread with its state and call chain, for the crash log.

#include <cstddef>

/// Makes the dump part of crash logs, the first time it is called.
void _kor_thread_dump_register();

/// Writes as many threads as there is room for. IRQ is masked.
std::size_t _kor_thread_dump(void*, std::byte* out, std::size_t room);
