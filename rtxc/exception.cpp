/*
 * Reports a fatal exception through one registered hook and then stops, and offers what a report
 * needs: names for exceptions and saved words, and a walk along the frame pointers. The walk
 * trusts a frame pointer only if it lies on a known stack, so the three stack ranges should be set
 * before it is relied on.
 */
#include "rtxc/exception.h"

#include "arch/processor.h"

#include <array>

namespace rtxc {

StackRange boot_stacks, heap_stacks, exception_stack;

namespace {

ExceptionHook hook = nullptr;

constexpr std::array exception_names{"Synchronous", "IRQ", "FIQ", "SError"};
constexpr std::array<const char*, named_slots> slot_names{
    "LINK", "FLAGS", "LR",  "SP",  "ESR", "FAR", "ELR", "SPSR", "X0",  "X1",  "X2",  "X3",  "X4",
    "X5",   "X6",    "X7",  "X8",  "X9",  "X10", "X11", "X12",  "X13", "X14", "X15", "X16", "X17",
    "X18",  "X19",   "X20", "X21", "X22", "X23", "X24", "X25",  "X26", "X27", "X28", "X29"};

bool contains(const StackRange& range, std::uintptr_t address) {
    return address >= range.begin && address < range.end;
}

bool on_a_stack(std::uintptr_t frame) {
    if (frame == 0 || frame % 2 != 0) return false;
    // Until both ends of the heap stacks are set, an even address other than 0 is enough to pass.
    const bool known = heap_stacks.begin != 0 && heap_stacks.end != 0;
    return !known || contains(exception_stack, frame) || contains(boot_stacks, frame) ||
           contains(heap_stacks, frame);
}

/// What a function leaves at its frame pointer.
struct Call {
    std::uintptr_t caller;
    std::uint64_t return_address;
};

} // namespace
} // namespace rtxc

using namespace rtxc;

ExceptionHook BSP_exception_register(ExceptionHook new_hook) {
    const ExceptionHook previous = hook;
    hook = new_hook;
    return previous;
}

void CommonCExceptionHandler(int type, ExceptionFrame* frame) {
    // The hook's answer is ignored: even when it returns, the processor stops.
    if (hook != nullptr) hook(type, frame);
    arch::stop();
}

const char* ARM_GetExceptionString(int type) {
    // A negative type becomes a huge index and so gets "--INVALID--".
    const auto index = static_cast<std::size_t>(type);
    return index < exception_names.size() ? exception_names[index] : "--INVALID--";
}

const char* ARM_GetContextString(std::size_t slot) {
    return slot < slot_names.size() ? slot_names[slot] : nullptr;
}

[[gnu::noinline]] std::size_t backtrace(std::uint64_t* buffer, std::size_t maximum) {
    // The first three records are followed but not stored. Inlining this function would shift that
    // count.
    constexpr std::size_t skipped = 3;
    auto frame = reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0));
    std::size_t count = 0;
    for (std::size_t i = 0; on_a_stack(frame) && count < maximum; ++i) {
        const Call& call = *reinterpret_cast<const Call*>(frame);
        if (i >= skipped) buffer[count++] = call.return_address;
        // Callers stand higher, but for the one that an exception has interrupted.
        const bool interrupted =
            contains(exception_stack, frame) && !contains(exception_stack, call.caller);
        // A caller at the same or a lower address would let the walk run in circles. Only the step
        // from the exception stack to the interrupted code may go down.
        if (call.caller <= frame && !interrupted) break;
        frame = call.caller;
    }
    // Zero return addresses at the end mark where a chain began and are cut off: with five stored
    // and the last two 0, the answer is 3.
    while (count > 0 && buffer[count - 1] == 0)
        --count;
    return count;
}
