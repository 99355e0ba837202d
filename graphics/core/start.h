#pragma once

namespace graphics {

/// The firmware, from the boot context on.
[[noreturn]] void kqoFirmwareInit();

} // namespace graphics
