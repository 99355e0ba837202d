/*
 * Sets bit 23 of one core register and clears no others, provided that the host's configuration
 * has wrapper_bit set.
 */
#include "graphics/core/core_bit.h"

#include "arch/change.h"
#include "graphics/core/shared.h"
#include "kernel/devices/core_control.h"

namespace graphics {

void set_core_bit() {
    constexpr std::uint32_t offset = 0x140020;
    constexpr std::uint64_t bit = 1 << 23;
    if (!kqoHostConfig.wrapper_bit) return;
    arch::change64(KOR_DEV_REGISTER("graphics", KOR_DEV_WISP, offset), 0, bit);
}

} // namespace graphics
