#pragma once
// The register windows of the audio hardware, and the kernel's devices that only audio uses.

#include "alwayson/audio/registers.h"
#include "alwayson/audio/wire.h"
#include "alwayson/kernel/platform.h"

namespace audio {

namespace regs = audio_registers;

/// Registers without a driver in the kernel.
struct RegisterBlock : kor_hub_device<RegisterBlock> {
    constexpr RegisterBlock(const regs::Window& window)
        : kor_hub_device(window.base, window.size) {}
    kor_status dispatch(std::uint32_t operation, std::uint64_t argument, void* out) {
        return dispatch_common(operation, argument, out);
    }

    /// The bits of the mask take the value's.
    void setRegisterBits(std::uint32_t offset, std::uint32_t mask, std::uint32_t value) const {
        change(offset, mask, value & mask);
    }
    /// Reads the register until the mask's bits are as wanted, 101 times at most.
    bool poll(std::uint32_t offset, std::uint32_t mask, std::uint32_t wanted = 0) const;
    /// The same, but a time-out is logged.
    void waitForBitsClear(std::uint32_t offset, std::uint32_t mask) const;
    void writeAndPoll(std::uint32_t offset, std::uint32_t value, std::uint32_t busy) const {
        write(offset, value);
        poll(offset, busy);
    }
};

extern RegisterBlock gDev_PMGRCLKGEN_AON, gDev_ZEPH_GLOBAL, gDev_ZEPH_GP_PDMC_LPD_wrap;
extern RegisterBlock gDev_DECIMATOR_REGS[regs::decimators];
extern RegisterBlock gDev_zeph_dunvo_gregs, gDev_DUNVOW_MISC, gDev_ZEPH_DUNVO;
extern RegisterBlock gDev_ZEPH_AUDIO_DUNVO_DMA0_wrap;

extern dev_pmgr KOR_dev_audio_pmgr;
extern dev_shim KOR_dev_dsp_shim;
extern dev_shim_channel KOR_dev_microphone_channel;
inline constexpr dev_pmgr *KOR_DEV_PMGR = &KOR_dev_pmgr, *KOR_AUD_PMGR_DEVICE = &KOR_dev_audio_pmgr;

inline kor_status KOR_pmgr_set_ps(dev_pmgr* manager, std::uint32_t device, dev_pmgr::State state) {
    return manager->set_power_state(device, state);
}
inline kor_status KOR_pmgr_reset(dev_pmgr* manager, std::uint32_t device, bool asserted) {
    return manager->set(device, dev_pmgr::reset, asserted);
}

/// Maps all windows, and starts the audio power manager.
OSPRYResult device_init();

} // namespace audio
