#pragma once
// The small blocks around the DSP that nodes own and switch. On the audio run loop.

#include "alwayson/audio/hardware/devices.h"

namespace audio {

class VemraZEPHAudioComponent {
  public:
    bool isEnabled() const { return enabled_; }
    bool isConfigured() const { return configured_; }

  protected:
    bool enabled_ = false, configured_ = false;
};

class VemraZEPHAudioDMAComponentShim : public VemraZEPHAudioComponent {
  public:
    explicit VemraZEPHAudioDMAComponentShim(kor_device* shim) : mShimHandle(shim) {}

    OSPRYResult configure();
    OSPRYResult enable(bool enable);
    OSPRYResult idle();

  private:
    kor_device* const mShimHandle;
};

/// Carries a stream out of the DSP.
class VemraZEPHAudioDMAComponentFIFO : public VemraZEPHAudioComponent {
  public:
    struct Config {
        std::uint8_t mode, index;
    };
    VemraZEPHAudioDMAComponentFIFO(const RegisterBlock& block, bool variant)
        : block_(block), layout_(regs::dma_fifo::layouts[variant]) {}

    OSPRYResult configure(const Config& config);
    std::uint32_t getLevel() const;
    OSPRYResult flush() const;

  private:
    const RegisterBlock& block_;
    const regs::dma_fifo::Layout& layout_;
};

/// The DSP's end of a stream.
class VemraZEPHAudioDunvoFIFOComponent : public VemraZEPHAudioComponent {
  public:
    /// Events are the bits 1, 2 and 4 in either variant.
    static constexpr std::uint32_t all_events = 7;
    struct CallBackConfig {
        /// In interrupt context.
        void (*callBackFunc)(void* context, std::uint32_t events) = nullptr;
        void* context = nullptr;
        std::uint32_t mask = 0;
    };

    VemraZEPHAudioDunvoFIFOComponent(const RegisterBlock& wrapper, bool variant,
                                     std::uint32_t number, std::uint32_t interrupt)
        : mDUNVOWMiscHandle(wrapper), variant_(variant), mFIFONum(number), interrupt_(interrupt) {}

    OSPRYResult configure(std::uint32_t channels);
    OSPRYResult enable(bool on);

    OSPRYResult registerIntCallBack(bool on, const CallBackConfig* callBackConfig);
    OSPRYResult enableInterrupts(bool on, std::uint32_t events);
    std::uint32_t getInterruptStatus() const;
    OSPRYResult clearInterruptStatus(std::uint32_t events) const;
    bool isInterruptPending() const;

  private:
    void setControl(std::uint32_t mask, std::uint32_t value) const;
    std::uint32_t eventBits(std::uint32_t events) const;
    std::uint32_t eventsIn(std::uint32_t offset) const;
    void serveInterrupt() const;

    const RegisterBlock& mDUNVOWMiscHandle;
    const bool variant_;
    const std::uint32_t mFIFONum, interrupt_;
    CallBackConfig callback_;
};

struct DunvoWMiscConfig {
    struct Entry {
        std::uint8_t index, value;
    };
    std::uint32_t control = 0, second = 0;
    std::span<const Entry> frameGenMux{};

    // For the Slabo8 wrapper.
    std::uint8_t channels = 0, receivers = 0, generators = 0;
    std::span<const Entry> channelMap{};
};

/// The frame generators of the DSP's wrapper, and their multiplexers.
class VemraZEPHAudioDUNVOWMiscComponent : public VemraZEPHAudioComponent {
  public:
    struct Timing {
        std::uint16_t first, second;
        std::uint8_t firstDelay, secondDelay;
    };
    VemraZEPHAudioDUNVOWMiscComponent(const RegisterBlock& wrapper, const Timing& timing)
        : mDUNVOWMiscHandle(wrapper), timing_(timing) {}

    virtual OSPRYResult configure(const DunvoWMiscConfig* config);
    OSPRYResult enable(bool on);
    OSPRYResult reset();

  protected:
    ~VemraZEPHAudioDUNVOWMiscComponent() = default;
    const RegisterBlock& mDUNVOWMiscHandle;

  private:
    const Timing timing_;
};

class VemraZEPHAudioDUNVOWMiscComponentSlabo8 final : public VemraZEPHAudioDUNVOWMiscComponent {
    using super = VemraZEPHAudioDUNVOWMiscComponent;

  public:
    using super::super;
    OSPRYResult configure(const DunvoWMiscConfig* config) override;
};

} // namespace audio
