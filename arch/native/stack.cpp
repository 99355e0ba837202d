#include "arch/native/stack.h"

#include "arch/native/memory.h"
#include "arch/native/state.h"
#include "arch/sanitizer.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <sys/mman.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#include <sanitizer/lsan_interface.h>
#endif

extern "C" void arch_native_switch(void** keep, void* go_on);

#ifdef __SANITIZE_ADDRESS__
/// Firmware puts addresses of local variables into 32-bit fields. With this check on, they would
/// lie at high addresses; tests without such fields may turn it on in ASAN_OPTIONS.
extern "C" const char* __asan_default_options() { return "detect_stack_use_after_return=0"; }
#endif

namespace arch::native {

namespace {

// Room for a test's own body, which may run as the firmware's main thread. Untouched pages cost
// nothing.
constexpr std::size_t slot_size = 512 * 1024;

std::array<Stack, stack_space.size() / slot_size> stacks;

/// The stack of whoever powers the firmware on. Its bounds show when it is left for the first time.
Stack host;
Stack* running = &host;
/// Released by the thread that still runs on it.
Stack* ended = nullptr;
bool has_abandoned = false;

void map_stacks() {
    void* const got =
        mmap(reinterpret_cast<void*>(stack_space.begin), stack_space.size(), PROT_READ | PROT_WRITE,
             MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0);
    if (got == MAP_FAILED) {
        std::perror("the firmware's stacks");
        std::abort();
    }
    std::byte* slot = static_cast<std::byte*>(got);
    for (Stack& stack : stacks) {
        mprotect(slot, page_size, PROT_NONE); // running out of stack is a fault
        stack.base = slot + page_size;
        stack.size = slot_size - page_size;
        slot += slot_size;
    }
}

#ifdef __SANITIZE_ADDRESS__
/// Frees what the sanitizer keeps for code that will never run on. It only does so for the current
/// stack, so pretend for a moment.
[[gnu::no_sanitize_address]] void forget_sanitizer_stack(Stack& stack) {
    if (stack.sanitizer_stack == nullptr) return;
    void* own = nullptr;
    const void* base = nullptr;
    std::size_t size = 0;
    __sanitizer_start_switch_fiber(&own, stack.base, stack.size);
    __sanitizer_finish_switch_fiber(stack.sanitizer_stack, &base, &size);
    __sanitizer_start_switch_fiber(nullptr, base, size);
    __sanitizer_finish_switch_fiber(own, nullptr, nullptr);
    stack.sanitizer_stack = nullptr;
}
void leave_for(const Stack& next) {
    __sanitizer_start_switch_fiber(&running->sanitizer_stack, next.base, next.size);
}
void arrive() {
    void* const sanitizer_stack = running->sanitizer_stack;
    running->sanitizer_stack = nullptr;
    const void* base = nullptr;
    std::size_t size = 0;
    __sanitizer_finish_switch_fiber(sanitizer_stack, &base, &size);
    if (host.base == nullptr) {
        host.base = static_cast<std::byte*>(const_cast<void*>(base));
        host.size = size;
    }
}
/// What the stack points to isn't leaked, not even after its thread has been abandoned.
void search_for_pointers(Stack& stack) {
    if (!stack.searched) __lsan_register_root_region(stack.base, stack.size);
    stack.searched = true;
}
#else
void forget_sanitizer_stack(Stack&) {}
void leave_for(const Stack&) {}
void arrive() {}
void search_for_pointers(Stack&) {}
#endif

void give_stack(Stack& stack) {
    if (stack.use == Stack::Use::free) return;
    stack.use = Stack::Use::free;
    forget_sanitizer_stack(stack);
}

void change_use(Stack::Use from, Stack::Use to) {
    for (Stack& stack : stacks)
        if (stack.use == from) stack.use = to;
}

void end_abandoned_threads() {
    if (!has_abandoned) return;
    has_abandoned = false;
    for (Stack& stack : stacks)
        if (stack.use == Stack::Use::abandoned) give_stack(stack);
}

Stack* find_free_stack() {
    const auto it = std::ranges::find(stacks, Stack::Use::free, &Stack::use);
    return it == stacks.end() ? nullptr : &*it;
}

void take_stack(Context& context) {
    if (stacks[0].base == nullptr) map_stacks();
    Stack* stack = find_free_stack();
    if (stack == nullptr) {
        end_abandoned_threads();
        stack = find_free_stack();
    }
    if (stack == nullptr) {
        std::fputs("more threads than there are stacks: is a release() missing?\n", stderr);
        std::abort();
    }
    stack->use = Stack::Use::taken;
    stack->owner = &context;
    search_for_pointers(*stack);
    context.stack = stack;
}

void arrive_after_switch() {
    arrive();
    if (ended != nullptr) give_stack(*ended);
    ended = nullptr;
}

[[noreturn]] void begin() noexcept {
    arrive_after_switch();
    take_interrupts();
    running->entry(running->argument);
    std::fputs("a thread's entry function has returned\n", stderr);
    std::abort();
}

/// What arch_native_switch() takes up when a context runs for the first time.
struct FirstFrame {
    std::uint32_t mxcsr = 0x1f80;      // as after the processor's reset: nearest, no exceptions
    std::uint32_t x87_control = 0x37f; // the same for the older unit
    std::uint64_t callee_saved[6] = {};
    void (*start)() = begin;
    std::uint64_t end_of_backtrace = 0;
};

void begin_at(Context& context, void (*entry)(void*), void* argument) {
    Stack& stack = *context.stack;
    forget_sanitizer_stack(stack);
    unpoison(stack.base, stack.size); // the thread before may have ended inside a function
    stack.entry = entry;
    stack.argument = argument;
    context.stack_pointer = new (stack.base + stack.size - sizeof(FirstFrame)) FirstFrame;
    context.state = 0;
}

/// Copies what the sanitizer's own copying would complain about: other functions' red zones.
void copy_bytes(std::byte* to, const std::byte* from, std::size_t size) {
    asm volatile("rep movsb" : "+D"(to), "+S"(from), "+c"(size)::"memory");
}

std::byte* used_part(const Context& context) {
    return static_cast<std::byte*>(context.stack_pointer);
}

} // namespace

void prepare(Context& context, void (*entry)(void*), void* argument) {
    end_abandoned_threads();
    const bool has_stack = context.stack != nullptr && context.stack->owner == &context &&
                           context.stack->use == Stack::Use::taken;
    if (!has_stack) take_stack(context);
    begin_at(context, entry, argument);
}

void prepare_boot(Context& context, void (*entry)(void*)) {
    change_use(Stack::Use::taken, Stack::Use::abandoned);
    has_abandoned = true;
    take_stack(context);
    begin_at(context, entry, nullptr);
}

void revive_threads() {
    change_use(Stack::Use::abandoned, Stack::Use::taken);
    has_abandoned = false;
}

void release(Context& context) {
    if (context.stack == running)
        ended = running;
    else if (context.stack != nullptr)
        give_stack(*context.stack);
    context = {};
}

void release_all_stacks() {
    for (Stack& stack : stacks)
        give_stack(stack);
}

std::vector<std::byte> stack_content(const Context& context) {
    const std::byte* const top = context.stack->base + context.stack->size;
    std::vector<std::byte> content(static_cast<std::size_t>(top - used_part(context)));
    copy_bytes(content.data(), used_part(context), content.size());
    return content;
}

void restore_stack(const Context& context, const std::vector<std::byte>& content) {
    const std::byte* const base = context.stack->base;
    unpoison(base, static_cast<std::size_t>(used_part(context) - base));
    copy_bytes(used_part(context), content.data(), content.size());
}

Stack* running_stack() { return running; }

void switch_stack(Context& from, Context& to) {
    from.stack = ended == running ? nullptr : running;
    leave_for(*to.stack);
    running = to.stack;
    arch_native_switch(&from.stack_pointer, to.stack_pointer);
    arrive_after_switch();
}

} // namespace arch::native
