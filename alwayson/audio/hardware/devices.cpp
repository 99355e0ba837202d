#include "alwayson/audio/hardware/devices.h"

#include "alwayson/audio/check.h"

namespace audio {

constinit RegisterBlock gDev_PMGRCLKGEN_AON(regs::clock_generator);
constinit RegisterBlock gDev_ZEPH_GLOBAL(regs::configuration);
constinit RegisterBlock gDev_ZEPH_GP_PDMC_LPD_wrap(regs::pdm_controller);
constinit RegisterBlock gDev_DECIMATOR_REGS[] = {
    regs::decimator_window(0), regs::decimator_window(1), regs::decimator_window(2),
    regs::decimator_window(3)};
constinit RegisterBlock gDev_zeph_dunvo_gregs(regs::dsp_globals);
constinit RegisterBlock gDev_DUNVOW_MISC(regs::dsp_misc);
constinit RegisterBlock gDev_ZEPH_DUNVO(regs::dsp);
constinit RegisterBlock gDev_ZEPH_AUDIO_DUNVO_DMA0_wrap(regs::dsp_dma(0));

constinit dev_pmgr KOR_dev_audio_pmgr(zeph::board::audio_power_manager, zeph::board::window_size,
                                      zeph::board::audio_power_table);
constinit dev_shim KOR_dev_dsp_shim(zeph::board::dsp_shim);
constinit dev_shim_channel KOR_dev_microphone_channel(zeph::board::microphone_channel);

namespace {

// No driver of this product uses these.
constinit RegisterBlock gDev_MINI_CLKCFG(regs::mini_clocks), gDev_MCA0(regs::mca);
constinit RegisterBlock gDev_DUNVO_MCA[regs::dsp_mcas] = {regs::dsp_mca(0), regs::dsp_mca(1),
                                                          regs::dsp_mca(2), regs::dsp_mca(3),
                                                          regs::dsp_mca(4), regs::dsp_mca(5)};
constinit RegisterBlock gDev_ZEPH_AUDIO_DUNVO_DMA1_wrap(regs::dsp_dma(1));
constinit RegisterBlock gDev_ZEPH_AUDIO_DUNVO_DMA2_wrap(regs::dsp_dma(2));
constinit RegisterBlock gDev_ZEPH_AUDIO_DUNVO_DMA4_wrap(regs::dsp_dma(4));

struct Mapping {
    RegisterBlock* blocks;
    std::size_t count;
    const char* call; ///< for the log
};
#define ONE(block)                                                                                 \
    { &block, 1, "KOR_dev_map_registers(" #block ")" }
#define ALL(blocks)                                                                                \
    { blocks, std::size(blocks), "KOR_dev_map_registers(" #blocks ")" }
constexpr Mapping mappings[] = {
    ONE(gDev_PMGRCLKGEN_AON),
    ONE(gDev_ZEPH_GLOBAL),
    ONE(gDev_ZEPH_GP_PDMC_LPD_wrap),
    ALL(gDev_DECIMATOR_REGS),
    ONE(gDev_MINI_CLKCFG),
    ONE(gDev_MCA0),
    ONE(gDev_zeph_dunvo_gregs),
    ONE(gDev_DUNVOW_MISC),
    ALL(gDev_DUNVO_MCA),
    ONE(gDev_ZEPH_AUDIO_DUNVO_DMA0_wrap),
    ONE(gDev_ZEPH_AUDIO_DUNVO_DMA1_wrap),
    ONE(gDev_ZEPH_AUDIO_DUNVO_DMA2_wrap),
    ONE(gDev_ZEPH_AUDIO_DUNVO_DMA4_wrap),
    ONE(gDev_ZEPH_DUNVO),
};
#undef ONE
#undef ALL

} // namespace

bool RegisterBlock::poll(std::uint32_t offset, std::uint32_t mask, std::uint32_t wanted) const {
    for (int reads = 0; reads < 101; ++reads)
        if ((read(offset) & mask) == wanted) return true;
    return false;
}

void RegisterBlock::waitForBitsClear(std::uint32_t offset, std::uint32_t mask) const {
    if (!poll(offset, mask))
        AUDIO_LOG("timeout waiting for value 0x%08X mask 0x%08X at 0x%016llX", 0, mask,
                  static_cast<unsigned long long>(registers + offset));
}

OSPRYResult device_init() {
    for (const Mapping& mapping : mappings)
        for (RegisterBlock& block : std::span(mapping.blocks, mapping.count))
            AUDIO_CHECK(expression, mapping.call, KOR_dev_map_registers(&block), checked, checked);
    AUDIO_TRY(KOR_dev_control(KOR_AUD_PMGR_DEVICE, KOR_DEV_INIT, 0, 0));
    return OSPRY_OK;
}

} // namespace audio
