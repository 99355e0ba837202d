#pragma once
// The numbers under which a host loads the files of a depth camera, and what the factory records.

#include <cstdint>

namespace chip::calibration {

/// How the module is built, and the first of each mode's references.
inline constexpr std::uint32_t calibration_file = 0xFF, sparse_references = 0x100,
                               weak_references = 0x140, dense_references = 0x180;
inline constexpr unsigned references_a_mode = 3;
constexpr double reference_celsius(unsigned number) { return 20.0 + 20 * number; }

} // namespace chip::calibration
