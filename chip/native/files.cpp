/*
 * Reads and writes whole files, taking relative paths from the directory that FW_OUTPUT names, and
 * tells of failure by an empty optional or by false.
 */
#include "chip/files.h"

#include <filesystem>
#include <fstream>

namespace chip {

namespace {

std::filesystem::path located(const char* path) { return std::filesystem::path(FW_OUTPUT) / path; }

bool put(const char* path, std::span<const std::byte> content, std::ios::openmode mode) {
    std::ofstream file(located(path), std::ios::binary | mode);
    file.write(reinterpret_cast<const char*>(content.data()), std::ssize(content));
    // Flushed before the check, since buffered bytes may fail only on their way out. A file that
    // didn't open gives false here too.
    return file.flush().good();
}

} // namespace

std::optional<std::vector<std::byte>> read_file(const char* path) {
    std::error_code error;
    const auto size = std::filesystem::file_size(located(path), error);
    if (error) return {};
    std::vector<std::byte> content(size);
    std::ifstream file(located(path), std::ios::binary);
    // A file that has become shorter since its size was taken is a failure. An empty one gives an
    // empty vector.
    if (!file.read(reinterpret_cast<char*>(content.data()), std::ssize(content))) return {};
    return content;
}

bool write_file(const char* path, std::span<const std::byte> content) {
    return put(path, content, std::ios::trunc);
}

bool append_file(const char* path, std::span<const std::byte> content) {
    return put(path, content, std::ios::app);
}

} // namespace chip
