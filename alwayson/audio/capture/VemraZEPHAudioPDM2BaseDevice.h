#pragma once
// The microphones as a node: their clock, the PDM controller with its decimators, and the shim's
// FIFO from which frames are read. The clock follows the high-power request, the node's own power
// and the host's sleep; a subclass knows how to make it.

#include "alwayson/audio/graph/VemraZEPHAudioNode.h"
#include "alwayson/audio/hardware/devices.h"

namespace audio {

class VemraZEPHAudioPDM2BaseDevice : public VemraZEPHAudioNode {
    using super = VemraZEPHAudioNode;

  public:
    struct Pin {
        std::uint16_t number;
        std::uint32_t on, off;
    };
    struct Setup {
        std::span<const Pin> pins;
        bool clockOnly; ///< controller, decimators and shim belong to another node
        /// The source in the low-power configuration, until the host brings one.
        Code sleepSource = 0;
        std::uint32_t pdmFrequency = 0;
    };

    VemraZEPHAudioPDM2BaseDevice(Code identifier, VemraZEPHAudioPropertyTable& table,
                                 const Wiring& wiring, const Setup& setup);

    OSPRYResult init(AudioProvider* inProvider, RunLoop* inRunLoop) override;
    OSPRYResult notificationCallback(OSPRYService::EndpointEvent event,
                                     std::uint64_t argument) override;
    /// Which decimators the next power-up starts. A change is refused while they have power.
    OSPRYResult setDecimatorMask(std::uint32_t mask);
    /// Takes over what another node also drives. False without a clock of its own.
    bool renewClock() {
        const kor_lock_guard guard(mLock);
        return clock_.source != clock_source::off &&
               _configurePDMClock(clock_.source, clock_.frequency) == OSPRY_OK;
    }

  protected:
    ~VemraZEPHAudioPDM2BaseDevice() = default;

    OSPRYResult _setProperty(std::uint32_t id, OSPRYBytes data) override;
    // These four nest.
    OSPRYResult _powerUp(bool& outPending) override;
    OSPRYResult _powerDown(bool& outPending) override;
    OSPRYResult _startAudio(bool& outPending) override;
    OSPRYResult _stopAudio(bool& outPending) override;
    std::uint32_t _inputFramesAvailable(bool& endOfStream) override;
    OSPRYResult _readInputFrames(std::span<std::byte> frames, StreamPlace& place) override;

    virtual OSPRYResult _configurePowerup() = 0;
    virtual OSPRYResult _configurePDMC(bool on) = 0;
    virtual OSPRYResult _configurePDMClockOff() = 0;
    virtual OSPRYResult _configurePDMClockFast(std::uint32_t inClockFrequency) = 0;
    virtual OSPRYResult _configurePDMClockSlow(std::uint32_t inClockFrequency) = 0;
    void _configurePDMGPIOs(bool on) const;

    static constexpr struct {
        RegisterBlock *PMGRCLKGEN_AON, *ZEPH_AUDIO_CFG, *ZEPH_PDMC_LPD;
        dev_shim* SHIM;
        dev_shim_channel* LPD_RX_SHIM;
        dev_gpio* ZEPH_GPIO;
    } mKOR_Dev{&gDev_PMGRCLKGEN_AON, &gDev_ZEPH_GLOBAL,           &gDev_ZEPH_GP_PDMC_LPD_wrap,
               &KOR_dev_shim,        &KOR_dev_microphone_channel, &KOR_dev_gpio[0]};
    const bool mClockOnly;
    std::uint32_t mDecimatorMask = 0xf;

  private:
    struct Clock {
        Code source = clock_source::off;
        std::uint32_t frequency = ~0u;
        bool operator==(const Clock&) const = default;
    };

    OSPRYResult _storeLowPowerConfig(std::uint32_t id, OSPRYBytes data);
    OSPRYResult _setHighPowerConfig(OSPRYBytes data);
    bool _frequenciesDiffer() const;
    void _countChannels();
    Code _getLowPowerClockSource() const;
    OSPRYResult _updatePDMClockConfig();
    OSPRYResult _configurePDMClock(Code clockSource, std::uint32_t clockFrequency);
    OSPRYResult _enableLowPower();
    void _configureDecimator(std::size_t number) const;
    void _configureFIFO() const;
    void _startDecimators(bool on) const;
    void _collectDecimatorStatus();
    std::uint32_t _framesUntilSettled() const;
    void _discard(std::uint32_t frames) const;

    const std::span<const Pin> mGPIOConfig;
    PDMLowPowerConfig mLowPowerConfig;
    PDMHighPowerConfig mHighPowerConfig; ///< as the host reads it, also when it was refused
    PDMHighPowerConfig accepted_;
    std::uint32_t decimatedFrequency_ = 0; ///< for which the decimators have been set up
    int mStartAudioCount = 0, mLowPowerEnableCount = 0;
    bool highPower_ = false, hostAwake_ = true, shimInitialised_ = false;
    Clock clock_;
    std::uint64_t clockOnTime_ = 0;
    std::uint32_t toDiscard_ = 0; ///< frames
    RunLoopEventSource mIES;      ///< only wakes the loop
};

} // namespace audio
