#pragma once

namespace neighbour {

/// From the kernel's start on.
[[noreturn]] void neural_main();

} // namespace neighbour
