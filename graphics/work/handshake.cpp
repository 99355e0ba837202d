#include "graphics/work/handshake.h"

#include "graphics/core/shared.h"

namespace graphics {

namespace {

bool has_bit(Register32 reg, bool value) { return (read(reg) & 1) == value; }

void force(bool on) {
    constexpr std::uint32_t all_units = 0x100;
    write(gpu::unstick_select, all_units);
    change(gpu::unstick, 0xff, on);
}

} // namespace

bool wait_for_bit(Register32 reg, bool value, std::uint32_t microseconds) {
    if (has_bit(reg, value)) return true;
    const std::uint64_t start = firmware_time();
    while (firmware_time() - start <= microseconds * ticks_per_microsecond) {
        arch::relax();
        if (has_bit(reg, value)) return true;
    }
    return false;
}

void wait_or_force(Register32 reg, bool value, std::uint32_t microseconds) {
    if (wait_for_bit(reg, value, microseconds)) return;
    force(true);
    wait_for_gpu([&] { return has_bit(reg, value); });
    force(false);
}

void ask_gpu(Register32 reg, std::uint32_t value) {
    write(reg, value);
    wait_until_clear(reg, 1);
}

} // namespace graphics
