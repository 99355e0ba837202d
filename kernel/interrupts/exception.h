#pragma once
// Faults of the processor, and who may accept them.

#include "kernel/containers/list.h"
#include "kernel/diagnostics/crashlog.h"

#include <cstdint>

struct kor_frame;

/// A hook's answer. Every other value declines.
inline constexpr std::uint32_t KOR_EXCEPTION_HANDLED = 0x10001;
inline constexpr std::uint32_t KOR_EXCEPTION_SKIP = 0x10003; ///< go on after the instruction
inline constexpr std::uint32_t KOR_EXCEPTION_DECLINED = 0x80010001;

/// Which faults a hook is asked about; add them up.
namespace kor_exception_kinds {
inline constexpr std::uint32_t undefined_instructions = 1 << 0;
inline constexpr std::uint32_t instruction_aborts = 1 << 1;
inline constexpr std::uint32_t data_aborts = 1 << 2; ///< and system errors
inline constexpr std::uint32_t all = undefined_instructions | instruction_aborts | data_aborts;
} // namespace kor_exception_kinds

/// Is asked in exception context, never about a fault of its own.
struct kor_exception_hook {
    kor_link<kor_exception_hook> link{};
    std::uint32_t (*callback)(kor_frame* frame, kor_crash_type type) = nullptr;
    std::uint32_t kinds = kor_exception_kinds::data_aborts;
};
/// Hooks are asked in the order in which they came.
void _kor_exception_hook_add(kor_exception_hook* hook);
/// The first answer that means that the fault is handled, or KOR_EXCEPTION_DECLINED.
std::uint32_t _kor_exception_ask_hooks(kor_frame* frame, kor_crash_type type);
