#include "graphics/core/pio_poll.h"

#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "kernel/abort.h"

namespace graphics {

namespace {

void report_time_out(const PollTarget& target, std::uint32_t value, std::uint32_t elapsed,
                     std::uint32_t limit) {
    const char* const from = target.name ? " from " : "";
    const char* const name = target.name ? target.name : "";
    const int type = static_cast<int>(target.window);
    if (kqoHostConfig.abort_on_time_out)
        KOR_abort("PIO poll%s%s timeout after %uus [type:%d reg:0x%x expected:0x%x got:0x%x "
                  "max:%uus]",
                  from, name, elapsed, type, target.offset, target.expected, value, limit);
    kqoLogPrintf("ERROR: PIO poll%s%s timeout after %uus [type:%d reg:0x%x expected:0x%x got:0x%x "
                 "max:%uus], continue wait",
                 from, name, elapsed, type, target.offset, target.expected, value, limit);
}

void report_success(const PollTarget& target, std::uint32_t value, std::uint32_t elapsed,
                    std::uint32_t limit) {
    kqoLogPrintf("PIO poll%s%s finally succeeded after %uus [type:%d reg:0x%x value:0x%x "
                 "max:%uus]",
                 target.name ? " from " : "", target.name ? target.name : "", elapsed,
                 static_cast<int>(target.window), target.offset, value, limit);
}

} // namespace

void kqoPIOPoll(const PollTarget& target, std::uint32_t microseconds) {
    const std::uint64_t start = firmware_time();
    const auto elapsed = [&] {
        return static_cast<std::uint32_t>((firmware_time() - start) / ticks_per_microsecond);
    };
    bool is_late = false;
    for (;;) {
        const std::uint32_t value = read(Register32{target.offset}, target.window);
        if ((value & target.mask) == target.expected) {
            if (is_late) report_success(target, value, elapsed(), microseconds);
            return;
        }
        if (is_late && kqoGPUHalted) return;
        if (!is_late && elapsed() > microseconds) {
            report_time_out(target, value, elapsed(), microseconds);
            is_late = true;
        }
        arch::relax();
    }
}

} // namespace graphics
