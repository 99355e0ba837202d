#pragma once
// Reads the bundles of files that a firmware has written into memory of the host's.

#include "chip/host/pellum/memory_server.h"
#include "pellum/bundle/wire.h"

#include <array>
#include <string>

namespace chip {

struct Bundle {
    struct File {
        std::string directory; ///< empty when it names none that exists
        std::string name;
        std::vector<std::byte> data;
        std::array<std::uint32_t, 16> tags;
    };
    std::string name;
    std::vector<std::string> directories;
    std::vector<File> files;
};

/// Nothing when any part of it lies outside the block.
std::optional<Bundle> read_bundle(std::span<const std::byte> block);
/// Those that the firmware has at the moment, the oldest first.
std::vector<Bundle> read_bundles(const MemoryServer& memory);

} // namespace chip
