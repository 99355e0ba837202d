#pragma once
// The driver of the time-of-flight front end. Not thread-safe: it belongs to the scan cycle.

#include "alwayson/proximity/AdaptiveGain.h"
#include "alwayson/proximity/VL62L0Bus.h"
#include "alwayson/proximity/VL62L0Nvm.h"
#include "alwayson/proximity/errors.h"

class VL62L0 {
  public:
    using Timing = zeph::proximity::Timing;

    struct Settings {
        std::uint8_t gainMask = 255;
        bool shortIntegration = false;
        std::uint16_t window = 0;
        Timing timing{};
        VL62L0Nvm::ChannelMap channelMap{};
    };
    /// Rates are counts a microsecond, of all channels together.
    struct Measurement {
        bool isValid = false;
        std::uint64_t finishedAt = 0;
        std::array<std::uint32_t, 6> counts{};
        std::uint8_t wholeChannels = 0, attenuatedChannels = 0;
        float weight = 0, distance = 0, duration = 0;
        float signal = 0, ambient = 0, reference = 0, referencePhase = 0;
    };

    explicit VL62L0(QuentiErrors& errors) : errors_(errors) {}

    /// Finds the chip, reads its NVM and makes it ready. OSPRY_ERR_NO_DEVICE when it isn't there,
    /// OSPRY_ERR_DEVICE when it fails its own test.
    OSPRYResult init();
    OSPRYResult powerUp();
    OSPRYResult powerDown();
    /// From the chip, not from the copy.
    OSPRYResult readSerialNumber(VL62L0Nvm::SerialNumber& serial);
    static bool isProtected(std::size_t number);

    /// Writes what differs from the settings in force.
    void apply(const Settings& wanted);
    void selectChannel(std::uint8_t number);
    /// Follows the temperature with the delay step.
    void recalibrateTiming();
    void trimOscillator();

    OSPRYResult startScan();
    /// After the interrupt.
    Measurement finishScan();

    const VL62L0Nvm& nvm() const { return nvm_; }
    const ChannelWeights& weights() const { return weights_; }
    const Settings& settings() const { return settings_; }
    std::uint8_t channel() const { return channel_; }
    const VL62L0Nvm::OscillatorChannel& oscillator() const { return oscillator_; }
    /// The longest that fits into 10 ms on this channel.
    Timing defaultTiming() const;
    /// What a scan takes with the settings in force, in microseconds.
    std::uint64_t scanDuration() const;
    std::uint8_t delayStep() const { return delay_step_; }
    std::uint8_t initialDelayStep() const;
    std::uint8_t interruptStatus() const { return status_; }
    bool isPowered() const { return powered_; }

    VL62L0Bus bus;

  private:
    /// A register and its value, and the microseconds to wait afterwards.
    struct Step {
        std::uint8_t number, value;
        std::uint16_t pause = 0;
    };
    /// Transfers in a row. The first failure ends them, and is the result.
    class Sequence {
      public:
        explicit Sequence(VL62L0Bus& bus) : bus_(bus) {}
        Sequence& write(std::uint8_t first, OSPRYBytes data);
        Sequence& write(std::initializer_list<Step> steps);
        Sequence& read(std::uint8_t first, std::span<std::byte> data);

        Sequence& reset();
        Sequence& oscillator(bool on);
        Sequence& nvm(bool on);
        Sequence& readNvm(std::size_t first, std::size_t end, VL62L0Nvm::Image& image);
        Sequence& standby();
        Sequence& delayStep(std::uint8_t aboveBase);

        OSPRYResult result = OSPRY_OK;

      private:
        VL62L0Bus& bus_;
    };

    Sequence sequence() { return Sequence(bus); }
    bool isFound();
    OSPRYResult load();
    OSPRYResult weighChannels();
    OSPRYResult configure();
    std::uint8_t findDelayStep(Sequence& steps);
    OSPRYResult dropResult();
    float measureFrequency();
    void trimTo(float megahertz);
    float cycleTime(bool isShort) const;

    QuentiErrors& errors_;
    VL62L0Nvm nvm_;
    ChannelWeights weights_;
    Settings settings_;
    bool holds_settings_ = false; ///< the chip has them all
    std::uint8_t channel_ = 3;
    VL62L0Nvm::OscillatorChannel oscillator_;
    std::uint8_t delay_step_ = 0, status_ = 0;
    bool powered_ = false;
    bool has_old_result_ = false; ///< which keeps its pin low
};
