// The block's two cores. The power service needs these without the rest of the driver.

#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"
#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "arch/mmio.h"
#include "rtxc/services.h"

namespace {

using isp::back_end_scaler::Core;

// The programs are placeholders: so many bytes of one word.
constexpr std::uint32_t program_filler = 0x4C4C4946;
// Both must be multiples of 4, since the copy goes by words: 2608 bytes are 652 words and 1784 are
// 446.
constexpr std::uint32_t warp_program_bytes = 2608, sensor_program_bytes = 1784;

// The wait keeps the hold in force for a tick before a release can follow.
void hold_core(const Core& core) {
    arch::write32(core.control, Core::hold);
    KS_delay(0, 1);
}

// Clears the whole memory, copies the program, then holds and releases the core, so that it starts
// on complete contents. The flag makes a second call return without touching the hardware.
void load_core(const Core& core, std::uint32_t program_bytes, bool& loaded) {
    if (loaded) return;
    for (std::uint32_t word = 0; word < core.memory_words; ++word)
        arch::write32(core.memory + 4 * word, 0);
    for (std::uint32_t offset = 0; offset < program_bytes; offset += 4)
        arch::write32(core.memory + offset, program_filler);
    hold_core(core);
    arch::write32(core.control, Core::release);
    loaded = true;
}

// A core that isn't loaded gets no register write and costs no wait.
void stop_core(const Core& core, bool& loaded) {
    if (loaded) hold_core(core);
    loaded = false;
}

} // namespace

void CISPBESProcDrvFiske::LoadWarpM3() { load_core(isp::back_end_scaler::warp_core, warp_program_bytes, staticWarpM3Loaded); }

void CISPBESProcDrvFiske::StopWarpM3() { stop_core(isp::back_end_scaler::warp_core, staticWarpM3Loaded); }

void CISPBESProcDrvFiske::Suspend() {
    StopWarpM3();
    stop_core(isp::back_end_scaler::sensor_core, staticSensorM3Loaded);
}

void CISPBESProcDrvFiske::Resume() {
    load_core(isp::back_end_scaler::sensor_core, sensor_program_bytes, staticSensorM3Loaded);
    LoadWarpM3();
}
