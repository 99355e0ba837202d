#pragma once
// What the machine that runs the monitor does for it: its console, its files, its command line.

#include <cstddef>
#include <cstdint>
#include <span>

namespace chip::monitor::semihosting {

void write(std::span<const char> text);
/// The size of a file, negative when it can't be opened.
std::int64_t file_size(const char* path);
/// Fills `target` from the start of the file. False when there is less.
bool read_file(const char* path, std::span<std::byte> target);
bool write_file(const char* path, std::span<const std::byte> content, bool append);
/// The words given to tools/qemu after its options, separated by blanks.
void command_line(std::span<char> target);
/// What the machine has cost the computer that it runs on.
std::uint64_t processor_seconds();
[[noreturn]] void exit(int status);

} // namespace chip::monitor::semihosting
