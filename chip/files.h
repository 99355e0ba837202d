#pragma once
// Files of the computer that runs the chip, for host programs: pictures, streams, sound. The same
// natively and under the monitor. A relative path counts from the project's build/ folder.

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

namespace chip {

std::optional<std::vector<std::byte>> read_file(const char* path);
/// Both create the file if it is missing. False when not all of it was written.
bool write_file(const char* path, std::span<const std::byte> content);
bool append_file(const char* path, std::span<const std::byte> content);

} // namespace chip
