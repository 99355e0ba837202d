#pragma once
// Exceptions that nobody can handle: one hook reports them, and the firmware's run is over. What an
// exception saves has the same layout for every kind.

#include <cstddef>
#include <cstdint>

namespace rtxc {

enum class ExceptionType : int { synchronous = 0, irq = 1, fiq = 2, serror = 3 };

/// What every exception of the processor saves on the stack of whoever is interrupted. Reports name
/// the first 38 words.
struct ExceptionFrame {
    std::uint64_t link;  ///< where a handler's return goes on
    std::uint64_t flags; ///< 0; the kernel's own services leave fewer registers and say so here
    std::uint64_t lr;
    std::uint64_t sp; ///< 16 bytes below this frame
    std::uint64_t esr;
    std::uint64_t far_;
    std::uint64_t elr;
    std::uint64_t spsr;
    std::uint64_t x[30];
    std::uint64_t fpsr;
    std::uint64_t fpcr;
    alignas(16) std::uint64_t q[32][2];
};
inline constexpr std::size_t named_slots = 38;
static_assert(offsetof(ExceptionFrame, x) == 64 && offsetof(ExceptionFrame, fpsr) == 304);
static_assert(sizeof(ExceptionFrame) == 832 && offsetof(ExceptionFrame, q) == 320);

/// Return addresses are looked for on stacks only, once these are known.
struct StackRange {
    std::uintptr_t begin = 0;
    std::uintptr_t end = 0;
};
extern StackRange boot_stacks, heap_stacks;
extern StackRange exception_stack; ///< where handlers run; the port knows

} // namespace rtxc

using ExceptionHook = int (*)(int type, rtxc::ExceptionFrame* frame);
/// Null removes the hook. Returns the previous one.
ExceptionHook BSP_exception_register(ExceptionHook hook);

extern "C" [[noreturn]] void CommonCExceptionHandler(int type, rtxc::ExceptionFrame* frame);

const char* ARM_GetExceptionString(int type);
/// The name of a frame's word; null behind the last.
const char* ARM_GetContextString(std::size_t slot);

/// Stores up to `maximum` return addresses of the calling functions, from the third on, and answers
/// how many.
std::size_t backtrace(std::uint64_t* buffer, std::size_t maximum);
