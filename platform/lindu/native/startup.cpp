// The reset inside a Linux process. Static data and the heap are the process's own.

#include "platform/lindu/start.h"

#include "arch/mmio.h"
#include "arch/native/sleep.h"
#include "arch/processor.h"
#include "pellum/link/wire.h"
#include "pellum/memory/heap.h"
#include "platform/lindu/memory.h"
#include "platform/lindu/native/reset.h"
#include "platform/lindu/registers.h"

std::uint64_t bsp_restart_cntr = 0;
std::uint64_t suspended = 0;

const std::uint64_t lindu::alias_bit = 0;

namespace {
arch::native::Sleep sleep_state;
}

int suspend() { return sleep_state.keep(); }

void lindu::reset(std::uint64_t) {
    constexpr std::uintptr_t handshake = scratch_registers + 4 * pellum::scratch::handshake;
    if (arch::read32(handshake) != 0 && suspended != 0) sleep_state.wake();
    suspended = 0;
    if (bsp_restart_cntr != 0) { // its objects stand in memory that an earlier host has taken back
        arch::native::last_words("an earlier start has used up the static data: give each test a "
                                 "process of its own, as ctest does");
        arch::stop();
    }
    ++bsp_restart_cntr;
    BSP_heap_init(nullptr, 0); // what the host grants comes later
    firmware_main();
}

void lindu::end_on_low_stack(void (*function)()) {
    function();
    arch::stop();
}

lindu::ImageSections lindu::image_sections() { return {}; }
