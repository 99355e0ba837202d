#pragma once

#include "chip/native/process.h"

#include <filesystem>

namespace neighbour {

/// Of a program that lies beside this one.
inline chip::Process process_of(const char* name) {
    return chip::Process(
        std::filesystem::read_symlink("/proc/self/exe").replace_filename(name).c_str());
}

} // namespace neighbour
