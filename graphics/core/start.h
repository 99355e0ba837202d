#pragma once

namespace graphics {

/// The first steps: afterwards there are threads, and the records that the host shares.
void meet_host();

/// The firmware, from the boot context on.
[[noreturn]] void kqoFirmwareInit();

} // namespace graphics
