/*
 * Divides time into foreground and background in the power record. kqoAccountActiveTime looks at
 * what the three data masters have in flight and calls one of the two switches, which touch the
 * times only when the state changes, so that repeated calls count nothing twice.
 */
#include "graphics/power/foreground.h"

#include "arch/processor.h"
#include "graphics/core/shared.h"

namespace graphics {

void enter_foreground_idle() {
    const arch::IrqMask masked;
    wire::PowerRecord& power = power_record();
    if (!power.foreground_idle) {
        const std::uint64_t now = firmware_time();
        power.background_start = now;
        power.foreground_time += static_cast<std::uint32_t>(now - power.foreground_start);
    }
    power.foreground_idle = 1;
}

void leave_foreground_idle() {
    const arch::IrqMask masked;
    wire::PowerRecord& power = power_record();
    if (power.foreground_idle) power.foreground_start = firmware_time();
    power.foreground_idle = 0;
}

void kqoAccountActiveTime(bool starting, std::uint32_t priority_class) {
    constexpr std::uint32_t background = 3, foreground_bytes = 0x00ffffff;
    const wire::PriorityTable* const tables[] = {
        &vertex_record().priorities, &pixel_record().priorities, &compute_record().priorities};
    // Each class has a byte: class 1 gives 0xff00, but class 3 gives 0xff000000, which lies
    // outside foreground_bytes.
    std::uint32_t classes = starting ? 0xffu << 8 * (priority_class & 3) : 0;
    std::uint32_t high_priority = 0;
    for (const wire::PriorityTable* const table : tables) {
        classes |= table->in_flight_classes;
        high_priority += table->high_priority;
    }
    // With nothing in flight classes is 0, which doesn't count as background only.
    const bool only_background = classes != 0 && (classes & foreground_bytes) == 0;
    if ((!starting || priority_class == background) && only_background && high_priority == 0)
        enter_foreground_idle();
    else
        leave_foreground_idle();
}

} // namespace graphics
