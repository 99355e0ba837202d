/*
 * Writes the state of each shader core pipe to the log when the host has asked for it. For each
 * pipe a selector is written and then a row of three registers is read, once for the general state
 * and once for the debug state.
 */
#include "graphics/recovery/shader_core_dump.h"

#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"

namespace graphics {

namespace {

void log_registers(const char* const (&formats)[3], std::uint32_t first) {
    // The registers lie 16 bytes apart: from 0x11218 on they are 0x11218, 0x11228 and 0x11238. The
    // formats must stand in the same order.
    for (std::uint32_t i = 0; i < 3; ++i)
        kqoLogPrintf(formats[i], static_cast<unsigned long long>(read(Register64{first + 16 * i})));
}

void dump(std::uint32_t pipe) {
    constexpr Register32 state_selector{0x112d8}, debug_selector{0x11000};
    kqoLogPrintf("===================================");
    kqoLogPrintf("   USC Pipe %u State Overview", pipe);
    kqoLogPrintf("===================================");
    // The selector has to be written before the reads, which otherwise would show the pipe chosen
    // before.
    write(state_selector, pipe);
    log_registers({"PRAX_CR_USC_VDM_SERV: 0x%llx", "PRAX_CR_USC_PDM_SERV: 0x%llx",
                   "PRAX_CR_USC_CDM_SERV: 0x%llx"},
                  0x11218);
    write(debug_selector, pipe);
    log_registers({"PRAX_CR_USC_VDM_DEBUG_STATUS: 0x%llx", "PRAX_CR_USC_PDM_DEBUG_STATUS: 0x%llx",
                   "PRAX_CR_USC_CDM_DEBUG_STATUS: 0x%llx"},
                  0x11240);
}

} // namespace

void dump_shader_cores() {
    {
        // Both locks are held over all pipes, interrupt lock first, so that nobody who takes them
        // comes between a selector and its reads.
        const kor_lock_guard interrupt_guard(kqoInterruptLock);
        const kor_lock_guard command_guard(kqoCommandLock);
        for (std::uint32_t pipe = 0; pipe < kqoHostConfig.shader_core_pipes; ++pipe)
            dump(pipe);
    }
    // Cleared only after the last pipe, so a host that sees 0 knows the dump is complete.
    kqoFirmwareArea->dump_request = 0;
}

} // namespace graphics
