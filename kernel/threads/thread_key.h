#pragma once
// Sixteen values of its own for each thread.

#include "kernel/status.h"

#include <cstdint>

inline constexpr std::uint32_t KOR_THREAD_KEYS = 16;

/// Most threads use none or a few: the first keys have their room in the thread's record, the
/// others come in blocks when a value is first stored.
struct kor_thread_specific {
    static constexpr std::uint32_t block = 4;
    std::uintptr_t inline_values[block];
    std::uintptr_t* blocks[KOR_THREAD_KEYS / block - 1];
};

/// Not an error code, yet what callers expect: they test for anything but zero.
inline constexpr kor_status KOR_ST_NO_FREE_KEY = 3;

kor_status _kor_thread_key_create(std::uint32_t* key);
bool _kor_thread_specific_key_valid(std::uint32_t key);

/// The calling thread's value for a key, 0 until set. The boot context has none.
std::uintptr_t _kor_thread_specific_get(std::uint32_t key);
kor_status _kor_thread_specific_slot(std::uint32_t key, std::uintptr_t value);
