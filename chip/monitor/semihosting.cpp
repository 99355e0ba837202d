#include "chip/monitor/semihosting.h"

#include <cstring>

namespace chip::monitor::semihosting {

namespace {

enum class Operation : std::uint32_t {
    open = 0x01,
    close = 0x02,
    write = 0x05,
    read = 0x06,
    seek = 0x0a,
    file_length = 0x0c,
    clock = 0x10,
    command_line = 0x15,
    exit = 0x18,
};
enum class Mode : std::uint64_t { read_binary = 1, write = 4, write_binary = 5, append_binary = 9 };

template <typename... Words>
std::int64_t call(Operation operation, Words... words) {
    const std::uint64_t arguments[] = {static_cast<std::uint64_t>(words)...};
    register std::uint64_t result asm("x0") = static_cast<std::uint64_t>(operation);
    register const void* block asm("x1") = arguments;
    asm volatile("hlt #0xf000" : "+r"(result) : "r"(block) : "memory");
    return static_cast<std::int64_t>(result);
}

std::uint64_t word(const void* pointer) { return reinterpret_cast<std::uint64_t>(pointer); }

std::int64_t open(const char* path, Mode mode) {
    return call(Operation::open, word(path), mode, std::strlen(path));
}

} // namespace

void write(std::span<const char> text) {
    static const std::int64_t console = open(":tt", Mode::write);
    call(Operation::write, console, word(text.data()), text.size());
}

std::int64_t file_size(const char* path) {
    const auto file = open(path, Mode::read_binary);
    if (file < 0) return file;
    const auto size = call(Operation::file_length, file);
    call(Operation::close, file);
    return size;
}

bool read_file(const char* path, std::span<std::byte> target) {
    const auto file = open(path, Mode::read_binary);
    if (file < 0) return false;
    const auto missing = call(Operation::read, file, word(target.data()), target.size());
    call(Operation::close, file);
    return missing == 0;
}

bool write_file(const char* path, std::span<const std::byte> content, bool append) {
    const auto file = open(path, append ? Mode::append_binary : Mode::write_binary);
    if (file < 0) return false;
    // The emulator opens a file for appending at its start.
    if (append) call(Operation::seek, file, call(Operation::file_length, file));
    const auto left = call(Operation::write, file, word(content.data()), content.size());
    call(Operation::close, file);
    return left == 0;
}

void command_line(std::span<char> target) {
    std::uint64_t block[] = {word(target.data()), target.size()};
    register std::uint64_t result asm("x0") = static_cast<std::uint64_t>(Operation::command_line);
    register void* pointer asm("x1") = block;
    asm volatile("hlt #0xf000" : "+r"(result) : "r"(pointer) : "memory");
    if (result != 0) target[0] = '\0';
}

std::uint64_t processor_seconds() {
    constexpr std::uint64_t clocks_per_second = 100;
    return static_cast<std::uint64_t>(call(Operation::clock, 0)) / clocks_per_second;
}

void exit(int status) {
    constexpr std::uint64_t application_exit = 0x20026;
    for (;;)
        call(Operation::exit, application_exit, status);
}

} // namespace chip::monitor::semihosting
