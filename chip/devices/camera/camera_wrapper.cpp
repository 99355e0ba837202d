/*
 * Builds what belongs to the camera's coprocessor itself and attaches the scratch registers,
 * doorbells, timers and performance monitor to its address space. Doorbells and timers raise
 * interrupts through the core's wrapper, so `core_` has to be built before them. `reset` passes
 * the loss of power on to the parts, except the scratch registers.
 */
#include "chip/devices/camera/camera_wrapper.h"

#include <array>

namespace chip {

namespace {

constexpr Wrapper::Settings camera_core = {
    .wrapper = 0x22b400000,
    .core = 0x22b000000,
    .timers = {InterruptController::local + 1, InterruptController::local + 9},
};

constexpr std::uint64_t timers_place = 0x22baa4000;
constexpr std::uint64_t scratch_place = 0x22baa4100;
constexpr std::uint64_t doorbells_place = 0x22baa4a00;
constexpr std::uint64_t performance_monitor_place = 0x210030000;

constexpr std::uint32_t first_doorbell = InterruptController::external + 4;
constexpr std::uint32_t first_timer = InterruptController::external + 8;

constexpr auto scratch_registers = words<8>("scratch register");

std::array<Line*, 4> doorbell_lines(Wrapper& core) {
    std::array<Line*, 4> lines;
    for (std::uint32_t bell = 0; bell < lines.size(); ++bell)
        lines[bell] = &core.interrupt(first_doorbell + bell);
    return lines;
}

std::array<IspTimer, 4> make_timers(Clock& clock, Wrapper& core) {
    const auto timer = [&](unsigned n) { return IspTimer(clock, core.interrupt(first_timer + n)); };
    return {timer(0), timer(1), timer(2), timer(3)};
}

} // namespace

CameraWrapper::CameraWrapper(Coprocessor& coprocessor)
    : core_(coprocessor, camera_core), scratch_("scratch registers", scratch_registers),
      doorbells_(doorbell_lines(core_)), timers_(make_timers(coprocessor, core_)),
      pins_(coprocessor), isp_config_(coprocessor, core_.interrupts()),
      performance_monitor_(coprocessor) {
    coprocessor.attach(scratch_place, 4 * scratch_registers.size(), scratch_);
    coprocessor.attach(doorbells_place, 0x10, doorbells_);
    // The timers lie one behind the other. All four have to fit into the 0x100 bytes before the
    // scratch registers, so `IspTimer::size` can be 0x40 at most.
    for (std::size_t n = 0; n < timers_.size(); ++n)
        coprocessor.attach(timers_place + n * IspTimer::size, IspTimer::size, timers_[n]);
    coprocessor.attach(performance_monitor_place, PerformanceMonitor::size, performance_monitor_);
}

void CameraWrapper::reset() {
    core_.reset();
    doorbells_.reset();
    for (IspTimer& timer : timers_)
        timer.reset();
    pins_.reset();
    isp_config_.reset();
    performance_monitor_.reset();
}

} // namespace chip
