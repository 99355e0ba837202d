// What C++ and the C library want from the ground they stand on, and the way to main().
#include "arch/aarch64/sysreg.h"
#include "chip/monitor/interrupts.h"
#include "chip/monitor/semihosting.h"
#include "chip/monitor/world.h"

#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

using namespace chip::monitor;

int main(int argc, char** argv);

// --- console: whole lines, so that what two cores say doesn't mix ---

namespace {

// There is one buffer for all cores and no lock here, so whoever prints has to hold the world.
std::array<char, 1024> line;
std::size_t line_length;

int flush(FILE*) {
    if (line_length != 0) semihosting::write({line.data(), line_length});
    line_length = 0;
    return 0;
}

int put(char character, FILE* file) {
    line[line_length++] = character;
    // A full buffer goes out even without a newline, so the next character always has room.
    if (character == '\n' || line_length == line.size()) flush(file);
    return 0;
}

FILE console = FDEV_SETUP_STREAM(put, nullptr, flush, _FDEV_SETUP_WRITE);

} // namespace

FILE* const stdin = nullptr;
// Both streams share one buffer, which keeps their output in order.
FILE* const stdout = &console;
FILE* const stderr = &console;

extern "C" {

[[noreturn]] void _exit(int status) {
    // Without this, a last line that has no newline would be lost.
    flush(&console);
    semihosting::exit(status);
}

[[noreturn]] void abort() { _exit(1); }

// --- start ---

using Initialiser = void (*)();
extern const Initialiser __init_array_start[];
extern const Initialiser __init_array_end[];

[[noreturn]] void host_main() {
    interrupts::initialise(0);
    world::enter();
    // Constructors of global objects run here, after the world has been entered and before main()
    // can use what they build.
    for (const auto* initialiser = __init_array_start; initialiser != __init_array_end;
         ++initialiser)
        (*initialiser)();

    // strtok() cuts this array up in place and the arguments point into it, so it has to last as
    // long as main() runs.
    static std::array<char, 1024> words;
    static std::array<char*, 32> arguments;
    semihosting::command_line(words);
    int count = 0;
    // Words are split at spaces and quotes mean nothing: "run a b" gives a count of 3. At most 31
    // are taken, so the last of the 32 pointers stays null, as the end of argv must be.
    for (char* word = std::strtok(words.data(), " "); word != nullptr && count < 31;
         word = std::strtok(nullptr, " "))
        arguments[static_cast<std::size_t>(count++)] = word;
    _exit(main(count, arguments.data()));
}

// Mind the names: address is the pc where the fault happened, and target is what is printed as the
// address.
[[noreturn]] void monitor_fault(std::uint64_t syndrome, std::uint64_t address, std::uint64_t target,
                                std::uint64_t caller) {
    std::printf("fault in the monitor: pc %#lx  called from %#lx  address %#lx  syndrome %#lx\n",
                address, caller, target, syndrome);
    _exit(1);
}

// --- C++ ---

void* __dso_handle = nullptr;
// Reports success but registers nothing, so destructors of static objects never run.
int __cxa_atexit(void (*)(void*), void*, void*) { return 0; } // objects live until the power goes
void __cxa_pure_virtual() { std::abort(); }
}

void* operator new(std::size_t size) {
    void* const memory = std::malloc(size);
    // Callers of this form don't check for null, so running out of memory ends the run.
    if (memory == nullptr) std::abort();
    return memory;
}
void* operator new[](std::size_t size) { return operator new(size); }
// This form hands null to the caller, who has to check for it.
void* operator new(std::size_t size, const std::nothrow_t&) noexcept { return std::malloc(size); }
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept { return std::malloc(size); }
void* operator new(std::size_t size, std::align_val_t alignment) {
    void* const memory = std::aligned_alloc(static_cast<std::size_t>(alignment), size);
    if (memory == nullptr) std::abort();
    return memory;
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete[](void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
void operator delete[](void* memory, std::size_t) noexcept { std::free(memory); }
// free() takes memory from aligned_alloc() too, so the alignment isn't needed.
void operator delete(void* memory, std::align_val_t) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t, std::align_val_t) noexcept { std::free(memory); }

namespace std {
// The standard library's headers call these where they would throw.
void __throw_length_error(const char* what) {
    // The other functions here end in this one; abort() flushes the message before the exit.
    std::printf("%s\n", what);
    std::abort();
}
void __throw_bad_alloc() { __throw_length_error("out of memory"); }
void __throw_bad_array_new_length() { __throw_length_error("bad array length"); }
// The text is printed as it stands, with its placeholders, and the values for them are dropped.
void __throw_out_of_range_fmt(const char* what, ...) { __throw_length_error(what); }
void __throw_bad_function_call() { __throw_length_error("bad function call"); }
void __throw_logic_error(const char* what) { __throw_length_error(what); }
} // namespace std
