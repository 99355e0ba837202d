#pragma once

#include "chip/native/process.h"

#include <filesystem>

namespace neighbour {

/// Starts a program that lies beside this one.
inline chip::Process process_of(const char* name, chip::Machine* neighbour = nullptr) {
    return chip::Process(
        std::filesystem::read_symlink("/proc/self/exe").replace_filename(name).c_str(), neighbour);
}
/// A new one in its place.
inline void renew(chip::Process& process, const char* name) {
    std::destroy_at(&process);
    new (&process) chip::Process(process_of(name));
}

} // namespace neighbour
