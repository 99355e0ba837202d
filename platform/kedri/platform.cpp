/*
 * Supplies what the common platform code needs to know about this board, as a table of constants
 * and three functions. prepare() maps the registers and sees to shared memory, then returns the
 * memory for a run without a host. meet_host() leaves the handshake to the framework and repacks
 * its result as a Grant. kernel_line() translates the framework's interrupt sources into the
 * kernel's lines.
 */
#include "platform/korvo/platform.h"

#include "kernel/interrupts/handlers.h"
#include "pellum/board.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/handshake.h"
#include "platform/kedri/host_mode.h"
#include "platform/kedri/registers.h"

std::span<std::byte> kedri::memory_without_host;

namespace {

namespace source = kedri::source;

std::uint32_t kernel_line(unsigned n) {
    constexpr unsigned last_local = 107;
    if (n < source::timer) return kor_interrupt::external + n;
    if (n == source::timer || n >= source::first_doorbell + source::doorbells) return 0;
    if (n <= last_local) return kor_interrupt::local + n;
    if (n < source::first_doorbell) return kor_interrupt::internal + n;
    return kor_interrupt::external + source::all_doorbells;
}

std::span<std::byte> prepare() {
    MMUReconfigure({.physical = kedri::devices,
                    .virtualBase = kedri::devices,
                    .length = kedri::devices_size,
                    .executable = false,
                    .blockMappable = true,
                    .attributes = ARM_MEMORY_DEVICE});
    CMMU& mmu = *CMMU::Instance();
    // Without page wiring the whole window is wired here in one piece, as a top block.
    if (!mmu.PageWiring())
        mmu.WireShared(reinterpret_cast<void*>(pellum::board.shared_base),
                       pellum::board.shared_size, pellum::wire_kind::top, __LINE__, true);
    return kedri::memory_without_host;
}

korvo::Grant meet_host(CObject* parent, std::span<std::uint32_t> words, bool hostOption) {
    const auto [given, count] =
        RealChannelCreateTarget(parent, korvo::platform.priorities.channels,
                                kedri::extra_heap_size_min, words, hostOption, false);
    return {.shared_base = given.shared_base,
            .shared_size = given.shared_size,
            .extra_heap_base = given.extra_heap_base,
            .extra_heap_size = given.extra_heap_size,
            .platform_id = given.platform_id,
            .words = count};
}

} // namespace

// Without a host the firmware takes the host's side of the doorbells, hence the second pair: it
// sets and clears where the host otherwise would.
constinit const korvo::Platform korvo::platform = {
    .name = "kedri",
    .scratch_registers = kedri::scratch_registers,
    .doorbells = {kedri::doorbell::firmware_sets, kedri::doorbell::firmware_clears},
    .doorbells_without_host = {kedri::doorbell::host_sets, kedri::doorbell::host_clears},
    .tells_pending = false,
    .console_uart = kedri::console_uart,
    .kernel_line = kernel_line,
    .doorbell_source = source::all_doorbells,
    .doorbell_count = source::doorbells,
    .timer_source = source::timer,
    .unmasks_after_dispatch = true,
    .threads = 256,
    .semaphores = 2048,
    .longest_period = 1'000'000'000,
    .has_rtos_timer = true,
    .ram_size = kedri::ram_size,
    .wires_heap = true,
    .extra_heap_size_min = kedri::extra_heap_size_min,
    .priorities = {.channels = 32, .debug_agent = 36, .host_side = 32, .terminal = 28},
    .passes_token = true,
    .debugs_without_host = true,
    .prepare = prepare,
    .meet_host = meet_host,
    .leave_host = nullptr,
};
