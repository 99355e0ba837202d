#pragma once
// Faults of the processor, and who may accept them.

#include "kernel/crashlog.h"
#include "kernel/list.h"

#include <cstdint>

struct kor_frame;

/// A hook's answer. Every other value declines.
inline constexpr std::uint32_t KOR_EXCEPTION_HANDLED = 0x10001;
inline constexpr std::uint32_t KOR_EXCEPTION_SKIP = 0x10003; ///< go on after the instruction
inline constexpr std::uint32_t KOR_EXCEPTION_DECLINED = 0x80010001;

/// Is asked about data aborts and system errors, in exception context. Never about a fault of its
/// own.
struct kor_exception_hook {
    kor_link<kor_exception_hook> link{};
    std::uint32_t (*callback)(kor_frame* frame, kor_crash_type type) = nullptr;
};
/// Hooks are asked in the order in which they came.
void _kor_exception_hook_add(kor_exception_hook* hook);
