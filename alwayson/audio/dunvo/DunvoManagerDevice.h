#pragma once
// The DSP with its power domain and its clock, and the order in which this chip switches them.

#include "alwayson/audio/dunvo/DunvoDevice.h"
#include "alwayson/audio/hardware/PMGRClkGenClock.h"
#include "alwayson/audio/hardware/VemraZEPHAudioPMGR.h"
#include "alwayson/audio/hardware/components.h"

namespace audio {

class DunvoManagerDevice : public DunvoDevice {
  public:
    using DunvoDevice::DunvoDevice;
    OSPRYResult init(AudioProvider* inProvider, RunLoop* inRunLoop) override;

  protected:
    ~DunvoManagerDevice() = default;
    OSPRYResult _enableDUNVOPS(bool enable) override;
    OSPRYResult _enableDUNVOClock(bool enable) override;

  private:
    static constexpr std::uint32_t mDUNVOClkRegOffset = regs::clocks::dsp;
    static constexpr Code mDUNVOClkSrc = clock_source::fast_pll;
    static constexpr std::uint64_t mDUNVOClkFreq = 288'000'000;

    PMGRClkGenClock* mPMGRClkGenDUNVOClk = nullptr;
    PMGR* mPMGRDUNVO = nullptr;
};

class DunvoManagerDeviceK3319 final : public DunvoManagerDevice {
  public:
    /// A port of the DSP that is written once the program is loaded.
    struct Override {
        std::uint32_t index, value;
    };
    DunvoManagerDeviceK3319(VemraZEPHAudioPropertyTable& table, const Wiring& wiring,
                            const VemraZEPHAudioFirmwareAsset& firmware,
                            VemraZEPHAudioDUNVOWMiscComponent& misc, const DunvoWMiscConfig* config,
                            std::optional<Override> port = std::nullopt)
        : DunvoManagerDevice(table, wiring, firmware), mDriverDUNVOWMisc(&misc),
          mConfigDUNVOWMisc(config), override_(port) {}

  private:
    Code getDunvoEnableState() const override { return kStatePreWarm1; }
    /// A failure leaves the DSP without power.
    OSPRYResult _enableDunvo() override;
    OSPRYResult _disableDunvo() override;
    OSPRYResult _bringUp();

    VemraZEPHAudioDUNVOWMiscComponent* const mDriverDUNVOWMisc;
    const DunvoWMiscConfig* const mConfigDUNVOWMisc;
    const std::optional<Override> override_;
};

} // namespace audio
