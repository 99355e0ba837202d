/*
 * Reads and writes whole files through semihosting, once located() has led a relative path one
 * directory up.
 */
#include "chip/files.h"

#include "chip/monitor/semihosting.h"

#include <array>
#include <cstdio>

namespace chip {

namespace semihosting = monitor::semihosting;

namespace {

/// The machine runs in build/images.
std::array<char, 512> located(const char* path) {
    std::array<char, 512> whole;
    // "out/a" becomes "../out/a", while "/tmp/a" stays as it is. A longer result is cut to 511
    // characters and the final zero.
    std::snprintf(whole.data(), whole.size(), "%s%s", path[0] == '/' ? "" : "../", path);
    return whole;
}

} // namespace

std::optional<std::vector<std::byte>> read_file(const char* path) {
    const auto name = located(path);
    const auto size = semihosting::file_size(name.data());
    // Only a negative size counts as failure here; zero goes on to the read.
    if (size < 0) return {};
    std::vector<std::byte> content(static_cast<std::size_t>(size));
    if (!semihosting::read_file(name.data(), content)) return {};
    return content;
}

bool write_file(const char* path, std::span<const std::byte> content) {
    // The temporary array lives until the call has returned.
    return semihosting::write_file(located(path).data(), content, false);
}

bool append_file(const char* path, std::span<const std::byte> content) {
    return semihosting::write_file(located(path).data(), content, true);
}

} // namespace chip
