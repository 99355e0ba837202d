#pragma once
// The PDM device of this chip: its chain of clocks in the always-on clock generator, and the
// controller's power.

#include "alwayson/audio/capture/VemraZEPHAudioPDM2BaseDevice.h"

namespace audio {

struct DunvoPDM2DeviceClkConfig {
    enum RefClk : std::uint32_t { kDunvoPDM2DeviceRefClk0, kDunvoPDM2DeviceRefClk1 };
    enum SrcClk : std::uint32_t { kDunvoPDM2DeviceSrcClkPDM0, kDunvoPDM2DeviceSrcClkPDM1 };

    RefClk DunvoPDM2DeviceRefClkSel;
    std::uint32_t finalClocks; ///< a mask
    SrcClk DunvoPDM2DeviceSrcClkSel;
    std::uint32_t referenceSource, senseSource;
    std::uint32_t routing; ///< for the configuration block
};

class VemraZEPHAudioDunvoPDM2Device : public VemraZEPHAudioPDM2BaseDevice {
    using super = VemraZEPHAudioPDM2BaseDevice;

  public:
    VemraZEPHAudioDunvoPDM2Device(Code identifier, VemraZEPHAudioPropertyTable& table,
                                  const Wiring& wiring, const Setup& setup,
                                  const DunvoPDM2DeviceClkConfig& clocks, std::uint32_t index)
        : super(identifier, table, wiring, setup), mDunvoPDM2DeviceClkConfig(clocks),
          mPDMIndex(index) {}

    OSPRYResult init(AudioProvider* inProvider, RunLoop* inRunLoop) override;

  protected:
    ~VemraZEPHAudioDunvoPDM2Device() = default;

    OSPRYResult _configurePDMClockOff() override { return _follow({false}); }
    /// Leaves the pins alone, and the gates that `user` has too.
    OSPRYResult _configurePDMClockOffBeside(const VemraZEPHAudioDunvoPDM2Device& user) {
        return _follow({.on = false, .kept = user.mDunvoPDM2DeviceClkConfig.finalClocks});
    }

  private:
    using Self = VemraZEPHAudioDunvoPDM2Device;
    /// In hertz, despite their names.
    static constexpr std::uint32_t REF_CLK_DEFAULT_FREQ_MHZ = regs::clocks::reference_hertz,
                                   XIO_CLK_DEFAULT_FREQ_MHZ = regs::clocks::reference_hertz;
    struct ClockPlan {
        bool on;
        std::uint32_t input = 0, divisor = 0;
        std::uint32_t kept = 0; ///< a mask of final clocks that stay as they are, with the pins
    };

    OSPRYResult _performStateChange(Transition inTy, bool& outPending) override;
    OSPRYResult _configurePowerup() override;
    OSPRYResult _configurePDMC(bool on) override;
    OSPRYResult _configurePDMClockFast(std::uint32_t inClockFrequency) override {
        return _startClock(regs::clocks::kRefFinalClk, REF_CLK_DEFAULT_FREQ_MHZ, inClockFrequency);
    }
    OSPRYResult _configurePDMClockSlow(std::uint32_t inClockFrequency) override {
        return _startClock(regs::clocks::kXIOFinalClk, XIO_CLK_DEFAULT_FREQ_MHZ, inClockFrequency);
    }
    OSPRYResult _startClock(std::uint32_t input, std::uint32_t reference,
                            std::uint32_t inClockFrequency);
    OSPRYResult _follow(const ClockPlan& plan);

    // The chain's links, from the reference on.
    void _configurePDMRefPower(const ClockPlan& plan) const;
    void _configurePDMRefClock(const ClockPlan& plan) const;
    void _configurePDMInputClock(const ClockPlan& plan) const;
    void _configurePDMClockDiv(const ClockPlan& plan) const;
    void _configurePDMFinalClock(const ClockPlan& plan) const;
    void _configurePDMCClkEnable(const ClockPlan& plan) const;
    void _configurePDMClkEnable(const ClockPlan& plan) const;
    void _configurePDMSenseClock(const ClockPlan& plan) const;
    void _writeClockSelect(bool on, std::uint32_t select, std::uint32_t offset,
                           std::uint32_t more = 0) const;
    std::uint32_t _dividerSelect() const;

    const DunvoPDM2DeviceClkConfig mDunvoPDM2DeviceClkConfig;
    const std::uint32_t mPDMIndex;
};

/// The board's two share the microphones, and warn when both want them.
class Slabo8DunvoPDM2Device final : public VemraZEPHAudioDunvoPDM2Device {
    using super = VemraZEPHAudioDunvoPDM2Device;

  public:
    using super::super;
    bool isPeerActive() const { return peer && peer->getState() != kReady; }

    Slabo8DunvoPDM2Device* peer = nullptr;

  private:
    OSPRYResult _setProperty(std::uint32_t inProperty, OSPRYBytes inPropertyData) override;
    /// The pins and the last gates are the peer's too. Its divider takes over before this one
    /// stops, as microphones thump after the shortest gap.
    OSPRYResult _configurePDMClockOff() override {
        return peer && peer->renewClock() ? _configurePDMClockOffBeside(*peer)
                                          : super::_configurePDMClockOff();
    }
};

} // namespace audio
