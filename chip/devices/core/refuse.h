#pragma once

#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace chip {

/// Ends the run: the firmware did to a register what the hardware has no answer for.
[[noreturn]] inline void refuse(const char* block, std::uint64_t offset, const char* what) {
    std::fprintf(stderr, "%s+%#llx: %s\n", block, static_cast<unsigned long long>(offset), what);
    std::abort();
}

} // namespace chip
